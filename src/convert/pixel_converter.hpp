// Turns decoded pictures into the pixel formats that hosts name by FourCC.
#pragma once

#include "hevcin.h"
#include "platform/allocator.hpp"

class pixel_converter_c final : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;

    // False when there is no way from this picture to the destination's format and size; the destination then
    // stays as it was. No format is known yet.
    bool convert(const picture_frame_info& source, const frame_record& destination);
};
