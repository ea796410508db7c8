#include "ctu/entropy.hpp"
#include "ctu/scan_order.hpp"
#include "platform/bitstream_error.hpp"

#include <algorithm>
#include <bit>

namespace dec_hevc_core {

namespace {

constexpr scan_places<4> positions[3] = {make_scan<4>(scan_horizontal), make_scan<4>(scan_vertical),
                                         make_scan<4>(scan_diagonal)};

// Sub-blocks of 4x4 in scan order, by log2 size - 2 of the block. Only small blocks have other scans.
struct sub_block_scans {
    uint8_t place[4][64];  // x, and y from bit 3 on
    uint8_t number[4][64]; // the inverse
};
constexpr std::array<sub_block_scans, 3> sub_blocks = [] {
    std::array<sub_block_scans, 3> scans{};
    const auto fill = [](sub_block_scans& scan, unsigned size, const auto& places) {
        for (unsigned n = 0; n < places.size(); ++n) {
            scan.place[size][n] = places[n];
            scan.number[size][places[n]] = uint8_t(n);
        }
    };
    for (const scan_code code : {scan_horizontal, scan_vertical, scan_diagonal}) {
        fill(scans[code], 0, make_scan<1>(code));
        fill(scans[code], 1, make_scan<2>(code));
        fill(scans[code], 2, make_scan<4>(code));
        fill(scans[code], 3, make_scan<8>(code));
    }
    return scans;
}();

// Where a position of a sub-block comes in its scan.
constexpr auto numbers = [] {
    std::array<std::array<uint8_t, 32>, 3> table{};
    for (unsigned code = 0; code < 3; ++code)
        for (unsigned n = 0; n < 16; ++n) table[code][positions[code][n]] = uint8_t(n);
    return table;
}();

// sigCtx by scan position (9.3.4.2.5): [scan][prevCsbf], and for 4x4 blocks, whose whole context it is,
// [scan][4].
constexpr auto sig_contexts = [] {
    std::array<std::array<std::array<uint8_t, 16>, 5>, 3> table{};
    constexpr uint8_t small[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8}; // ctxIdxMap
    for (unsigned code = 0; code < 3; ++code)
        for (unsigned n = 0; n < 16; ++n) {
            const unsigned x = positions[code][n] & 7, y = positions[code][n] >> 3;
            table[code][0][n] = x + y == 0 ? 2 : x + y < 3 ? 1 : 0;
            table[code][1][n] = y == 0 ? 2 : y == 1 ? 1 : 0;
            table[code][2][n] = x == 0 ? 2 : x == 1 ? 1 : 0;
            table[code][3][n] = 2;
            table[code][4][n] = small[4 * y + x];
        }
    return table;
}();

// 9.3.3.11. The whole code mostly lies within the bins that can be seen at once.
[[gnu::always_inline]] inline uint32_t decode_remaining(arithmetic_decoder& bins, unsigned rice) {
    constexpr int window = arithmetic_decoder::window;
    const uint32_t seen = bins.peek_bypass();
    const int prefix = std::countl_one(seen << (32 - window));
    if (prefix <= 3) {
        const int length = prefix + 1 + int(rice);
        bins.skip_bypass(seen, length);
        return (uint32_t(prefix) << rice) + (seen >> (window - length) & ((1u << rice) - 1));
    }
    int suffix = prefix - 3 + int(rice);
    const int length = prefix + 1 + suffix;
    if (length <= window) [[likely]] {
        bins.skip_bypass(seen, length);
        return (((1u << (prefix - 3)) + 2) << rice) + (seen >> (window - length) & ((1u << suffix) - 1));
    }
    // Rare and long.
    int ones = 0;
    while (bins.decode_bypass())
        if (++ones > 32) throw_bitstream_error();
    suffix = ones - 3 + int(rice);
    if (suffix > 32) throw_bitstream_error();
    const int high = std::max(suffix - window, 0);
    uint64_t value = uint64_t{bins.decode_bypass_bins(high)} << (suffix - high);
    value += bins.decode_bypass_bins(suffix - high);
    return uint32_t(value + (((uint64_t{1} << (ones - 3)) + 2) << rice));
}

} // namespace

// 7.3.8.11
void entropy_c::decode_residual(const coding_unit& cu, unsigned component, unsigned start, unsigned log2_size,
                                unsigned scan, block_info& info) {
    arithmetic_decoder bins = cabac; // in registers until the block is done
    uint8_t* const contexts = cabac.contexts.data();
    int16_t* const block = levels->level[component].data() + start;
    const bool luma = component == 0, bypass = cu.record.is(cu_record::transquant_bypass);

    if (log2_size == 2 && pps_->transform_skip_enabled_flag && !bypass &&
        bins.decode_decision(contexts[context::transform_skip_flag + !luma]))
        info.coded |= 16 << component;

    // The last significant position.
    const unsigned last_offset = luma ? 3 * (log2_size - 2) + ((log2_size - 1) >> 2) : 15;
    const unsigned last_shift = luma ? (log2_size + 1) >> 2 : log2_size - 2;
    const auto last_prefix = [&](unsigned first) {
        unsigned prefix = 0;
        while (prefix < 2 * log2_size - 1 &&
               bins.decode_decision(contexts[first + last_offset + (prefix >> last_shift)]))
            ++prefix;
        return prefix;
    };
    const unsigned x_prefix = last_prefix(context::last_sig_coeff_x_prefix);
    const unsigned y_prefix = last_prefix(context::last_sig_coeff_y_prefix);
    const auto last_position = [&](unsigned prefix) {
        if (prefix < 4) return prefix;
        const unsigned bits = (prefix >> 1) - 1;
        return ((2 + (prefix & 1)) << bits) + bins.decode_bypass_bins(int(bits));
    };
    unsigned last_x = last_position(x_prefix), last_y = last_position(y_prefix);
    if (scan == scan_vertical) std::swap(last_x, last_y);
    if (last_x + last_y == 0) info.dc_only |= 1 << component;

    const unsigned size_index = log2_size - 2;
    const uint8_t* const places = sub_blocks[scan].place[size_index];
    const int last_sub_block = sub_blocks[scan].number[size_index][last_x >> 2 | last_y >> 2 << 3];
    const int last_number = numbers[scan][(last_x & 3) | (last_y & 3) << 3];
    const auto& place_of = positions[scan];

    uint8_t* const sig_flags = contexts + context::sig_coeff_flag + (luma ? 0 : 27);
    const unsigned sig_size_offset = log2_size == 2   ? 0
                                     : luma           ? log2_size == 3 ? scan == scan_diagonal ? 9 : 15 : 21
                                     : log2_size == 3 ? 9
                                                      : 12;
    uint8_t* const sub_block_flags = contexts + context::coded_sub_block_flag + (luma ? 0 : 2);
    const bool may_hide_sign = pps_->sign_data_hiding_enabled_flag && !bypass;

    uint64_t coded = 0;       // sub-blocks, by place
    bool after_large = false; // the greater1Ctx that the sub-block before left is 0
    int highest = 0;

    for (int i = last_sub_block; i >= 0; --i) {
        const unsigned place = places[i];
        // Bit 0 the one to the right, bit 1 the one below.
        const unsigned around = unsigned((coded >> 1 & 0x7F7F7F7F7F7F7F7F) >> place & 1) |
                                unsigned((coded >> 8) >> place & 1) << 1;
        const bool inferred = i == last_sub_block || i == 0;
        if (!inferred && !bins.decode_decision(sub_block_flags[around != 0])) continue;
        coded |= uint64_t{1} << place;

        // sig_coeff_flag
        uint8_t found[16]; // positions in the scan, from the last to the first
        unsigned count = 0;
        int n = 15;
        if (i == last_sub_block) {
            found[count++] = uint8_t(last_number);
            n = last_number - 1;
        }
        const auto& sig_context = sig_contexts[scan][log2_size == 2 ? 4 : around];
        uint8_t* const sig = sig_flags + sig_size_offset + (luma && i > 0 ? 3 : 0);
        for (; n > 0; --n) {
            found[count] = uint8_t(n);
            count += bins.decode_decision(sig[sig_context[n]]);
        }
        if (n == 0) {
            found[count] = 0;
            if (count == 0 && !inferred)
                count = 1;
            else
                count += bins.decode_decision(i ? sig[sig_context[0]] : sig_flags[0]);
        }
        if (count == 0) continue;

        // coeff_abs_level_greater1_flag and greater2_flag
        const unsigned set = (luma && i ? 2 : 0) + after_large;
        uint8_t* const greater1 =
            contexts + context::coeff_abs_level_greater1_flag + (luma ? 0 : 16) + 4 * set;
        unsigned state = 1, large = 0; // greater1Ctx; levels above 1
        const unsigned flagged = std::min(count, 8u);
        for (unsigned k = 0; k < flagged; ++k) {
            const unsigned flag = bins.decode_decision(greater1[state]);
            large |= flag << k;
            state = flag ? 0 : 0xF8 >> 2 * state & 3; // 0 stays, 1 to 3 rise to 3
        }
        after_large = state == 0;

        uint32_t magnitude[16];
        std::fill_n(magnitude, 16, 1);
        // Levels that go on: those whose flags were all 1, or that had none.
        unsigned open = large | (0xFFFFu << flagged & ((1u << count) - 1));
        if (large) {
            const unsigned first = unsigned(std::countr_zero(large));
            for (unsigned k = first; k < flagged; ++k) magnitude[k] += large >> k & 1;
            if (bins.decode_decision(contexts[context::coeff_abs_level_greater2_flag + (luma ? 0 : 4) + set]))
                ++magnitude[first];
            else
                open &= ~(1u << first);
        }

        const bool hidden = may_hide_sign && found[0] - found[count - 1] > 3;
        const unsigned sign_count = count - hidden;
        uint32_t signs = bins.decode_bypass_bins(int(sign_count)) << (32 - sign_count);

        unsigned rice = 0;
        for (; open; open &= open - 1) {
            uint32_t& level = magnitude[std::countr_zero(open)];
            level += decode_remaining(bins, rice);
            if (level > 3u << rice) rice = std::min(rice + 1, 4u);
        }

        if (hidden) {
            uint32_t sum = 0;
            for (unsigned k = 0; k < count; ++k) sum += magnitude[k];
            signs |= (sum & 1) << (31 - sign_count);
        }

        int16_t* const sub_block = block + ((place >> 3) << (log2_size + 2)) + (place & 7) * 4;
        for (unsigned k = 0; k < count; ++k, signs <<= 1) {
            const unsigned at = place_of[found[k]];
            const uint32_t sign = uint32_t(int32_t(signs) >> 31);
            sub_block[(at >> 3 << log2_size) + (at & 7)] = int16_t((magnitude[k] ^ sign) - sign);
        }
        highest = std::max(highest, int(sub_block - block) + (3 << log2_size) + 3);
    }

    levels->highest[component] = std::max(levels->highest[component], int(start) + highest);
    static_cast<arithmetic_decoder&>(cabac) = bins;
}

} // namespace dec_hevc_core
