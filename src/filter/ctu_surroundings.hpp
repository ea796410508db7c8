// What the walk of a CTU finds around it.
#pragma once

#include "filter/filter_picture.hpp"

namespace hevc::decoder::Filter {

// The four CTUs that a walk touches.
enum ctu_slot : uint8_t { above_left_ctu, above_ctu, left_ctu, own_ctu };

// Where a CTU lies and what its walk may touch.
struct ctu_surroundings {
    uint32_t address; // raster scan
    int column, row;

    // A neighbour that the filters may reach: inside the picture, not in a closed tile.
    bool has_left, has_above;
    // No such neighbour follows: this walk also does the CTU's own last blocks.
    bool right_end, bottom_end;
    // Neighbours of another region: work on the border with them waits for the finishing pass.
    bool foreign_left, foreign_above, foreign_above_left;
    bool undivided; // no border of a slice between the four CTUs stops the filters

    uint32_t ctu[4]; // by ctu_slot; the own address where there is no such CTU
    dec_hevc_core::ctu_data_record data[4];
    const filter_slice* slice[4];

    bool foreign() const { return foreign_left || foreign_above || foreign_above_left; }
    // Is SAO of the block at this step left to the finishing pass?
    bool waits(int column_step, int row_step) const {
        const bool left = column_step < 2, above = row_step < 2;
        return (left && foreign_left) || (above && foreign_above) || (left && above && foreign_above_left);
    }
};

ctu_surroundings look_around(const filter_picture& picture, uint32_t address);

// Steps of a CTU's walk over a plane, ends included. Step 0 belongs to the last column (row) of 8x8 blocks in
// the CTU before.
struct walk_range {
    int first_column, first_row; // that have a block
    int last_column, last_row;

    // blocks: 8x8 blocks per CTB side of the plane.
    walk_range(const ctu_surroundings& around, int blocks, const picture_plane& plane);
};

// The ctu_slot that holds a block or sample: without inside_column one on the left, without inside_row one
// above.
constexpr unsigned slot_of(bool inside_column, bool inside_row) { return inside_column + 2 * inside_row; }

} // namespace hevc::decoder::Filter
