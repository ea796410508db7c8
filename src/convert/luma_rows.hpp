// Brightness and sharpness, which change luma alone.
#pragma once

#include <array>
#include <cstdint>

namespace hevc::convert {

struct luma_change {
    int amount; // added to each sample, or the strength of sharpening in 256ths
    int white;  // black is 0
    // Makes a row out of the one above it, itself and the one below. Samples take 1 byte up to 8 bits,
    // else 2.
    void (*row)(uint8_t* out, const std::array<const uint8_t*, 3>& in, int count, const luma_change& change);

    // `percent` goes from -100 to 100, and to 300 for sharpness.
    static luma_change brightness(int percent, int depth);
    static luma_change sharpness(int percent, int depth);
};

} // namespace hevc::convert
