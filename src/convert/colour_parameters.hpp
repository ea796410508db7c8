// What the rows of a conversion have to know of colours.
#pragma once

#include "convert/colour_description.hpp"
#include "convert/colour_matrix.hpp"
#include "convert/format_layout.hpp"
#include "convert/transfer_tables.hpp"
#include "platform/allocator.hpp"

#include <array>
#include <optional>

namespace hevc::convert {

// What happens to the colours in one step. All samples have the same depth and range.
struct colour_change {
    colour_model from, to;
    int depth;
    bool full_range;
    colour_description source{}, destination{};
    bool full_range_of_bytes = true; // of R, G and B of 8 bits that are made of deeper ones
    bool real = false;               // one side has floats
    bool rgb_follows_power = false;  // on the way to or from X'Y'Z', in place of the curve of sRGB
};

// How a plane follows from those of another picture of the same colour model.
struct plane_matrix {
    float base;
    std::array<float, 3> factors;
    float black, white;
};

// How R, G and B of 8 bits follow from deeper ones: value * factor + base without its fraction, as in a
// range_map.
struct byte_levels {
    float factor, base;
    int16_t black, white;
};

// A plan makes one for each of its steps, and all rows share it.
class colour_parameters : public CExtAllacator {
public:
    colour_parameters(const allocator_pair& memory, const colour_change& change);

    yuv_to_rgb to_rgb;
    rgb_to_yuv to_yuv;
    byte_levels to_bytes;
    std::array<plane_matrix, 3> planes{};
    std::optional<transfer_tables> transfer; // with X'Y'Z' on one side
};

} // namespace hevc::convert
