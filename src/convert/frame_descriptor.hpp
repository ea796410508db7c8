// A picture for the converter: what it is made of, and where it lies.
#pragma once

#include "convert/colour_description.hpp"
#include "convert/format_layout.hpp"
#include "hevcin.h"

#include <array>
#include <cstddef>
#include <cstdint>

struct picture_format {
    format_layout layout{};
    uint32_t width = 0, height = 0; // in luma samples
    colour_description colour{};
    bool full_range = true;  // of the levels; X'Y'Z' always takes all of them
    bool progressive = true; // false: two fields, whose rows are not mixed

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
