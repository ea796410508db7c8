// What the levels of H.265 allow (A.4), and this decoder.
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// Pictures that a decoder can have at a time.
inline constexpr unsigned max_pictures = 146;

inline constexpr uint8_t highest_level_idc = 186;

// MaxLumaPs (Table A.6) by general_level_idc, which is 30 times the level; 0 for a level that there is not.
constexpr uint32_t max_luma_ps(uint8_t level_idc) {
    switch (level_idc) {
    case 30:
        return 36864;
    case 60:
        return 122880;
    case 63:
        return 245760;
    case 90:
        return 552960;
    case 93:
        return 983040;
    case 120:
    case 123:
        return 2228224;
    case 150:
    case 153:
    case 156:
        return 8912896;
    case 180:
    case 183:
    case highest_level_idc:
        return 35651584;
    }
    return 0;
}

} // namespace dec_hevc_core
