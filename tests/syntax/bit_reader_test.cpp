#include "syntax/bit_reader.hpp"

#include "syntax_writer.hpp"

#include <gtest/gtest.h>

#include <random>

using dec_hevc_core::bit_reader;

TEST(bit_reader, reads_back_what_was_written) {
    struct element {
        unsigned kind, bits;
        uint64_t value;
    };
    std::mt19937_64 random(1);
    std::vector<element> elements{{1, 0, 0xFFFFFFFE}, {2, 0, 0x7FFFFFFF}, {2, 0, uint64_t(-0x7FFFFFFF)}};
    for (int i = 0; i < 5000; ++i) {
        const unsigned bits = random() % 33;
        const uint64_t value = random() & ((uint64_t{1} << bits) - 1);
        switch (const unsigned kind = random() % 3) {
        case 0:
            elements.push_back({kind, bits, value});
            break;
        case 1:
            elements.push_back({kind, 0, std::min<uint64_t>(value, 0xFFFFFFFE)});
            break;
        default:
            elements.push_back({kind, 0, random() % 2 ? value >> 1 : -(value >> 1)});
        }
    }
    bit_writer writer;
    for (const element& e : elements)
        e.kind == 0   ? writer.u(e.bits, e.value)
        : e.kind == 1 ? writer.ue(e.value)
                      : writer.se(int64_t(e.value));
    const std::vector<uint8_t> bytes = writer.finish();

    bit_reader reader(bytes);
    for (const element& e : elements) {
        EXPECT_TRUE(reader.more_rbsp_data());
        const int64_t read = e.kind == 0   ? int64_t{reader.read_bits(e.bits)}
                             : e.kind == 1 ? int64_t{reader.read_ue()}
                                           : int64_t{reader.read_se()};
        ASSERT_EQ(read, int64_t(e.value));
    }
    EXPECT_FALSE(reader.more_rbsp_data());
}

TEST(bit_reader, supplies_zero_bits_behind_the_payload) {
    const uint8_t memory[] = {0xAB, 0xCD, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    bit_reader reader(std::span(memory, 2));
    EXPECT_EQ(reader.read_bits(4), 0xAu);
    EXPECT_EQ(reader.read_bits(32), 0xBCD00000u);
    EXPECT_TRUE(reader.past_end());
    EXPECT_TRUE(reader.rest().empty());
    EXPECT_THROW(reader.check_end(), bitstream_error);
    EXPECT_THROW(reader.read_ue(), bitstream_error);
}

TEST(bit_reader, refuses_codes_with_32_leading_zeros) {
    const uint8_t code[] = {0, 0, 0, 0, 0x80, 0, 0, 0, 0x40};
    EXPECT_THROW(bit_reader(code).read_ue(), bitstream_error);
    EXPECT_THROW(bit_reader(code).read_se(), bitstream_error);
}

TEST(bit_reader, finds_the_stop_bit) {
    const uint8_t payload[] = {0x00, 0xA8, 0x00}; // the last 1 is bit 12
    bit_reader reader(payload);
    reader.read_bits(12);
    EXPECT_FALSE(reader.more_rbsp_data());
    bit_reader before(payload);
    before.read_bits(11);
    EXPECT_TRUE(before.more_rbsp_data());

    before.byte_align();
    EXPECT_EQ(before.byte_position(), 2u);
    before.byte_align();
    EXPECT_EQ(before.byte_position(), 2u);
}
