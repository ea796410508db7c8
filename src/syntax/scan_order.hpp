// The order in which the levels of a block are coded.
#pragma once

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// How the levels of a block are scanned (6.5.3 to 6.5.5); the numbers that cu_record keeps.
enum scan_code : uint8_t { scan_horizontal, scan_vertical, scan_diagonal };

// The places of a grid of Side x Side in scan order: x, and y from bit 3 on.
template <unsigned Side> using scan_places = std::array<uint8_t, Side * Side>;

template <unsigned Side> constexpr scan_places<Side> make_scan(scan_code code) {
    scan_places<Side> places{};
    unsigned n = 0;
    if (code == scan_diagonal) {
        for (unsigned diagonal = 0; diagonal < 2 * Side - 1; ++diagonal)
            for (unsigned x = 0; x <= diagonal; ++x)
                if (x < Side && diagonal - x < Side) places[n++] = uint8_t(x | (diagonal - x) << 3);
    } else {
        for (unsigned major = 0; major < Side; ++major)
            for (unsigned minor = 0; minor < Side; ++minor)
                places[n++] = uint8_t(code == scan_horizontal ? minor | major << 3 : major | minor << 3);
    }
    return places;
}

} // namespace dec_hevc_core
