// What H.265 fixes for each intra prediction mode: 0 planar, 1 DC, 2 to 34 angular.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace dec_hevc_core {

// Those with kernels of their own. All others are angular modes in between.
enum intra_mode : uint8_t {
    intra_planar = 0,
    intra_dc = 1,
    intra_from_below_left = 2,
    intra_horizontal = 10,
    intra_from_above_left = 18,
    intra_vertical = 26,
    intra_from_above_right = 34,
};

// intraPredAngle (Table 8-4) by mode; negative for modes 11 to 25.
inline constexpr int8_t intra_pred_angle_table[35] = {0,  0,  32,  26,  21,  17,  13,  9,   5,   2,   0,   -2,
                                                      -5, -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                                      -5, -2, 0,   2,   5,   9,   13,  17,  21,  26,  32};

// invAngle (Table 8-5) of modes 11 to 25, by mode - 11.
inline constexpr int16_t intra_inv_angle_table[15] = {-4096, -1638, -910, -630, -482, -390,  -315, -256,
                                                      -315,  -390,  -482, -630, -910, -1638, -4096};

// [log2 nTbS - 3][mode]: 1 when a luma block's reference samples are smoothed first (clause 8.4.4.2.3).
// Blocks of 4x4 never are.
inline constexpr auto intra_filter_decision = [] {
    std::array<std::array<uint8_t, 35>, 3> smoothed{};
    constexpr int threshold[3] = {7, 1, 0}; // intraHorVerDistThres
    for (int size = 0; size < 3; ++size)
        for (int mode = 0; mode < 35; ++mode) {
            const auto distance = [mode](int other) { return std::max(mode - other, other - mode); };
            const int nearest = std::min(distance(intra_horizontal), distance(intra_vertical));
            smoothed[size][mode] = mode != intra_dc && nearest > threshold[size];
        }
    return smoothed;
}();

} // namespace dec_hevc_core
