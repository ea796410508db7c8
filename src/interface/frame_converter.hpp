// Gives pictures to a host in the format that it names, in its own buffers.
#pragma once

#include "convert/pixel_converter.hpp"
#include "interface/information_band.hpp"

class frame_converter {
public:
    explicit frame_converter(const allocator_pair& memory)
        : picture_converter_(memory), band_converter_(memory), band_(memory) {}

    // False when the picture cannot be had in this way; the host's buffers are then as they were. About the
    // pool see pixel_converter_c.
    bool convert(const picture_frame_info& picture, const frame_record& out, bool with_band,
                 SharedThreadPool* pool);

private:
    void add_band(const picture_frame_info& picture, const hevc::convert::picture_format& format,
                  const frame_record& out);

    // One for each, as a converter keeps the plan of what it did last.
    hevc::convert::pixel_converter_c picture_converter_, band_converter_;
    information_band band_;
};
