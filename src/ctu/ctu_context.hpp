#pragma once

#include "core/ctu_records.hpp"

#include <cstdint>

struct sps_t;
struct pps_t;

namespace dec_hevc_core {

class coding_tree_c;

// The neighbouring CTU in one direction as far as it lies in the picture, whatever its slice and tile.
struct neighbour_ctu_view {
    static constexpr uint16_t none = 0xFFFF;

    ctu_data_record data{};             // null pointers outside the picture
    uint16_t tile = none, slice = none; // indices in the picture
};

// Everything per-CTU code needs to know about the CTU in hand. Built on the stack for each CTU and each pass;
// owns nothing. `above_units` and its relatives are null unless that CTU lies in the same slice and tile
// (6.4.1).
struct ctu_context {
    coding_tree_c* tree;
    const sps_t* sps;
    const pps_t* pps;

    uint16_t column, row;          // in CTBs
    uint32_t address;              // raster scan
    uint16_t luma_x, luma_y;       // the CTB's first luma sample in the picture
    uint16_t tile, slice, segment; // indices in the picture: the slice counts its dependent segments in
    uint16_t tile_right,
        tile_bottom; // luma sample column and row just past the CTU's tile, inside the picture

    ctu_data_record data;
    const cu_record *above_units, *left_units;
    const block_info *above_blocks, *left_blocks;

    neighbour_ctu_view above, left, above_left;
};

// `address` is in raster scan. The picture's slice and tile maps must be complete.
ctu_context make_ctu_context(coding_tree_c& tree, uint32_t address);

} // namespace dec_hevc_core
