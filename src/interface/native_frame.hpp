// The decoder's own planes as a host sees them: cropped to the conformance window, named by a FourCC.
#pragma once

#include "hevcin.h"

struct picture_size {
    uint32_t width, height;
};
picture_size cropped_size(const sps_t& sps);

// Fills in size, FourCC, planes and strides.
void describe_native_frame(const picture_frame_info& picture, frame_record& out);
