// Brightness and sharpness, which change luma alone.
#pragma once

#include <array>
#include <cstdint>

struct luma_change {
    int amount; // added to each sample, or the strength of sharpening in 256ths
    int white;  // black is 0

    // `percent` goes from -100 to 100, and to 300 for sharpness.
    static luma_change brightness(int percent, int depth);
    static luma_change sharpness(int percent, int depth);
};

// Samples take 1 byte up to 8 bits, else 2. Sharpening looks at the rows above and below.
using brightness_row = void (*)(uint8_t* out, const uint8_t* in, int count, const luma_change& change);
using sharpness_row = void (*)(uint8_t* out, const std::array<const uint8_t*, 3>& in, int count,
                               const luma_change& change);
brightness_row brightness_row_of(int depth);
sharpness_row sharpness_row_of(int depth);
