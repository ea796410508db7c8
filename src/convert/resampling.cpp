#include "convert/resampling.hpp"

#include "convert/fixed_point.hpp"
#include "convert/sample_lane.hpp"
#include "convert/sse2_filters.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>
#include <utility>

namespace {

constexpr int tap_count = resampling_filter::tap_count;
using coefficients = resampling_filter::coefficients;
using real_taps = std::array<double, tap_count>;

// For distances from 0 to 2.
double weight(uint32_t weights, double x) {
    using std::numbers::pi;
    const auto sinc = [](double t) { return t == 0 ? 1 : std::sin(pi * t) / (pi * t); };
    switch (weights) {
    case 1:
        return sinc(x) * sinc(x / 2);
    case 2: // Mitchell and Netravali
        return x < 1 ? (7 * x - 12) * x * x / 6 + 8.0 / 9 : (((-7 * x + 36) * x - 60) * x + 32) / 18;
    case 3:
        return x < 1 ? 0.5 - 0.25 * x * x : (0.25 * x - 1) * x + 1;
    case 4:
        return std::exp2(-2 * x * x);
    case 5:
        return std::exp2(-0.5625 * x * x);
    }
    // The cubic of Keys with a = -0.5.
    return x < 1 ? (1.5 * x - 2.5) * x * x + 1 : ((-0.5 * x + 2.5) * x - 4) * x + 2;
}

// `centre` is the place of the output, counted from the first tap.
real_taps taps_at(double centre, const filter_shape& shape) {
    const int nearest = centre - std::floor(centre) > 0.5 ? 2 : 1;
    const double spacing = shape.taps == 3 ? 4.0 / 3 : 1;
    real_taps taps{};
    for (int t = 0; t < tap_count; ++t) {
        const double distance = std::abs(t - centre) * spacing;
        if (shape.taps == 1)
            taps[t] = t == nearest;
        else if (shape.taps == 2)
            taps[t] = t == 1 || t == 2;
        else if (distance < 2)
            taps[t] = weight(shape.weights, distance);
    }
    const double sum = std::accumulate(taps.begin(), taps.end(), 0.0);
    for (double& tap : taps) tap /= sum;
    return taps;
}

// Rounded taps that add up to one exactly, so that flat areas stay as they are.
coefficients to_fixed_point(const real_taps& taps, int shift, int last) {
    coefficients fixed;
    for (int t = 0; t < tap_count; ++t)
        fixed[t] = static_cast<int16_t>(std::lround(taps[t] * static_cast<double>(1 << shift)));

    int excess = std::accumulate(fixed.begin(), fixed.end(), 0) - (1 << shift);
    if (excess % 2) {
        --*std::max_element(fixed.begin(), fixed.end());
        --excess;
    }
    // Rounding four taps is at most two off, and these two come from the outer taps.
    fixed.front() = static_cast<int16_t>(fixed.front() - excess / 2);
    fixed[last] = static_cast<int16_t>(fixed[last] - excess / 2);
    return fixed;
}

template <int Bits> struct weighted_sum {
    using sum_t = typename sample_numbers<Bits>::sum; // 16 bits do for 8-bit samples, as their taps have 7
    using result_t = typename sample_numbers<Bits>::result;
    // Vector instructions multiply signed numbers of 16 bits. Samples that don't fit count from the middle of
    // their range, and so does their sum, since taps add up to one.
    static constexpr int middle = Bits == 16 ? 1 << 15 : 0;
    const int shift;
    const result_t black, white;

    explicit weighted_sum(const resampling_filter& filter)
        : shift(filter.shift), black(filter.levels.black - middle), white(filter.levels.white - middle) {}

    int operator()(int a, int b, int c, int d, const coefficients& taps) const {
        const auto product = [](int16_t sample, int16_t tap) -> sum_t { return sample * tap; };
        const sum_t ab = product(a - middle, taps[0]) + product(b - middle, taps[1]);
        const sum_t cd = product(c - middle, taps[2]) + product(d - middle, taps[3]);
        const sum_t rounded = ab + cd + (1 << (shift - 1));
        const result_t result = one_sample::shift_right(rounded, shift);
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
void filter_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    filter_columns_from<Bits>(0, out, in, count, filter);
}
template <int Bits>
void filter_columns_sse2(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    filter_columns_from<Bits>(sse2::filter_columns<Bits>(out, in, count, filter), out, in, count, filter);
}

template <int Bits, int In, int Out, auto Start>
void filter_periods_sse2(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr size_t size = sizeof(typename sample_numbers<Bits>::stored);
    const int done = Start(out, in, count, filter);
    filter_periods<Bits, In, Out>(out + done * size, in + done / Out * In * size, count - done, filter);
}

template <int Bits>
void filter_rows_sse2(uint8_t* out, const std::array<const uint8_t*, tap_count>& in, int count,
                      const coefficients& taps, const resampling_filter& filter) {
    const int done = sse2::filter_rows<Bits>(out, in, count, taps, filter);
    const size_t bytes = done * sizeof(typename sample_numbers<Bits>::stored);
    filter_rows<Bits>(out + bytes, {in[0] + bytes, in[1] + bytes, in[2] + bytes, in[3] + bytes}, count - done,
                      taps, filter);
}

template <int Bits>
resampling_filter::horizontal_row columns_of(const resampling_filter& filter, bool plain_rows) {
    const auto [in, out] = std::pair(filter.in, filter.out);
    const auto any_ratio = plain_rows ? filter_columns<Bits> : filter_columns_sse2<Bits>;
    // Ratios that are known beforehand expect the taps where they are without a shift.
    for (int phase = 0; phase < out; ++phase)
        if (filter.phases[phase].first_tap != resampling_filter::first_tap(in, out, phase)) return any_ratio;
    if (in == 1 && out == 2)
        return plain_rows ? filter_periods<Bits, 1, 2>
                          : filter_periods_sse2<Bits, 1, 2, sse2::double_columns<Bits>>;
    if (in == 2 && out == 1)
        return plain_rows ? filter_periods<Bits, 2, 1>
                          : filter_periods_sse2<Bits, 2, 1, sse2::halve_columns<Bits>>;
    return any_ratio;
}

} // namespace

resampling_filter::resampling_filter(const allocator_pair& memory, int in_size, int out_size, int tap_depth,
                                     sample_levels sample_range, const filter_shape& shape)
    : in(in_size / std::gcd(in_size, out_size)),
      out(out_size / std::gcd(in_size, out_size)),
      levels(sample_range),
      phases(static_cast<size_t>(out), phase{}, memory),
      quads(static_cast<size_t>(std::lcm(out, 4) / 4), quad{}, memory) {
    const auto centre_of = [&](int phase) {
        return (2.0 * in * phase + in - out) / (2.0 * out) + shape.shift;
    };
    const auto taps_of = [&](int phase) {
        return taps_at(centre_of(phase) - phases[phase].first_tap, shape);
    };
    const int limit = tap_depth > 8 ? 16384 : 64;
    shift = 16;
    for (int i = 0; i < out; ++i) {
        int& first = phases[i].first_tap;
        first = shape.shift == 0 ? first_tap(in, out, i) : static_cast<int>(std::floor(centre_of(i))) - 1;
        reach = std::max({reach, -first, first + tap_count - in});
        for (const double tap : taps_of(i))
            shift = std::min(shift, fixed_point_shift(tap, -limit, limit - 1));
    }
    for (int i = 0; i < out; ++i) phases[i].taps = to_fixed_point(taps_of(i), shift, shape.taps == 3 ? 2 : 3);
    for (int i = 0; i < 4 * static_cast<int>(quads.size()); ++i) {
        quads[i / 4].first_taps[i % 4] = i / out * in + phases[i % out].first_tap;
        quads[i / 4].taps[i % 4] = phases[i % out].taps;
    }
}

resampling_filter::horizontal_row resampling_filter::row_of_columns(int depth, bool plain_rows) const {
    return depth > 14  ? columns_of<16>(*this, plain_rows)
           : depth > 8 ? columns_of<14>(*this, plain_rows)
                       : columns_of<8>(*this, plain_rows);
}

resampling_filter::vertical_row resampling_filter::row_of_rows(int depth, bool plain_rows) const {
    const auto rows = [=]<int Bits>(std::integral_constant<int, Bits>) {
        return plain_rows ? filter_rows<Bits> : filter_rows_sse2<Bits>;
    };
    return depth > 14  ? rows(std::integral_constant<int, 16>())
           : depth > 8 ? rows(std::integral_constant<int, 14>())
                       : rows(std::integral_constant<int, 8>());
}
