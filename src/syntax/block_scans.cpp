#include "syntax/block_scans.hpp"

#include <array>
#include <cassert>

namespace dec_hevc_core {

namespace {

struct scan_pair {
    std::array<uint8_t, 256> to_raster{}, to_z{};
};

constexpr auto scans = [] {
    std::array<scan_pair, 5> all{};
    for (unsigned log2_side = 0; log2_side < all.size(); ++log2_side)
        for (unsigned raster = 0; raster < 1u << 2 * log2_side; ++raster) {
            const unsigned z = z_index(raster & ((1u << log2_side) - 1), raster >> log2_side);
            all[log2_side].to_raster[z] = uint8_t(raster);
            all[log2_side].to_z[raster] = uint8_t(z);
        }
    return all;
}();

constexpr unsigned max_corners = 9 * 9;
using corner_table = uint8_t[max_corners][4];

struct corner_tables {
    corner_table table[3][5][2]; // [CTB log2 - 4][block log2 - 2][order]
};

constexpr corner_tables corners = [] {
    corner_tables all{};
    for (unsigned ctb_log2 = 4; ctb_log2 <= 6; ++ctb_log2)
        for (unsigned block_log2 = 2; block_log2 <= ctb_log2; ++block_log2) {
            const unsigned inside = (1u << ctb_log2) - 1, log2_side = ctb_log2 - block_log2;
            const unsigned side = (1u << ctb_log2 >> 3) + 1;
            for (unsigned corner = 0; corner < side * side; ++corner)
                for (unsigned k = 0; k < 4; ++k) {
                    const unsigned x = (8 * (corner % side) - (k == 0 || k == 2)) & inside;
                    const unsigned y = (8 * (corner / side) - (k < 2)) & inside;
                    const unsigned column = x >> block_log2, row = y >> block_log2;
                    auto& tables = all.table[ctb_log2 - 4][block_log2 - 2];
                    tables[0][corner][k] = uint8_t(z_index(column, row));
                    tables[1][corner][k] = uint8_t(row << log2_side | column);
                }
        }
    return all;
}();

} // namespace

const uint8_t* z_to_raster(unsigned log2_side) { return scans[log2_side].to_raster.data(); }
const uint8_t* raster_to_z(unsigned log2_side) { return scans[log2_side].to_z.data(); }

const uint8_t (*corner_blocks(unsigned ctb_log2, unsigned block_log2, block_order order))[4] {
    assert(ctb_log2 >= 4 && ctb_log2 <= 6 && block_log2 >= 2 && block_log2 <= ctb_log2);
    return corners.table[ctb_log2 - 4][block_log2 - 2][order == block_order::raster];
}

} // namespace dec_hevc_core
