// The CTU in hand, with its neighbours.
#pragma once

#include "core/ctu_records.hpp"
#include "hevcin_records.h"

#include <cstdint>

namespace dec_hevc_core {

class coding_tree_c;

// Which of a CTB's units, blocks and motion holds the luma sample (x, y) of the CTB.
inline unsigned unit_index(const sps_t& sps, unsigned x, unsigned y) {
    return sps
        .cb_raster_to_z[(y >> sps.MinCbLog2SizeY) * sps.min_cbs_per_ctb_side + (x >> sps.MinCbLog2SizeY)];
}
inline unsigned block_index(const sps_t& sps, unsigned x, unsigned y) {
    return sps
        .tb_raster_to_z[(y >> sps.MinTbLog2SizeY) * sps.min_tbs_per_ctb_side + (x >> sps.MinTbLog2SizeY)];
}
inline unsigned motion_index(const sps_t& sps, unsigned x, unsigned y) {
    const unsigned log2_size = sps.MinCbLog2SizeY - 1u;
    return (y >> log2_size << sps.log2_motion_units_per_ctb_side) + (x >> log2_size);
}

// Everything per-CTU code needs to know about the CTU in hand. Built on the stack for each CTU and each pass;
// owns nothing.
struct ctu_context {
    coding_tree_c* tree;
    const sps_t* sps;
    const pps_t* pps;

    uint16_t column, row;    // in CTBs
    uint32_t address;        // raster scan
    uint16_t luma_x, luma_y; // the CTB's first luma sample in the picture
    uint16_t segment;        // its slice segment's index in the picture
    // Luma sample column and row just past the CTU's tile, inside the picture.
    uint16_t tile_right, tile_bottom;

    ctu_data_record data;
    // What the neighbouring CTUs have left behind. Null pointers where they may not be referred to: outside
    // the picture, and in other slices and tiles (6.4.1).
    ctu_data_record left, above_left, above, above_right;
};

// `address` is in raster scan. The picture's slice and tile maps must be complete.
ctu_context make_ctu_context(coding_tree_c& tree, uint32_t address);

} // namespace dec_hevc_core
