#include "convert/resampling.hpp"

#include "convert/fixed_point.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace hevc::convert {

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
    for (int t = 0; t < tap_count; ++t) fixed[t] = int16_t(std::lround(taps[t] * double(1 << shift)));

    int excess = std::accumulate(fixed.begin(), fixed.end(), 0) - (1 << shift);
    if (excess % 2) {
        --*std::max_element(fixed.begin(), fixed.end());
        --excess;
    }
    // Rounding four taps is at most two off, and these two come from the outer taps.
    fixed.front() = int16_t(fixed.front() - excess / 2);
    fixed[last] = int16_t(fixed[last] - excess / 2);
    return fixed;
}

} // namespace

resampling_filter::resampling_filter(const allocator_pair& memory, int in_size, int out_size, int tap_depth,
                                     sample_levels sample_range, const filter_shape& shape)
    : in(in_size / std::gcd(in_size, out_size)),
      out(out_size / std::gcd(in_size, out_size)),
      levels(sample_range),
      phases(size_t(out), phase{}, memory),
      quads(size_t(std::lcm(out, 4) / 4), quad{}, memory) {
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
        first = shape.shift == 0 ? first_tap(in, out, i) : int(std::floor(centre_of(i))) - 1;
        reach = std::max({reach, -first, first + tap_count - in});
        for (const double tap : taps_of(i))
            shift = std::min(shift, fixed_point_shift(tap, -limit, limit - 1));
    }
    for (int i = 0; i < out; ++i) phases[i].taps = to_fixed_point(taps_of(i), shift, shape.taps == 3 ? 2 : 3);
    for (int i = 0; i < 4 * int(quads.size()); ++i) {
        quads[i / 4].first_taps[i % 4] = i / out * in + phases[i % out].first_tap;
        quads[i / 4].taps[i % 4] = phases[i % out].taps;
    }
}

} // namespace hevc::convert
