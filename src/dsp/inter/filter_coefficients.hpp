// The taps of fractional sample interpolation.
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// Interpolation filters by the fraction of the motion vector (8.5.3.3.3); every row sums to 64.

// Quarter samples; tap k meets the sample k - 3 places further.
alignas(16) inline constexpr int16_t luma_filter_coefficients[4][8] = {
    {0, 0, 0, 64, 0, 0, 0, 0},
    {-1, 4, -10, 58, 17, -5, 1, 0},
    {-1, 4, -11, 40, 40, -11, 4, -1},
    {0, 1, -5, 17, 58, -10, 4, -1},
};

// Eighth samples; tap k meets the sample k - 1 places further.
alignas(16) inline constexpr int16_t chroma_filter_coefficients[8][4] = {
    {0, 64, 0, 0},    {-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4},
    {-4, 36, 36, -4}, {-4, 28, 46, -6}, {-2, 16, 54, -4}, {-2, 10, 58, -2},
};

} // namespace dec_hevc_core
