#include "convert/transfer_tables.hpp"

#include <algorithm>
#include <cmath>

namespace hevc::convert {

namespace {

// With the primaries of BT.709. The rows are the results.
constexpr double xyz_of_rgb[3][3] = {
    {0.4124564, 0.3575761, 0.1804375}, {0.2126729, 0.7151522, 0.0721750}, {0.0193339, 0.1191920, 0.9503041}};
constexpr double rgb_of_xyz[3][3] = {{3.2404542, -1.5371385, -0.4985314},
                                     {-0.9692660, 1.8760108, 0.0415560},
                                     {0.0556434, -0.2040259, 1.0572252}};

// Code values leave room above the white of a screen: 52.37 candelas per square metre against 48.
constexpr double xyz_headroom = 52.37 / 48;

double light_of_xyz(double value) { return std::min(std::pow(value, 2.6) * xyz_headroom, 1.0); }
double xyz_of_light(double light) { return std::pow(light / xyz_headroom, 1 / 2.6); }

double light_of_rgb(double value, bool pure_power) {
    if (pure_power) return std::pow(value, 2.2);
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}
double rgb_of_light(double light, bool pure_power) {
    if (pure_power) return std::pow(light, 1 / 2.2);
    return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}

struct span_of_sums {
    double lowest = 0, highest = 0;

    explicit span_of_sums(const double (&matrix)[3][3]) {
        for (const auto& row : matrix) {
            double negative = 0, positive = 0;
            for (const double factor : row) (factor < 0 ? negative : positive) += factor;
            lowest = std::min(lowest, negative);
            highest = std::max(highest, positive);
        }
    }
};

// Results by place, from 0 up: those in front of black are black, and those behind white are white.
template <class Result, class Curve>
void fill_results(aligned_buffer_c<uint8_t, 64>& buffer, int black, int end, double white, Curve curve) {
    buffer.reserve(end * sizeof(Result));
    Result* results = reinterpret_cast<Result*>(buffer.data());
    constexpr double rounding = std::is_integral_v<Result> ? 0.5 : 0;
    constexpr int steps = transfer_tables::steps;
    for (int step = 0; step <= steps; ++step)
        results[black + step] = Result(curve(double(step) / steps) * white + rounding);
    std::fill_n(results, black, results[black]);
    std::fill(results + black + steps + 1, results + end, results[black + steps]);
}

} // namespace

transfer_tables::transfer_tables(const allocator_pair& memory, const conversion& conversion)
    : shares_(memory), results_(memory) {
    const auto [to_xyz, depth, real_rgb, pure_power] = conversion;
    const auto& matrix = to_xyz ? xyz_of_rgb : rgb_of_xyz;
    const span_of_sums sums(matrix);
    const int black = int(std::ceil(-sums.lowest * steps)); // its place
    const int end = black + int(sums.highest * steps) + 2;
    const int white = (1 << depth) - 1;

    size_ = to_xyz && real_rgb ? steps + 1 : white + 1;
    shares_.reserve(3 * size_);
    constexpr int one = 1 << fraction_bits;
    for (size_t sample = 0; sample < size_; ++sample) {
        const double value = double(sample) / double(size_ - 1);
        const double light = to_xyz ? light_of_rgb(value, pure_power) : light_of_xyz(value);
        for (int component = 0; component < 3; ++component) {
            const int64_t base = component == 0 ? black * one + one / 2 : 0;
            uint64_t word = 0; // a negative share borrows from the one above, which the sum pays back
            for (const auto& row : matrix)
                word = (word << sum_bits) + base + std::lround(light * row[component] * steps * one);
            shares_[component * size_ + sample] = word;
        }
    }

    const auto curve = [to_xyz = to_xyz, pure_power = pure_power](double light) {
        return to_xyz ? xyz_of_light(light) : rgb_of_light(light, pure_power);
    };
    if (real_rgb && !to_xyz)
        fill_results<float>(results_, black, end, 1, curve);
    else if (depth > 8)
        fill_results<uint16_t>(results_, black, end, white, curve);
    else
        fill_results<uint8_t>(results_, black, end, white, curve);
}

} // namespace hevc::convert
