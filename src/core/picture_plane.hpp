#pragma once

#include <cstddef>

namespace dec_hevc_core {

// One plane with its margins. Sizes, margins and the stride count samples: of 1 byte, or 2 above 8 bits.
struct picture_plane {
    std::byte* origin = nullptr; // sample (0, 0)
    ptrdiff_t stride = 0;
    int width = 0, height = 0;
    int margin_x = 0, margin_y = 0; // on each side
    int depth = 8;                  // bit depth

    size_t sample_size() const { return depth > 8 ? 2 : 1; }
};

} // namespace dec_hevc_core
