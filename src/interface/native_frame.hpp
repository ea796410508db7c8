// The decoder's own planes as a host sees them: cropped to the conformance window, named by a FourCC.
#pragma once

#include "hevcin.h"

// SubWidthC and SubHeightC (6.2); monochrome pictures carry the chroma planes of 4:2:0.
inline uint32_t chroma_sub_width(const sps_t& sps) { return sps.chroma_format_idc == 3 ? 1 : 2; }
inline uint32_t chroma_sub_height(const sps_t& sps) { return sps.chroma_format_idc >= 2 ? 1 : 2; }

struct picture_size {
    uint32_t width, height;
};
picture_size cropped_size(const sps_t& sps);

// "I420", or above 8 bits "X0" and the depth, for 4:2:0; a 2 or 4 for the other chroma formats.
uint32_t output_fourcc_for_format(unsigned chroma_format_idc, unsigned luma_depth);

// Fills in size, FourCC, planes and strides.
void describe_native_frame(const picture_frame_info& picture, frame_record& out);
