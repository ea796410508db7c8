#include "convert/colour_matrix.hpp"

#include "convert/fixed_point.hpp"
#include "convert/format_layout.hpp"

#include <algorithm>

namespace {

struct luma_weights {
    float red, blue;
};

luma_weights weights_of(const colour_description& colour) {
    switch (colour.matrix_code) {
    case 1:
        return {0.2991f, 0.1145f};
    case 2:
        return {0.2124f, 0.0866f};
    case 3:
        return {colour.kr, colour.kb};
    case 4:
        return {0.2627f, 0.0593f};
    case 6:
        return {0.30f, 0.11f};
    }
    return {0.2126f, 0.0722f};
}

// The multipliers take the whole width of a product's factors, 16 or 32 bits, and so do the differences that
// are shifted up to them.
struct fixed_point_form {
    int width, difference;

    chroma_factor factor(float real) const {
        const int64_t limit = int64_t{1} << (width - 1);
        const int shift = fixed_point_shift(real, -limit, limit - 1);
        const auto fixed = static_cast<int32_t>(real * static_cast<float>(int64_t{1} << shift));
        const auto low = static_cast<int16_t>(fixed);
        if (width == 16) return {real, low, 0, shift};
        return {real, static_cast<int16_t>((fixed - low) >> 16), low, shift};
    }

    // Brings the products of one sum to the same scale.
    colour_sum sum(chroma_factor& a, chroma_factor* b = nullptr) const {
        const int bits = 2 * width - 1 - difference;
        const int lowest = b ? std::min(a.shift, b->shift) : a.shift;
        const int spare = std::max(bits - lowest - (difference - 1), 0);
        a.shift = bits - a.shift - spare;
        if (b) b->shift = bits - b->shift - spare;
        const int shift = bits - width - spare;
        return {1 << (shift - 1), shift};
    }
};

} // namespace

colour_matrix colour_matrix::make(const colour_description& source, int depth, bool full_range) {
    const auto [red, blue] = weights_of(source);
    const float green = 1 - red - blue;
    const fixed_point_form form = depth > 8 ? fixed_point_form{32, 16} : fixed_point_form{16, 8};
    const sample_levels levels = levels_of(colour_model::rgb, 0, depth, full_range);

    colour_matrix matrix{.cr_to_r = form.factor(2 * (1 - red)),
                         .cb_to_g = form.factor(-2 * (1 - blue) * blue / green),
                         .cr_to_g = form.factor(-2 * (1 - red) * red / green),
                         .cb_to_b = form.factor(2 * (1 - blue)),
                         .r = {},
                         .g = {},
                         .b = {},
                         .chroma_zero = 1 << (depth - 1),
                         .black = levels.black,
                         .white = levels.white};
    matrix.r = form.sum(matrix.cr_to_r);
    matrix.g = form.sum(matrix.cb_to_g, &matrix.cr_to_g);
    matrix.b = form.sum(matrix.cb_to_b);
    return matrix;
}
