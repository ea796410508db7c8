// What the colours of a picture mean, and the matrices that lead from one meaning to another.
#pragma once

#include <array>
#include <cstdint>

namespace hevc::convert {

struct colour_description {
    // 1 BT.470 System M, 2 BT.470 System B and G, 3 SMPTE 170M, 4 the caller's own, 5 BT.2020, else BT.709.
    uint32_t primaries_code = 0;
    // x and y of red, green, blue and white (CIE 1931), if they are the caller's own.
    std::array<float, 8> primaries{};
    // 1 BT.601, 2 SMPTE 240M, 3 the caller's own, 4 BT.2020, 6 FCC, else BT.709.
    uint32_t matrix_code = 0;
    float kr = 0, kb = 0; // weights of red and blue in luma, if they are the caller's own

    bool operator==(const colour_description&) const = default;
};

// False for values of the caller's own that are outside of 0 to 1, or that no colour can be computed back
// from.
bool is_usable(const colour_description& colour);

// Whether they lead to the same colours: values that their codes don't ask for make no difference.
bool mean_the_same(const colour_description& a, const colour_description& b);

// The rows make R, G, B or Y, Cb, Cr of a source's R, G, B or Y, Cb, Cr, which are the columns.
using matrix3 = std::array<std::array<double, 3>, 3>;

matrix3 rgb_to_rgb_matrix(const colour_description& source, const colour_description& destination);
matrix3 yuv_to_rgb_matrix(const colour_description& source, const colour_description& destination);
matrix3 rgb_to_yuv_matrix(const colour_description& source, const colour_description& destination);
matrix3 yuv_to_yuv_matrix(const colour_description& source, const colour_description& destination);

} // namespace hevc::convert
