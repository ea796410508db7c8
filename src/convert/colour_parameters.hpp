// What the rows of a conversion have to know of colours.
#pragma once

#include "convert/colour_description.hpp"
#include "convert/colour_matrix.hpp"
#include "convert/format_layout.hpp"
#include "platform/allocator.hpp"

// What happens to the colours in one step. All samples have the same depth and range.
struct colour_change {
    colour_model from, to;
    int depth;
    bool full_range;
    colour_description source{}, destination{};
};

// A plan makes one for each of its steps, and all rows share it.
class colour_parameters : public CExtAllacator {
public:
    colour_parameters(const allocator_pair& memory, const colour_change& change);

    colour_matrix matrix;
};
