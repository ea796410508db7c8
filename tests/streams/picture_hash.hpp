// The hashes of the decoded picture hash SEI message (D.3.19).
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

class md5 {
public:
    void add(std::span<const uint8_t> bytes) {
        length_ += bytes.size();
        for (const uint8_t byte : bytes) {
            block_[used_++] = byte;
            if (used_ == block_.size()) digest_block();
        }
    }

    std::vector<uint8_t> finish() {
        const uint64_t bits = length_ * 8;
        const uint8_t end = 0x80, zero = 0;
        add({&end, 1});
        while (used_ != 56) add({&zero, 1});
        for (int i = 0; i < 8; ++i) block_[56 + i] = uint8_t(bits >> (8 * i));
        digest_block();
        std::vector<uint8_t> result;
        for (const uint32_t word : state_)
            for (int i = 0; i < 4; ++i) result.push_back(uint8_t(word >> (8 * i)));
        return result;
    }

private:
    void digest_block() {
        static constexpr int shifts[4][4] = {
            {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
        static const auto constants = [] {
            std::array<uint32_t, 64> values;
            for (int i = 0; i < 64; ++i) values[i] = uint32_t(std::fabs(std::sin(i + 1.0)) * 4294967296.0);
            return values;
        }();
        uint32_t words[16];
        for (int i = 0; i < 16; ++i)
            words[i] = block_[4 * i] | block_[4 * i + 1] << 8 | block_[4 * i + 2] << 16 |
                       uint32_t{block_[4 * i + 3]} << 24;
        auto [a, b, c, d] = state_;
        for (int i = 0; i < 64; ++i) {
            const int round = i / 16;
            const uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                                   : round == 1 ? (d & b) | (~d & c)
                                   : round == 2 ? b ^ c ^ d
                                                : c ^ (b | ~d);
            static constexpr int factors[4] = {1, 5, 3, 7}, offsets[4] = {0, 1, 5, 0};
            const uint32_t sum = a + mixed + constants[i] + words[(factors[round] * i + offsets[round]) % 16];
            a = d;
            d = c;
            c = b;
            b += std::rotl(sum, shifts[round][i % 4]);
        }
        state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
        used_ = 0;
    }

    std::array<uint32_t, 4> state_{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    std::array<uint8_t, 64> block_{};
    size_t used_ = 0;
    uint64_t length_ = 0;
};

// A plane without margins; 2 bytes for each sample above 8 bits, the low one first.
struct plane_bytes {
    unsigned width, height, sample_size;
    std::vector<uint8_t> bytes;
};

enum class hash_type : uint8_t { md5, crc, checksum };

inline std::vector<uint8_t> hash_plane(hash_type type, const plane_bytes& plane) {
    if (type == hash_type::md5) {
        md5 digest;
        digest.add(plane.bytes);
        return digest.finish();
    }
    if (type == hash_type::crc) {
        uint32_t crc = 0xFFFF;
        auto shift_in = [&](unsigned byte) {
            for (int bit = 7; bit >= 0; --bit)
                crc = (((crc << 1) | (byte >> bit & 1)) & 0xFFFF) ^ (crc >> 15) * 0x1021;
        };
        for (const uint8_t byte : plane.bytes) shift_in(byte);
        shift_in(0);
        shift_in(0);
        return {uint8_t(crc >> 8), uint8_t(crc)};
    }
    uint32_t sum = 0;
    const uint8_t* at = plane.bytes.data();
    for (unsigned y = 0; y < plane.height; ++y)
        for (unsigned x = 0; x < plane.width; ++x)
            for (unsigned i = 0; i < plane.sample_size; ++i)
                sum += *at++ ^ ((x & 0xFF) ^ (y & 0xFF) ^ (x >> 8) ^ (y >> 8));
    return {uint8_t(sum >> 24), uint8_t(sum >> 16), uint8_t(sum >> 8), uint8_t(sum)};
}
