// Real factors as integer multipliers with a shift.
#pragma once

#include <cstdint>

namespace hevc::convert {

// The largest shift with which the rounded factor stays within [min, max]; -1 if there is none.
constexpr int fixed_point_shift(double factor, int64_t min, int64_t max) {
    constexpr int limit = 62;
    for (int shift = 0; shift <= limit; ++shift) {
        const auto value = int64_t(factor * double(int64_t{1} << shift) + 0.5);
        if (value < min || value > max) return shift - 1;
    }
    return limit;
}

} // namespace hevc::convert
