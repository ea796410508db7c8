#include "ctu/arithmetic_decoder.hpp"

#include "platform/bitstream_error.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

using namespace dec_hevc_core;

namespace {

// 9.3.4.3 as it is written: one bit at a time.
class plain_decoder {
public:
    explicit plain_decoder(std::span<const uint8_t> data) : data_(data) { start(); }

    void start() {
        position_ = (position_ + 7) / 8 * 8;
        range_ = 510;
        offset_ = 0;
        for (int i = 0; i < 9; ++i) read_bit();
    }
    bool decision(uint8_t& context) {
        const uint32_t lps = context_states[context] >> 8 * (range_ >> 6 & 3) & 0xFF;
        range_ -= lps;
        const bool is_lps = offset_ >= range_;
        const bool bin = (context & 1) != is_lps;
        if (is_lps) {
            offset_ -= range_;
            range_ = lps;
        }
        context = uint8_t(context_states[context] >> (is_lps ? 40 : 32));
        renormalise();
        return bin;
    }
    bool bypass() {
        read_bit();
        if (offset_ < range_) return false;
        offset_ -= range_;
        return true;
    }
    bool terminate() {
        range_ -= 2;
        if (offset_ >= range_) return true;
        renormalise();
        return false;
    }
    size_t next_byte() const { return (position_ + 7) / 8; }

private:
    void renormalise() {
        for (; range_ < 256; range_ *= 2) read_bit();
    }
    void read_bit() {
        const bool bit = position_ / 8 < data_.size() && data_[position_ / 8] >> (7 - position_ % 8) & 1;
        offset_ = 2 * offset_ + bit;
        ++position_;
    }

    std::span<const uint8_t> data_;
    size_t position_ = 0;
    uint32_t range_ = 0, offset_ = 0;
};

} // namespace

// Every kind of bin in random order, restarts after terminating bins, and on past the end of the data.
TEST(ArithmeticDecoder, DecodesLikeTheStandardBitByBit) {
    std::mt19937 random(1);
    const auto below = [&random](unsigned n) { return unsigned(random() % n); };
    int restarts = 0;
    for (int run = 0; run < 300; ++run) {
        std::vector<uint8_t> data(below(400));
        std::generate(data.begin(), data.end(), [&] { return uint8_t(below(256)); });
        if (!data.empty()) data[0] &= 0x7F;

        plain_decoder plain(data);
        arithmetic_decoder decoder;
        decoder.start(data);
        std::vector<uint8_t> contexts(8), plain_contexts(8);
        for (int i = 0; i < 8; ++i) contexts[i] = plain_contexts[i] = uint8_t(below(126));

        for (int step = 0; step < 4000; ++step) {
            const unsigned kind = below(8), c = below(8);
            if (kind < 2) {
                uint64_t state = context_states[contexts[c]];
                ASSERT_EQ(decoder.decode_uncertain_decision(contexts[c], state),
                          plain.decision(plain_contexts[c]));
                ASSERT_EQ(contexts[c], plain_contexts[c]);
                ASSERT_EQ(state, context_states[contexts[c]]);
            } else if (kind < 5) {
                ASSERT_EQ(decoder.decode_decision(contexts[c]), plain.decision(plain_contexts[c]));
                ASSERT_EQ(contexts[c], plain_contexts[c]);
            } else if (kind == 5) {
                ASSERT_EQ(decoder.decode_bypass(), plain.bypass());
            } else if (kind == 6 && below(2)) {
                if (below(2)) decoder.read_ahead();
                const int count = int(below(unsigned(decoder.bins_ahead() + 1)));
                const uint64_t seen = decoder.peek_bypass();
                decoder.skip_bypass(seen, count);
                for (int i = 0; i < count; ++i) ASSERT_EQ(seen >> (63 - i) & 1, plain.bypass()) << i;
            } else if (kind == 6) {
                const int count = int(below(arithmetic_decoder::window + 1));
                uint32_t expected = 0;
                for (int i = 0; i < count; ++i) expected = 2 * expected + plain.bypass();
                ASSERT_EQ(decoder.decode_bypass_bins(count), expected) << count;
            } else {
                const bool end = plain.terminate();
                ASSERT_EQ(decoder.decode_terminate(), end);
                if (!end) continue;
                const size_t next = plain.next_byte();
                ASSERT_EQ(decoder.rest().size(), data.size() - std::min(next, data.size()));
                // H.265 does not allow every start.
                if (next + 1 >= data.size() || data[next] == 0xFF) break;
                decoder.start(decoder.rest());
                plain.start();
                ++restarts;
            }
        }
    }
    EXPECT_GT(restarts, 100);
}

TEST(ArithmeticDecoder, RefusesAStartOutsideTheRange) {
    const uint8_t data[] = {0xFF, 0x00, 0x00};
    arithmetic_decoder decoder;
    EXPECT_THROW(decoder.start(data), bitstream_error);
}
