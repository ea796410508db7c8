#pragma once

#include "filter/ctu_surroundings.hpp"

#include <array>

namespace hevc::decoder::Filter {

// The four edge segments of 4 samples that meet at a point of the 8x8 grid, in the order in which they are
// filtered: both vertical ones first, so that over a whole picture every vertical edge precedes every
// horizontal one (8.7.2).
enum edge_arm : uint8_t { up_arm, down_arm, left_arm, right_arm };
using edge_arms = uint8_t; // a set: bit of edge_arm
inline constexpr edge_arms all_arms = 15;

// How one arm is filtered. Thresholds are those of Table 8-12, unscaled.
struct arm_parameters {
    uint8_t sides; // deblock_side_mask
    bool chroma;   // chroma too
    uint8_t beta, tc;
    uint8_t chroma_tc[2];
};

// Finds boundary strengths and thresholds from what syntax decoding left (8.7.2.3 to 8.7.2.5).
class edge_parameters {
public:
    class grid_row;

    edge_parameters() = default;
    explicit edge_parameters(const filter_picture& picture);

private:
    // What lies next to an edge, in one of the four quadrants around a grid point.
    struct quadrant {
        const dec_hevc_core::block_info* block;
        const dec_hevc_core::cu_record* unit;
        const dec_hevc_core::mv_field* motion;
        const filter_slice* slice;

        int reference(int list) const;
    };
    // Where the samples just before and just after a grid line lie in the arrays of a CTB: a column's and a
    // row's places add up to an index.
    struct grid_place {
        uint16_t block, unit, motion;
    };
    static unsigned boundary_strength(const quadrant& p, const quadrant& q, bool transform_edge);
    void set_thresholds(arm_parameters& arm, const quadrant& p, const quadrant& q, unsigned strength) const;

    const filter_picture* picture_ = nullptr;
    int step_mask_ = 0;                                           // steps of a CTB - 1
    std::array<std::array<grid_place, 2>, 9> columns_{}, rows_{}; // [step][0 before, 1 after the line]
};

// The grid points of a CTU in one row; steps count 8 samples from the CTU's upper left. What lies around them
// is in the CTUs of `around`.
class edge_parameters::grid_row {
public:
    grid_row(const edge_parameters& edges, const ctu_surroundings& around, int row);

    // Most points have no edge: they lie inside a transform block of a coding unit with a single prediction
    // block. Returns the last column inside the same block, or -1 for a point that may have edges. For points
    // that have CTBs on all sides.
    int last_inside_block(int column) const {
        const grid_place& place = edges_.columns_[column][1];
        const quadrant& after = bases_[1][1];
        const int inside = edges_.step_mask_ >> after.block[place.block].depth;
        if ((inside & column) == 0 || (inside & row_) == 0) return -1;
        const dec_hevc_core::cu_record& unit = after.unit[place.unit];
        return unit.split_x | unit.split_y ? -1 : column | inside;
    }

    // Returns those of the `arms` that are to be filtered, and how.
    edge_arms find(int column, edge_arms arms, std::array<arm_parameters, 4>& parameters) const;

private:
    const edge_parameters& edges_;
    int row_;
    quadrant bases_[2][2]; // [0 above, 1 below the line][0 CTU to the left, 1 own column]
};

} // namespace hevc::decoder::Filter
