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
    edge_parameters() = default;
    explicit edge_parameters(const filter_picture& picture);

    // column, row: the grid point, in steps of 8 samples from the CTU's upper left. Returns those of the
    // `arms` that are to be filtered, and how. The four quadrants around the point lie in the CTUs of
    // `around`.
    edge_arms at(const ctu_surroundings& around, int column, int row, edge_arms arms,
                 std::array<arm_parameters, 4>& parameters) const;

private:
    struct quadrant;
    // Where the samples just before and just after a grid line lie in the grids of a CTB: bits for z-scan
    // order, or a plain index.
    struct grid_place {
        uint8_t block, unit, motion;
    };
    bool inside_block(const ctu_surroundings& around, int column, int row) const;
    static unsigned boundary_strength(const quadrant& p, const quadrant& q, bool transform_edge);
    arm_parameters thresholds(const quadrant& p, const quadrant& q, unsigned strength,
                              bool on_chroma_grid) const;

    const filter_picture* picture_ = nullptr;
    uint8_t step_mask_ = 0;                             // steps of a CTB - 1
    uint8_t motion_row_shift_ = 0;                      // log2 of motion units in a row
    std::array<std::array<grid_place, 2>, 9> places_{}; // [step][0 before, 1 after the line]
};

} // namespace hevc::decoder::Filter
