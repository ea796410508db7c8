#pragma once

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// Table 9-46 by context byte (pStateIdx x 2 + valMps), 16 bits for each qRangeIdx, 0 in the lowest: the range
// after the less probable symbol, and in the upper byte the shift that renormalises it.
extern const std::array<uint64_t, 128> range_lps;

// Table 9-47 for a context byte after the more probable symbol, and from entry 128 on after the other.
extern const std::array<uint8_t, 256> next_state;

// Division of up to 30 bits by a range of 256 to 510: multiply by its entry and shift right.
inline constexpr int reciprocal_shift = 39;
extern const std::array<uint32_t, 255> range_reciprocal;

} // namespace dec_hevc_core
