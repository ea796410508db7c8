// A small band for the corner of a picture that tells its slice type and picture order count.
#pragma once

#include "convert/frame_descriptor.hpp"
#include "platform/allocator.hpp"

class information_band {
public:
    explicit information_band(const allocator_pair& memory) : samples_(memory) {}

    // Draws the band as a picture of the same kind as the one it belongs to. Its width is a multiple of
    // `group`, the pixels that the host's format can only write together. It stays until the next call. False
    // when it does not fit into the picture.
    bool draw(const hevc::convert::picture_format& picture, unsigned slice_type, int32_t poc, uint32_t group,
              hevc::convert::frame_descriptor& band);

private:
    host_vector<uint16_t> samples_;
};
