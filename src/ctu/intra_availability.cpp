#include "ctu/intra_availability.hpp"

#include "core/coding_tree.hpp"
#include "hevcin_records.h"

#include <bit>

namespace dec_hevc_core {

// Inside a CTB, (6.4.1) compares places in z-scan order. For two blocks of one size that touch at a corner,
// the row and the column differ in their lowest bits up to the last carry, and the longer carry decides.
intra_availability find_available(const ctu_context& ctu, const intra_place& place) {
    const int size = 1 << place.log2_size;
    const int column = (place.x - ctu.luma_x) >> place.log2_size;
    const int row = (place.y - ctu.luma_y) >> place.log2_size;
    const bool ends_ctb = (column + 1) << place.log2_size == ctu.sps->CtbSizeY;
    const auto has = [](const ctu_data_record& neighbour) { return neighbour.units != nullptr; };

    const bool above = row ? true : has(ctu.above), left = column ? true : has(ctu.left);
    bool above_right, below_left;
    if (row)
        above_right = std::countr_zero(unsigned(row)) >= std::countr_zero(unsigned(column + 1));
    else
        above_right = ends_ctb ? has(ctu.above_right) : above;
    if (column)
        below_left = std::countr_zero(unsigned(column)) > std::countr_zero(unsigned(row + 1));
    else
        below_left = left && (row + 1) << place.log2_size < ctu.sps->CtbSizeY;

    // Only the second halves can reach past the picture. Shifts, since each division would take longer than
    // all the rest.
    const unsigned unit_log2 = std::countr_zero(unsigned(intra_availability::unit)) + place.shift;
    const int units = size >> unit_log2;
    auto run = [&](bool first, bool second, int rest) {
        const uint32_t half = (1u << units) - 1;
        const uint32_t inside = (1u << std::clamp(rest >> unit_log2, 0, units)) - 1;
        return (first ? half : 0) | (second ? inside << units : 0);
    };
    intra_availability available;
    available.top = run(above, above_right, ctu.tile_right - place.x - size);
    available.left = run(left, below_left, ctu.tile_bottom - place.y - size);
    available.corner = row ? left : column ? above : has(ctu.above_left);
    return available;
}

void drop_inter_samples(const ctu_context& ctu, const intra_place& place, intra_availability& available) {
    const sps_t& sps = *ctu.sps;
    auto intra = [&](int x, int y) {
        const uint32_t address = (y >> sps.CtbLog2SizeY) * sps.PicWidthInCtbsY + (x >> sps.CtbLog2SizeY);
        const int inside = sps.CtbSizeY - 1;
        return ctu.tree->record(address).units[unit_index(sps, x & inside, y & inside)].is(cu_record::intra);
    };
    const int unit = intra_availability::unit << place.shift;
    for (int i = 0; i < 16; ++i) {
        const uint32_t bit = 1u << i;
        if (available.top & bit && !intra(place.x + i * unit, place.y - 1)) available.top &= ~bit;
        if (available.left & bit && !intra(place.x - 1, place.y + i * unit)) available.left &= ~bit;
    }
    if (available.corner && !intra(place.x - 1, place.y - 1)) available.corner = false;
}

} // namespace dec_hevc_core
