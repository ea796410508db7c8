// The direct conversions: what leads in one step from one layout to another.
#pragma once

#include "convert/colour_parameters.hpp"
#include "convert/format_layout.hpp"
#include "convert/sample_lane.hpp"

#include <array>

// Writes one row of a plane out of the rows of the source's planes. `count` is the number of samples of the
// component that has most of them in the written row.
using conversion_row = void (*)(uint8_t* out, row_inputs in, int count, const colour_parameters& colours);

// The same row for every processor and with vector instructions. Without the latter the compiler's own are as
// good.
struct row_forms {
    conversion_row plain = nullptr, sse2 = nullptr;

    explicit operator bool() const { return plain != nullptr; }
    conversion_row choose(bool plain_only) const { return sse2 && !plain_only ? sse2 : plain; }
};
using plane_rows = std::array<row_forms, 3>; // by plane of the destination; empty: it passes as it is

struct cell_end {
    colour_model model;
    packing_t packing;

    bool operator==(const cell_end&) const = default;
    static constexpr cell_end of(const format_layout& layout) { return {layout.model, layout.packing}; }
};

struct conversion_cell {
    cell_end from, to;
    // Of the samples on both sides: up to 8, or more and up to 14 or 16. Planes have one size, or are
    // subsampled as the packed side is.
    uint8_t bits;
    plane_rows rows;
    plane_rows real_rows{}; // with colours in floating point; empty where that makes no difference

    const plane_rows& choose(bool real) const { return real && real_rows[0] ? real_rows : rows; }
};

// Null when there is no direct way.
const conversion_cell* find_conversion(cell_end from, int depth, cell_end to);
