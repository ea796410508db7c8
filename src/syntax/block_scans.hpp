// How the blocks of a coding-tree block (CTB) are numbered.
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// The number in z-scan order of the block in a column and row of up to 16.
constexpr unsigned z_index(unsigned column, unsigned row) {
    const auto spread = [](unsigned v) { return (v & 1) | (v & 2) << 1 | (v & 4) << 2 | (v & 8) << 3; };
    return spread(column) | spread(row) << 1;
}

// A grid of 2^log2_side x 2^log2_side blocks, log2_side 0 to 4: from z-scan to raster order and back (6.5.2).
const uint8_t* z_to_raster(unsigned log2_side);
const uint8_t* raster_to_z(unsigned log2_side);

enum class block_order { z_scan, raster };

// The corners of a CTB's 8x8 grid in raster order, its right and bottom edge included, and for each the
// blocks above left, above, left and below right of it. A block outside the CTB has the number that it has in
// the neighbouring one. CTBs of 2^4 to 2^6 samples, blocks of 2^2 to the CTB's size.
const uint8_t (*corner_blocks(unsigned ctb_log2, unsigned block_log2, block_order order))[4];

} // namespace dec_hevc_core
