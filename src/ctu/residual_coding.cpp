#include "ctu/entropy.hpp"
#include "platform/bitstream_error.hpp"
#include "syntax/scan_order.hpp"

#include <algorithm>
#include <bit>
#include <numeric>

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
constexpr auto sig_patterns = [] {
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

// Where the contexts for a block of this kind start.
unsigned sig_offset(bool luma, unsigned log2_size, unsigned scan) {
    if (log2_size == 2) return 0;
    if (luma) return log2_size > 3 ? 21 : scan == scan_diagonal ? 9 : 15;
    return log2_size > 3 ? 12 : 9;
}

// The steps of a block. All of them are expanded in place, so that the decoder's state stays in registers.

struct position {
    unsigned x, y;
};

[[gnu::always_inline]] inline position decode_last_position(arithmetic_decoder& bins, uint8_t* contexts,
                                                            bool luma, unsigned log2_size) {
    const unsigned offset = luma ? 3 * (log2_size - 2) + ((log2_size - 1) >> 2) : 15; // 9.3.4.2.3
    const unsigned shift = luma ? (log2_size + 1) >> 2 : log2_size - 2;
    const auto decode_prefix = [&](unsigned first) {
        uint8_t* const prefix_contexts = contexts + first + offset;
        unsigned prefix = 0;
        while (prefix < 2 * log2_size - 1 && bins.decode_decision(prefix_contexts[prefix >> shift])) ++prefix;
        return prefix;
    };
    const unsigned x = decode_prefix(context::last_sig_coeff_x_prefix);
    const unsigned y = decode_prefix(context::last_sig_coeff_y_prefix);
    const auto add_suffix = [&](unsigned prefix) { // 7.4.9.11
        if (prefix < 4) return prefix;
        const unsigned bits = (prefix >> 1) - 1;
        return ((2 + (prefix & 1)) << bits) + bins.decode_bypass_bins(int(bits));
    };
    const unsigned last_x = add_suffix(x);
    return {last_x, add_suffix(y)};
}

// The bypass bins that end a sub-block: one look at the decoder mostly shows all of them.
class bypass_run {
public:
    [[gnu::always_inline]] explicit bypass_run(arithmetic_decoder& bins) : bins_(bins) { look(); }

    // Those that follow, first bin most significant.
    uint64_t next() const { return seen_ << taken_; }
    int left() const { return bins_.bins_ahead() - taken_; }

    [[gnu::always_inline]] uint32_t take(int count) {
        const uint64_t bins = next();
        taken_ += count;
        return uint32_t(arithmetic_decoder::first_bins(bins, count));
    }
    // Puts the decoder behind what has been taken.
    [[gnu::always_inline]] arithmetic_decoder& end() {
        bins_.skip_bypass(seen_, taken_);
        return bins_;
    }
    [[gnu::always_inline]] void look() {
        bins_.read_ahead();
        seen_ = bins_.peek_bypass();
        taken_ = 0;
    }

private:
    arithmetic_decoder& bins_;
    uint64_t seen_;
    int taken_;
};

// A level whose bins don't lie ahead all at once: very large, or close to the end of the data.
[[gnu::always_inline]] inline uint32_t decode_long_level(arithmetic_decoder& bins, unsigned rice) {
    constexpr int window = arithmetic_decoder::window;
    int prefix = 0; // more than 3, or they would
    for (; bins.decode_bypass(); ++prefix)
        if (prefix == 32) throw_bitstream_error();
    const int suffix = prefix - 3 + int(rice);
    if (suffix > 32) throw_bitstream_error();
    const int high = std::max(suffix - window, 0);
    const uint32_t upper = bins.decode_bypass_bins(high);
    const uint32_t lower = bins.decode_bypass_bins(suffix - high);
    return uint32_t(((uint64_t{1} << (prefix - 3)) + 2) << rice) + (upper << (suffix - high)) + lower;
}

// 9.3.3.11
[[gnu::always_inline]] inline uint32_t decode_remaining_level(bypass_run& run, unsigned rice) {
    int prefix, suffix, length;
    // Up to a prefix of 3, it counts steps of 1 << rice; after that the steps double.
    const auto measure = [&]() __attribute__((always_inline)) {
        prefix = std::countl_one(run.next());
        suffix = int(rice) + std::max(prefix - 3, 0);
        length = prefix + 1 + suffix;
        return length <= run.left();
    };
    if (!measure()) [[unlikely]] {
        run.end();
        run.look();
        if (!measure()) {
            const uint32_t level = decode_long_level(run.end(), rice);
            run.look();
            return level;
        }
    }
    const uint32_t steps = prefix <= 3 ? uint32_t(prefix) : (1u << (prefix - 3)) + 2;
    return (steps << rice) + (run.take(length) & ((1u << suffix) - 1));
}

// coeff_abs_level_greater1_flag and greater2_flag of `count` levels, with the contexts of the sub-block's
// set. Levels in `open` go on with coeff_abs_level_remaining. True when greater1Ctx ends at 0: the next
// sub-block then uses another set (9.3.4.2.6).
[[gnu::always_inline]] inline bool decode_greater_flags(arithmetic_decoder& bins, uint8_t* greater1,
                                                        uint8_t& greater2, unsigned count, uint32_t* level,
                                                        unsigned& open) {
    const unsigned flagged = std::min(count, 8u);
    unsigned large = 0, k = 0; // levels above 1
    // greater1Ctx rises from 1 to 3 until it finds one, and is 0 from there on.
    for (; k < flagged && !large; ++k)
        large = unsigned{bins.decode_decision(greater1[std::min(k + 1, 3u)])} << k;
    if (k < flagged) { // large levels come together, but not reliably
        uint8_t context = greater1[0];
        uint64_t state = context_states[context];
        for (; k < flagged; ++k) large |= unsigned{bins.decode_uncertain_decision(context, state)} << k;
        greater1[0] = context;
    }
    std::fill_n(level, 16, 1);
    open = large | (0xFFFFu << flagged & ((1u << count) - 1));
    if (large) {
        const unsigned first = unsigned(std::countr_zero(large));
        for (unsigned k = first; k < flagged; ++k) level[k] += large >> k & 1;
        if (bins.decode_decision(greater2))
            ++level[first];
        else
            open &= ~(1u << first);
    }
    return large != 0;
}

} // namespace

// 7.3.8.11
void entropy_c::decode_residual(const coding_unit& cu, unsigned component, unsigned start, unsigned log2_size,
                                unsigned scan, block_info& info) {
    arithmetic_decoder bins = cabac;
    uint8_t* const contexts = cabac.contexts.data();
    int16_t* const block = levels_.level[component].data() + start;
    // Before anything can be found wrong: what has been written until then has to be cleared, too.
    levels_.highest[component] = std::max(levels_.highest[component], int(start) + (1 << 2 * log2_size) - 1);
    const bool luma = component == 0, bypass = cu.record.is(cu_record::transquant_bypass);
    const bool may_hide_sign = pps_->sign_data_hiding_enabled_flag && !bypass;

    if (log2_size == 2 && pps_->transform_skip_enabled_flag && !bypass &&
        bins.decode_decision(contexts[context::transform_skip_flag + !luma]))
        info.set_transform_skip(component);

    position last = decode_last_position(bins, contexts, luma, log2_size);
    levels_.dc_only[component][start / 16] = last.x + last.y == 0;
    if (scan == scan_vertical) std::swap(last.x, last.y);

    const uint8_t* const places = sub_blocks[scan].place[log2_size - 2];
    const int last_sub_block = sub_blocks[scan].number[log2_size - 2][last.x >> 2 | last.y >> 2 << 3];
    const int last_number = numbers[scan][(last.x & 3) | (last.y & 3) << 3];

    uint8_t* const dc_context = contexts + context::sig_coeff_flag + (luma ? 0 : 27);
    uint8_t* const sig_contexts_of_size = dc_context + sig_offset(luma, log2_size, scan);

    uint64_t coded = 0; // sub-blocks, by place
    bool other_set = false;
    for (int i = last_sub_block; i >= 0; --i) {
        const unsigned place = places[i];
        // Right of the last column, the next row begins; it doesn't count.
        const unsigned right = unsigned((coded >> 1 & 0x7F7F7F7F7F7F7F7F) >> place & 1);
        const unsigned below = unsigned(coded >> 8 >> place & 1);
        const bool inferred = i == last_sub_block || i == 0;
        if (!inferred &&
            !bins.decode_decision(contexts[context::coded_sub_block_flag + (luma ? 0 : 2) + (right | below)]))
            continue;
        coded |= uint64_t{1} << place;

        // Significant positions in the scan, from the last to the first.
        uint8_t found[16];
        unsigned count = 0;
        int n = 15;
        if (i == last_sub_block) {
            found[count++] = uint8_t(last_number);
            n = last_number - 1;
        }
        const auto& pattern = sig_patterns[scan][log2_size == 2 ? 4 : right + 2 * below];
        uint8_t* const sig = sig_contexts_of_size + (luma && i ? 3 : 0);
        // Bins that follow each other often share a context, which then stays in registers.
        const auto decode_flags = [&](auto decode_flag) __attribute__((always_inline)) {
            while (n > 0) {
                const uint8_t which = pattern[n];
                uint8_t context = sig[which];
                uint64_t state = context_states[context];
                do {
                    found[count] = uint8_t(n);
                    count += decode_flag(context, state);
                } while (--n > 0 && pattern[n] == which);
                sig[which] = context;
            }
        };
        // From state 30 on, fewer than one bin in ten has the less probable value.
        if (sig[pattern[8]] < 2 * 30)
            decode_flags([&](uint8_t & context, uint64_t & state) __attribute__((always_inline)) {
                return bins.decode_uncertain_decision(context, state);
            });
        else
            decode_flags([&](uint8_t & context, uint64_t&)
                             __attribute__((always_inline)) { return bins.decode_decision(context); });
        if (n == 0) {
            found[count] = 0;
            // Without any other, the first position must be the reason for coded_sub_block_flag.
            count += (count == 0 && !inferred) || bins.decode_decision(i ? sig[pattern[0]] : *dc_context);
        }
        if (count == 0) continue;

        const unsigned set = (luma && i ? 2 : 0) + other_set;
        uint32_t magnitude[16];
        unsigned open; // levels that go on with coeff_abs_level_remaining
        other_set = decode_greater_flags(
            bins, contexts + context::coeff_abs_level_greater1_flag + (luma ? 0 : 16) + 4 * set,
            contexts[context::coeff_abs_level_greater2_flag + (luma ? 0 : 4) + set], count, magnitude, open);

        const bool hidden = may_hide_sign && found[0] - found[count - 1] > 3;
        const unsigned sign_count = count - hidden;
        bypass_run run(bins);
        uint32_t signs = uint32_t(run.next() >> 32) & ~(0xFFFFFFFFu >> sign_count);
        run.take(int(sign_count));

        for (unsigned rice = 0; open; open &= open - 1) {
            uint32_t& level = magnitude[std::countr_zero(open)];
            level += decode_remaining_level(run, rice);
            if (level > 3u << rice) rice = std::min(rice + 1, 4u);
        }
        run.end();
        if (hidden) {
            const uint32_t sum = std::accumulate(magnitude, magnitude + count, 0u);
            signs |= (sum & 1) << (31 - sign_count);
        }

        int16_t* const sub_block = block + ((place >> 3) << (log2_size + 2)) + (place & 7) * 4;
        for (unsigned k = 0; k < count; ++k, signs <<= 1) {
            const unsigned at = positions[scan][found[k]];
            const uint32_t sign = uint32_t(int32_t(signs) >> 31); // all bits
            sub_block[(at >> 3 << log2_size) + (at & 7)] = int16_t((magnitude[k] ^ sign) - sign);
        }
    }

    levels_.coded[component][start / 16] = coded;
    static_cast<arithmetic_decoder&>(cabac) = bins;
}

} // namespace dec_hevc_core
