// What weighted prediction needs to know.
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// Explicit weighting of one reference picture and colour component (8.5.3.3.4.3).
struct weight_params {
    int16_t offset; // at the component's bit depth
    int16_t shift;  // log2Wd = log2 of the weight denominator + 14 - bit depth
    int16_t round;  // 1 << (shift - 1), 0 for a shift of 0
    int16_t weight;
};

} // namespace dec_hevc_core
