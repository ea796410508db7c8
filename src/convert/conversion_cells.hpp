// The direct conversions: what leads in one step from one layout to another.
#pragma once

#include "convert/colour_parameters.hpp"
#include "convert/format_layout.hpp"

namespace hevc::convert {

// One row of each plane. Those that a row template does not use may be null.
using row_inputs = const uint8_t* const*;
using row_outputs = uint8_t* const*;

// Writes one row of each plane of the destination out of the rows of the source's planes: one, if packed, or
// those of Y, Cb, Cr or R, G, B. `count` is the number of samples of the component that has most of them.
using conversion_row = void (*)(row_outputs out, row_inputs in, int count, const colour_parameters& colours);

// The same row in plain C++, and with vector instructions where those that compilers find are not as good.
struct row_forms {
    conversion_row plain = nullptr, vector = nullptr;

    explicit operator bool() const { return plain != nullptr; }
    conversion_row choose(bool plain_only) const { return vector && !plain_only ? vector : plain; }
};

struct cell_end {
    colour_model model;
    packing_t packing;

    bool operator==(const cell_end&) const = default;
    static constexpr cell_end of(const format_layout& layout) { return {layout.model, layout.packing}; }
};

struct conversion_cell {
    cell_end from, to;
    // Of the samples on both sides: 8 stands for all depths up to it, 16 for all above. Planes have one size,
    // or are subsampled as the packed side is.
    uint8_t bits;
    row_forms row;
    row_forms real_row{}; // with colours in floating point; empty where that makes no difference
    // Plane 0 is luma on both sides. It passes as it is, and the row only gets the others.
    bool luma_passes = false;
    bool makes_bytes_of_deep = false; // samples have 8 bits behind it, and more only in front

    const row_forms& choose(bool real) const { return real && real_row ? real_row : row; }
};

} // namespace hevc::convert
