// Data that the host queues in between the bytes of the stream, and that comes back with pictures.
#pragma once

#include "core/decoder_interface.hpp"

#include <array>
#include <cstdint>
#include <span>

namespace dec_hevc_core {

struct user_data_copy {
    static constexpr uint32_t max_size = 256;

    std::array<uint8_t, max_size> bytes{};
    uint32_t size = 0;     // 0: nothing there
    uint64_t position = 0; // bytes of the stream received when the host queued it
};
using picture_user_data = std::array<user_data_copy, 2>; // by user_data_kind

class user_data_queues {
public:
    // False when 31 items of this kind wait.
    bool add(user_data_kind kind, std::span<const uint8_t> data, uint64_t position);
    void clear() { *this = {}; }

    // Moves what belongs to a picture to it. `position`: of its first slice in the stream.
    void give(picture_user_data& out, uint64_t position, bool b_picture);

private:
    class ring {
    public:
        bool push(std::span<const uint8_t> data, uint64_t position);
        // The newest item queued before `position`, else the oldest one; those before it are dropped. Null
        // when the ring is empty.
        const user_data_copy* choose(uint64_t position);
        const user_data_copy* front() const { return count_ ? &items_[first_] : nullptr; }
        void pop();

    private:
        static constexpr uint32_t places = 32;

        std::array<user_data_copy, places> items_;
        uint32_t first_ = 0, count_ = 0;
    };

    void give_identified(user_data_copy& out, uint64_t position, bool b_picture);

    std::array<ring, 2> rings_;      // by user_data_kind
    user_data_copy last_identified_; // what the picture before got
};

} // namespace dec_hevc_core
