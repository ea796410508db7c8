// Reads the payload of a NAL unit (RBSP, without emulation prevention bytes) from its most significant bit
// on.
#pragma once

#include "platform/bitstream_error.hpp"

#include <bit>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace dec_hevc_core {

// Behind the payload there are zero bits, as many as anyone reads: parsers need not look where they are, and
// ask check_end() once when they are done.
class bit_reader {
public:
    bit_reader() = default;
    explicit bit_reader(std::span<const uint8_t> payload) : data_(payload) {}

    uint32_t read_bits(unsigned count) { // 0 to 32
        assert(count <= 32);
        const uint64_t bits = peek() >> 1 >> (63 - count); // in two steps, because count may be 0
        position_ += count;
        return uint32_t(bits);
    }

    bool read_bit() { return read_bits(1) != 0; }

    // ue(v) (9.2), up to the largest value that H.265 knows, 2^32 - 2. Throws a bitstream_error beyond.
    uint32_t read_ue() {
        const int zeros = std::countl_zero(peek());
        if (zeros > 31) throw_bitstream_error();
        position_ += zeros;
        return read_bits(zeros + 1) - 1;
    }

    // The same for an element that may not be larger than `limit`.
    uint32_t read_ue(uint32_t limit) {
        const uint32_t value = read_ue();
        if (value > limit) throw_bitstream_error();
        return value;
    }

    int32_t read_se() { // se(v) (9.2.2)
        const uint32_t code = read_ue();
        const auto magnitude = int32_t((code >> 1) + (code & 1));
        return code & 1 ? magnitude : -magnitude;
    }

    int32_t read_se(int32_t lowest, int32_t highest) {
        const int32_t value = read_se();
        if (value < lowest || value > highest) throw_bitstream_error();
        return value;
    }

    // Is there anything before the rbsp_stop_one_bit, the last 1 of the payload?
    bool more_rbsp_data() const { return position_ < stop_bit(); }

    void byte_align() { position_ = (position_ + 7) & ~size_t{7}; }
    void skip_bytes(size_t count) { position_ += 8 * count; }

    size_t byte_position() const { return position_ >> 3; }
    std::span<const uint8_t> payload() const { return data_; }

    // The payload from the (aligned) position on.
    std::span<const uint8_t> rest() const {
        return data_.subspan(past_end() ? data_.size() : byte_position());
    }

    bool past_end() const { return position_ > 8 * data_.size(); }
    void check_end() const {
        if (past_end()) throw_bitstream_error();
    }

private:
    // The next 57 bits at least, from the top down.
    uint64_t peek() const {
        const size_t byte = position_ >> 3;
        uint64_t word = 0;
        if (byte + sizeof word <= data_.size())
            std::memcpy(&word, data_.data() + byte, sizeof word);
        else if (byte < data_.size())
            std::memcpy(&word, data_.data() + byte, data_.size() - byte);
        return __builtin_bswap64(word) << (position_ & 7);
    }

    size_t stop_bit() const {
        size_t bytes = data_.size();
        while (bytes && !data_[bytes - 1]) --bytes;
        return bytes ? 8 * bytes - 1 - std::countr_zero(data_[bytes - 1]) : 0;
    }

    std::span<const uint8_t> data_;
    size_t position_ = 0; // in bits
};

} // namespace dec_hevc_core
