// The stages that lead from a decoded picture to a format and size.
#pragma once

#include "convert/format_layout.hpp"
#include "convert/slice_rows.hpp"
#include "platform/allocator.hpp"

#include <array>
#include <cstdint>

// A decoded picture in numbers.
struct picture_format {
    uint32_t width = 0, height = 0; // in luma samples
    uint8_t chroma_format_idc = 1;  // 1 to 3
    uint8_t luma_depth = 8, chroma_depth = 8;
    uint8_t matrix_coeffs = 2; // Table E.5
    bool full_range = false;   // video_full_range_flag

    bool operator==(const picture_format&) const = default;

    subsampling_t chroma() const {
        return {uint8_t(chroma_format_idc == 3 ? 1 : 2), uint8_t(chroma_format_idc == 1 ? 2 : 1)};
    }
};

struct conversion_plan {
    explicit conversion_plan(const allocator_pair& memory) : planes(memory) {}

    conversion_planes planes;
    std::array<int, 3> destination{}; // the plane that becomes each plane of the format
};

// Planes keep the order Y, Cb, Cr or R, G, B. False when no conversion leads to the format. Throws
// std::bad_alloc.
bool plan_conversion(const allocator_pair& memory, const picture_format& source, const format_record& format,
                     uint32_t width, uint32_t height, conversion_plan& plan);
