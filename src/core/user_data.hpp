// Data that the host queues in between the bytes of the stream, and that comes back with pictures.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace dec_hevc_core {

struct user_data_copy {
    static constexpr uint32_t max_size = 256;

    std::array<uint8_t, max_size> bytes{};
    uint32_t size = 0;     // 0: nothing there
    uint64_t position = 0; // bytes of the stream received when the host queued it

    // Do both begin with the same identifier?
    bool same_identifier(const user_data_copy& other) const {
        return std::equal(bytes.begin(), bytes.begin() + 16, other.bytes.begin());
    }
};

class user_data_ring {
public:
    // False when 31 items wait.
    bool push(std::span<const uint8_t> data, uint64_t position);
    void clear() { first_ = count_ = 0; }

    // The newest item queued before `position`, else the oldest one; those before it are dropped. Null when
    // the ring is empty.
    const user_data_copy* choose(uint64_t position);

    const user_data_copy* front() const { return count_ ? &items_[first_] : nullptr; }
    void pop();

private:
    static constexpr uint32_t places = 32;

    std::array<user_data_copy, places> items_;
    uint32_t first_ = 0, count_ = 0;
};

// Moves items of the second ring, which begin with a 16-byte identifier, to a picture. `last` is what the
// picture before got.
void attach_identified(user_data_ring& ring, uint64_t position, bool b_picture, user_data_copy& last,
                       user_data_copy& out);

} // namespace dec_hevc_core
