#include "convert/colour_matrix.hpp"

#include "convert/fixed_point.hpp"
#include "convert/format_layout.hpp"

#include <algorithm>
#include <cmath>
#include <initializer_list>

namespace hevc::convert {

namespace {

// Of fixed-point numbers. Unusual colours may ask for more, and get real numbers.
constexpr double largest_factor = 15;

colour_factor factor_of(double real) {
    const double factor = std::clamp(real, -largest_factor, largest_factor);
    const int precision = std::min(fixed_point_shift(factor, -INT16_MAX, INT16_MAX), 30);
    return {float(real), int16_t(factor * double(1 << precision)), precision};
}

// Brings the products of one sum to the same scale: the finest that leaves each value within 16 bits when it
// is shifted by `room` bits, and the sum, too.
int shift_sum(std::initializer_list<colour_factor*> factors, int room) {
    constexpr int product_bits = 16;
    int shift = 7;
    for (const colour_factor* f : factors) shift = std::min(shift, f->shift + room - product_bits);
    for (colour_factor* f : factors) {
        f->shift = product_bits + shift - f->shift;
        if (f->shift < 0) f->fixed = 0, f->shift = 0; // too small to matter
    }
    return shift;
}

} // namespace

yuv_to_rgb yuv_to_rgb::make(const matrix3& matrix, int depth, bool full_range) {
    const sample_levels levels = levels_of(colour_model::rgb, 0, depth, full_range);
    const auto is_large = [](double factor) { return std::abs(factor) > largest_factor; };
    yuv_to_rgb result{.cr_to_r = factor_of(matrix[0][2]),
                      .cb_to_g = factor_of(matrix[1][1]),
                      .cr_to_g = factor_of(matrix[1][2]),
                      .cb_to_b = factor_of(matrix[2][1]),
                      .r_shift = 0,
                      .g_shift = 0,
                      .b_shift = 0,
                      .chroma_zero = float(1 << (depth - 1)),
                      .black = float(levels.black),
                      .white = float(levels.white),
                      .needs_real = is_large(matrix[0][2]) || is_large(matrix[1][1]) ||
                                    is_large(matrix[1][2]) || is_large(matrix[2][1])};
    result.r_shift = shift_sum({&result.cr_to_r}, 7);
    result.g_shift = shift_sum({&result.cb_to_g, &result.cr_to_g}, 7);
    result.b_shift = shift_sum({&result.cb_to_b}, 7);
    return result;
}

rgb_to_yuv rgb_to_yuv::make(const matrix3& matrix, int depth, bool full_range) {
    const auto [red, green, blue] = matrix[0];
    const auto levels = [=](int component) {
        return levels_of(colour_model::yuv, component, depth, full_range);
    };
    // Between primaries, weights may be below 0 or add up to more than 1. Then what is left without luma
    // exceeds a sample's range so many times.
    const double below = std::min(red, 0.0) + std::min(green, 0.0) + std::min(blue, 0.0);
    const double reach = std::max(red + green + blue - below, 1 - below);
    const auto chroma_factor = [](double weight) { return factor_of(0.5 / std::max(1 - weight, weight)); };
    rgb_to_yuv result{.r = factor_of(red),
                      .g = factor_of(green),
                      .b = factor_of(blue),
                      .b_to_cb = chroma_factor(blue),
                      .r_to_cr = chroma_factor(red),
                      .luma_shift = 0,
                      .chroma_shift = 0,
                      .chroma_zero = float(1 << (depth - 1)),
                      .black = float(levels(0).black),
                      .luma_white = float(levels(0).white),
                      .chroma_white = float(levels(1).white),
                      .needs_real = reach > 2};
    result.luma_shift = shift_sum({&result.r, &result.g, &result.b}, 6);
    result.chroma_shift =
        shift_sum({&result.b_to_cb, &result.r_to_cr}, reach > 1.001 ? 6 : 7); // 1, but for rounding
    return result;
}

} // namespace hevc::convert
