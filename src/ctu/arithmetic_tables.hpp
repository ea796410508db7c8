// Tables of the arithmetic decoder (9.3.4.3).
#pragma once

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// All that the state of a context variable (pStateIdx x 2 + valMps) means:
// bits 0 to 31: the range after the less probable symbol, 8 bits for each qRangeIdx (Table 9-46)
// bits 32 to 47: the state after the more probable symbol, then after the other (Table 9-47)
// bits 48 to 63: the shifts that renormalise the ranges, 4 bits each
extern const std::array<uint64_t, 128> context_states;

// Division of up to 61 bits by a range of 256 to 510: multiply by its entry and shift right.
inline constexpr int reciprocal_shift = 70;
extern const std::array<uint64_t, 255> range_reciprocal;

} // namespace dec_hevc_core
