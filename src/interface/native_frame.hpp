// The decoder's own planes as a host sees them: cropped to the conformance window, named by a FourCC.
#pragma once

#include "hevcin.h"

struct picture_size {
    uint32_t width, height;
};
picture_size cropped_size(const sps_t& sps);

// SubWidthC and SubHeightC (6.2); monochrome pictures carry the chroma planes of 4:2:0.
uint32_t chroma_sub_width(const sps_t& sps);
uint32_t chroma_sub_height(const sps_t& sps);

// Fills in size, FourCC, planes and strides.
void describe_native_frame(const picture_frame_info& picture, frame_record& out);
