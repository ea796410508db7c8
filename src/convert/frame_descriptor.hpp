// A picture for the converter: what it is made of, and where it lies.
#pragma once

#include "convert/colour_description.hpp"
#include "convert/format_layout.hpp"
#include "hevcin.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace hevc::convert {

// Columns and rows around a source that belong to it. Those beside it become part of the picture; those above
// and below are only for vertical filters.
struct picture_margins {
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const picture_margins&) const = default;
};

// Where samples lie, from -0.5 to 0.5 in both directions, for conversion_options::siting_override.
struct sample_siting {
    float x = 0.5f, y = 0.5f;
    bool operator==(const sample_siting&) const = default;
};

struct picture_format {
    format_layout layout{};
    uint32_t width = 0, height = 0; // in luma samples
    colour_description colour{};
    bool full_range = true;  // of the levels; X'Y'Z' and "Y32F" always take all of them
    bool progressive = true; // false: two fields, whose rows are not mixed
    picture_margins margins{};
    sample_siting luma_siting{}, chroma_siting{};

    bool operator==(const picture_format&) const = default;
};

struct frame_descriptor {
    picture_format format;
    // Y, Cb, Cr or R, G, B, from the first sample that is to be seen. Strides are in bytes, and below 0 for
    // pictures that begin at the bottom. The planes of a source are only read.
    std::array<uint8_t*, 3> planes{};
    std::array<ptrdiff_t, 3> strides{};
};

// The planes of a host's record in the order of a descriptor. False for an unknown FourCC. All else is as in
// a new descriptor, apart from the levels of the FourCCs that stand for limited ones.
bool describe_frame(const frame_record& record, frame_descriptor& frame);

} // namespace hevc::convert
