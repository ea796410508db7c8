// The direct conversions: what leads in one step from planes to a format.
#pragma once

#include "convert/colour_matrix.hpp"
#include "convert/format_layout.hpp"
#include "convert/sample_lane.hpp"

#include <array>

// Takes the rows of the three components and writes `count` samples of the component that has most of them.
using conversion_row = void (*)(uint8_t* out, row_inputs in, int count, const colour_matrix& matrix);

struct conversion_cell {
    // The source: planes of one size, or as the packing subsamples them.
    colour_model from;
    uint8_t bits; // of its samples: up to 8, or more and up to 14 or 16
    colour_model to;
    packing_t packing;
    // By plane of the destination. Null: the plane passes as it is.
    std::array<conversion_row, 3> rows;
};

// Null when there is no direct way.
const conversion_cell* find_conversion(colour_model from, int depth, const format_layout& to);
