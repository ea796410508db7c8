// From Y, Cb and Cr to R, G and B.
#pragma once

#include "convert/colour_description.hpp"

#include <cstdint>

// Adds a chroma difference, scaled, to luma: each product keeps its upper half, and the sum of products loses
// `shift` bits.
struct chroma_factor {
    float real;
    int16_t high, low; // the same as high * 65536 + low; 8-bit samples do with high alone
    int shift;         // of the difference before the product
};
struct colour_sum {
    int32_t rounding;
    int shift;
};

struct colour_matrix {
    chroma_factor cr_to_r, cb_to_g, cr_to_g, cb_to_b;
    colour_sum r, g, b;
    int chroma_zero;
    int black, white; // of R, G and B

    static colour_matrix make(const colour_description& source, int depth, bool full_range);
};
