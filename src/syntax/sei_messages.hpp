// The SEI messages of a picture, kept raw for the host.
#pragma once

#include "hevcin_records.h"
#include "platform/allocator.hpp"

#include <cstdint>
#include <span>

namespace dec_hevc_core {

// The records as hosts read them lie one behind the other.
class hevc_sei_messages_c {
public:
    explicit hevc_sei_messages_c(const allocator_pair& memory) : block_(memory) {}

    static constexpr size_t max_size = 4 << 20; // of all records; newer messages then replace the oldest

    // Stores every sei_message of an SEI unit, given without its NAL unit header, and calls stored(record)
    // for each. A message that reaches past the end of the unit ends it.
    template <class Stored> void read_unit(std::span<const uint8_t> rbsp, Stored&& stored) {
        for (message m; next_message(rbsp, m);)
            if (sizeof(sei_message_record) + m.payload.size() <= max_size) stored(append(m));
    }

    void take_all(hevc_sei_messages_c& from);

    sei_message_list list() const;
    void clear() { used_ = count_ = 0; }
    void swap(hevc_sei_messages_c& other) noexcept;

private:
    struct message {
        uint32_t type;
        std::span<const uint8_t> payload;
    };
    static bool next_message(std::span<const uint8_t>& rbsp, message& out);
    static size_t size_of(const sei_message_record& record) { return sizeof record + record.payload_size; }
    sei_message_record& record_at(size_t offset) {
        return *reinterpret_cast<sei_message_record*>(block_.data() + offset);
    }
    const sei_message_record& append(const message& m);
    void forget_oldest(size_t size);
    void find_payloads();

    aligned_buffer_c<uint8_t> block_;
    size_t used_ = 0;
    uint32_t count_ = 0;
};

} // namespace dec_hevc_core
