// The rows of filters and range maps, and with them everything that is compiled for a kind of registers.
#include "convert/rows/row_set.hpp"

#include "convert/rows/cell_lists.hpp"
#include "convert/rows/sample_lane.hpp"
#include "convert/rows/vector_filters.hpp"

#include <algorithm>
#include <span>
#include <utility>

namespace hevc::convert {
inline namespace SIMD_SET {

namespace {

constexpr int tap_count = resampling_filter::tap_count;
using coefficients = resampling_filter::coefficients;

template <int Bits> struct weighted_sum {
    using sum_t = typename sample_numbers<Bits>::sum; // 16 bits do for 8-bit samples, as their taps have 7
    // Vector instructions multiply signed numbers of 16 bits. Samples that don't fit count from the middle of
    // their range, and so does their sum, since taps add up to one.
    static constexpr int middle = Bits == 16 ? 1 << 15 : 0;
    const int shift;
    const sum_t black, white;

    explicit weighted_sum(const resampling_filter& filter)
        : shift(filter.shift), black(filter.levels.black - middle), white(filter.levels.white - middle) {}

    int operator()(int a, int b, int c, int d, const coefficients& taps) const {
        const auto product = [](int16_t sample, int16_t tap) -> sum_t { return sample * tap; };
        const sum_t ab = product(a - middle, taps[0]) + product(b - middle, taps[1]);
        const sum_t cd = product(c - middle, taps[2]) + product(d - middle, taps[3]);
        const sum_t rounded = ab + cd + (1 << (shift - 1));
        const sum_t result = one_sample::shift_right(rounded, shift);
        return one_sample::clip(result, black, white) + middle;
    }
};

template <int Bits>
void filter_rows(uint8_t* out, const std::array<const uint8_t*, tap_count>& in, int count,
                 const coefficients& given_taps, const resampling_filter& filter) {
    using sample_t = typename sample_numbers<Bits>::stored;
    const weighted_sum<Bits> sum(filter);
    const coefficients taps = given_taps;
    const auto row = [&](int tap) { return reinterpret_cast<const sample_t*>(in[tap]); };
    const sample_t *const a = row(0), *const b = row(1), *const c = row(2), *const d = row(3);
    const auto load = [](const sample_t* p) { return one_sample::load(p); };
    for (int x = 0; x < count; ++x)
        one_sample::store<sample_t>(out + x * sizeof(sample_t),
                                    sum(load(a + x), load(b + x), load(c + x), load(d + x), taps));
}

// Whole periods of a ratio that is known beforehand.
template <int Bits, int In, int Out>
void filter_periods(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    using sample_t = typename sample_numbers<Bits>::stored;
    const weighted_sum<Bits> sum(filter);
    std::array<coefficients, Out> taps;
    for (int phase = 0; phase < Out; ++phase) taps[phase] = filter.phases[phase].taps;
    const sample_t* samples = reinterpret_cast<const sample_t*>(in);
    [&]<int... Phase>(std::integer_sequence<int, Phase...>) {
        for (int period = 0; period < count / Out; ++period) {
            const sample_t* const at = samples + period * In;
            const auto load = [at]<int First>(std::integral_constant<int, First>, int tap) {
                return one_sample::load(at + First + tap);
            };
            one_sample::store<sample_t>(out + period * Out * sizeof(sample_t), [&](auto first) {
                return sum(load(first, 0), load(first, 1), load(first, 2), load(first, 3), taps[Phase]);
            }(std::integral_constant<int, resampling_filter::first_tap(In, Out, Phase)>())...);
        }
    }
    (std::make_integer_sequence<int, Out>());
}

template <int Bits>
void filter_columns_from(int x, uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    using sample_t = typename sample_numbers<Bits>::stored;
    const weighted_sum<Bits> sum(filter);
    const sample_t* period = reinterpret_cast<const sample_t*>(in) + x / filter.out * filter.in;
    const std::span phases = filter.phases;
    const int step = filter.in;
    for (auto phase = phases.begin() + x % filter.out; x < count; phase = phases.begin(), period += step)
        for (; phase != phases.end() && x < count; ++phase, ++x) {
            const sample_t* s = period + phase->first_tap;
            one_sample::store<sample_t>(out + x * sizeof(sample_t), sum(s[0], s[1], s[2], s[3], phase->taps));
        }
}
template <int Bits>
void filter_columns_plainly(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    filter_columns_from<Bits>(0, out, in, count, filter);
}
template <int Bits>
void filter_columns_by_registers(uint8_t* out, const uint8_t* in, int count,
                                 const resampling_filter& filter) {
    filter_columns_from<Bits>(SIMD_SET::filter_columns<Bits>(out, in, count, filter), out, in, count, filter);
}

template <int Bits, int In, int Out, auto Start>
void filter_periods_by_registers(uint8_t* out, const uint8_t* in, int count,
                                 const resampling_filter& filter) {
    if (!Start(out, in, count, filter)) filter_periods<Bits, In, Out>(out, in, count, filter);
}

template <int Bits>
void filter_rows_by_registers(uint8_t* out, const std::array<const uint8_t*, tap_count>& in, int count,
                              const coefficients& taps, const resampling_filter& filter) {
    if (!filter_row_blocks<Bits>(out, in, count, taps, filter))
        filter_rows<Bits>(out, in, count, taps, filter);
}

template <int Bits>
resampling_filter::horizontal_row horizontal_row_of(const resampling_filter& filter, bool plain_rows) {
    const auto [in, out] = std::pair(filter.in, filter.out);
    const auto any_ratio = plain_rows ? filter_columns_plainly<Bits> : filter_columns_by_registers<Bits>;
    // Ratios that are known beforehand expect the taps where they are without a shift.
    for (int phase = 0; phase < out; ++phase)
        if (filter.phases[phase].first_tap != resampling_filter::first_tap(in, out, phase)) return any_ratio;
    if (in == 1 && out == 2)
        return plain_rows ? filter_periods<Bits, 1, 2>
                          : filter_periods_by_registers<Bits, 1, 2, double_columns<Bits>>;
    if (in == 2 && out == 1)
        return plain_rows ? filter_periods<Bits, 2, 1>
                          : filter_periods_by_registers<Bits, 2, 1, halve_columns<Bits>>;
    return any_ratio;
}

// Without a shift, 16 bits do for all numbers.
template <class In, class Out, bool Shifts>
void map_row(uint8_t* out, const uint8_t* in, int count, const range_map& given) {
    const range_map map = given; // a copy, which no store to the row can change
    const In* samples = reinterpret_cast<const In*>(in);
    const auto first = In(map.in_first), last = In(map.in_last);
    for (int i = 0; i < count; ++i) {
        const In sample = std::clamp(one_sample::load(samples + i), first, last);
        using number = std::conditional_t<Shifts, uint32_t, uint16_t>;
        const auto sum = number(number{sample} * map.scale + map.offset);
        const auto scaled = uint16_t(Shifts ? sum >> map.shift : sum);
        one_sample::store<Out>(out + i * sizeof(Out), std::min(scaled, map.out_range) + map.out_black);
    }
}

template <bool Shifts> range_map::row_function plain_row(int in_depth, int out_depth) {
    using u8 = uint8_t;
    using u16 = uint16_t;
    static constexpr range_map::row_function rows[2][2] = {
        {map_row<u8, u8, Shifts>, map_row<u8, u16, Shifts>},
        {map_row<u16, u8, Shifts>, map_row<u16, u16, Shifts>}};
    return rows[in_depth > 8][out_depth > 8];
}

template <class Out, bool Scales>
void map_row_by_registers(uint8_t* out, const uint8_t* in, int count, const range_map& map) {
    if (!map_range<Out, Scales>(out, in, count, map)) map_row<uint16_t, Out, true>(out, in, count, map);
}

resampling_filter::horizontal_row horizontal_row_for(const resampling_filter& filter, int depth,
                                                     bool plain_rows) {
    return depth > 14  ? horizontal_row_of<16>(filter, plain_rows)
           : depth > 8 ? horizontal_row_of<14>(filter, plain_rows)
                       : horizontal_row_of<8>(filter, plain_rows);
}

resampling_filter::vertical_row vertical_row_for(int depth, bool plain_rows) {
    const auto rows = [=]<int Bits>(std::integral_constant<int, Bits>) {
        return plain_rows ? filter_rows<Bits> : filter_rows_by_registers<Bits>;
    };
    return depth > 14  ? rows(std::integral_constant<int, 16>())
           : depth > 8 ? rows(std::integral_constant<int, 14>())
                       : rows(std::integral_constant<int, 8>());
}

range_map::row_function range_row_for(const range_map& map, int in_depth, int out_depth, bool plain_rows) {
    if (in_depth > 8 && !plain_rows) {
        if (map.shift == 16)
            return out_depth > 8 ? map_row_by_registers<uint16_t, true> : map_row_by_registers<uint8_t, true>;
        if (map.scale == 1)
            return out_depth > 8 ? map_row_by_registers<uint16_t, false>
                                 : map_row_by_registers<uint8_t, false>;
    }
    return map.shift ? plain_row<true>(in_depth, out_depth) : plain_row<false>(in_depth, out_depth);
}

const conversion_cell* find_cell(cell_end from, int depth, cell_end to) {
    for (const auto& cells : {rgb_cells(), yuv_cells(), colour_cells(), xyz_cells()}) {
        const auto found = std::find_if(cells.begin(), cells.end(), [&](const conversion_cell& cell) {
            return cell.from == from && cell.to == to && (cell.bits > 8) == (depth > 8);
        });
        if (found != cells.end()) return &*found;
    }
    return nullptr;
}

} // namespace

} // namespace SIMD_SET

#ifdef __AVX2__
constinit const row_set rows_for_avx2
#else
constinit const row_set rows_for_sse2
#endif
    {find_cell, horizontal_row_for, vertical_row_for, range_row_for};

} // namespace hevc::convert
