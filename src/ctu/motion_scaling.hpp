// Motion vectors of other distances as candidates.
#pragma once

#include "ctu/motion_prediction.hpp"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace dec_hevc_core {

// DiffPicOrderCnt (8-2). Modulo 2^32, as a hostile stream may name any two pictures.
constexpr int32_t poc_distance(int32_t a, int32_t b) { return int32_t(uint32_t(a) - uint32_t(b)); }
static_assert(poc_distance(INT32_MIN, INT32_MAX) == 1); // a constant expression, so nothing overflows

// A vector that spans `from` pictures, for a distance of `to` (8-179 to 8-183). POC differences; without a
// distance there is nothing to go by, and the vector stays.
inline motion_vector scale(motion_vector vector, int32_t to, int32_t from) {
    if (to == from || from == 0) return vector;
    const int td = std::clamp(from, -128, 127), tb = std::clamp(to, -128, 127);
    const int tx = (16384 + std::abs(td) / 2) / td;
    const int factor = std::clamp((tb * tx + 32) >> 6, -4096, 4095);
    const auto scaled = [factor](int component) {
        const int product = factor * component;
        return int16_t(std::clamp((product + (product < 0) + 127) >> 8, -32768, 32767));
    };
    return {scaled(vector.x), scaled(vector.y)};
}

} // namespace dec_hevc_core
