// The matrices of the inverse transforms (H.265, clause 8.6.4.2).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// transMatrix[k][n] of the N-point DCT, k the frequency and n the sample. Smaller DCTs are rows of the
// 32-point one, whose entries depend only on the phase of their cosine.
template <int N> constexpr int dct_coefficient(int k, int n) {
    // by phase, in steps of pi / 64; entry 0 is that of the constant row
    constexpr int8_t quarter_wave[33] = {64, 90, 90, 90, 89, 88, 87, 85, 83, 82, 80, 78, 75, 73, 70, 67, 64,
                                         61, 57, 54, 50, 46, 43, 38, 36, 31, 25, 22, 18, 13, 9,  4,  0};
    int phase = (2 * n + 1) * k * (32 / N) % 128;
    if (phase > 64) phase = 128 - phase;
    return phase > 32 ? -quarter_wave[64 - phase] : quarter_wave[phase];
}

inline constexpr int8_t dst_matrix[4][4] = {
    {29, 55, 74, 84}, {74, 74, 0, -74}, {84, -29, -74, 55}, {55, -84, 74, -29}};

} // namespace dec_hevc_core
