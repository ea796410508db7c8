// The SEI messages of a picture, kept raw for the host.
#pragma once

#include "platform/allocator.hpp"

#include <cstdint>
#include <span>

namespace dec_hevc_core {

// As the host reads it. The payload follows, and the next record follows the payload without padding.
struct [[gnu::packed]] sei_message_record {
    uint32_t payload_type;
    uint32_t payload_size;
    const uint8_t* payload;
};
static_assert(sizeof(sei_message_record) == 16);

struct sei_message_list {
    const sei_message_record* first;
    uint32_t count;
    uint64_t bytes; // of all records
};
static_assert(sizeof(sei_message_list) == 24);

class sei_messages {
public:
    explicit sei_messages(const allocator_pair& memory) : block_(memory) {}

    // Stores every sei_message of an SEI unit (its bytes after the NAL unit header) and calls
    // stored(record) for each. One that reaches past the end of the unit ends it.
    template <class Stored> void read_unit(std::span<const uint8_t> rbsp, Stored&& stored);

    bool list(sei_message_list& out) const;
    uint32_t count() const { return count_; }
    void clear() { count_ = 0, used_ = 0; }

    // Adds the messages of another picture that will never be output.
    void take_over(sei_messages& other);

private:
    struct message {
        uint32_t type;
        std::span<const uint8_t> payload;
    };
    static bool next_message(std::span<const uint8_t>& rbsp, message& out);
    const sei_message_record& append(const message& m);

    aligned_buffer_c<uint8_t> block_;
    size_t used_ = 0;
    uint32_t count_ = 0;
};

template <class Stored> void sei_messages::read_unit(std::span<const uint8_t> rbsp, Stored&& stored) {
    for (message m; next_message(rbsp, m);) stored(append(m));
}

} // namespace dec_hevc_core
