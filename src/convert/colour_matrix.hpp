// Between Y, Cb, Cr and R, G, B of one depth.
#pragma once

#include "convert/colour_description.hpp"

#include <cstdint>

namespace hevc::convert {

// A factor as it is, and for samples of 8 bits: (value << shift) * fixed, of which the upper half stays.
struct colour_factor {
    float real;
    int16_t fixed;
    int shift;
};

struct yuv_to_rgb {
    colour_factor cr_to_r, cb_to_g, cr_to_g, cb_to_b; // added to luma
    int r_shift, g_shift, b_shift;                    // of the sums of products, which have too many bits
    float chroma_zero;
    float black, white;
    bool needs_real; // some factor is too large for 16 bits

    static yuv_to_rgb make(const matrix3& matrix, int depth, bool full_range);
};

struct rgb_to_yuv {
    colour_factor r, g, b;          // make luma
    colour_factor b_to_cb, r_to_cr; // of what is left without luma
    int luma_shift, chroma_shift;
    float chroma_zero;
    float black, luma_white, chroma_white;
    bool needs_real; // what is left without luma has too many bits

    static rgb_to_yuv make(const matrix3& matrix, int depth, bool full_range);
};

} // namespace hevc::convert
