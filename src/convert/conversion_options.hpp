// What a caller may ask for beside a format and a size.
#pragma once

#include <cstdint>

class SharedThreadPool;

namespace hevc::convert {

struct conversion_options {
    bool use_float = false;       // colours are computed in floating point
    bool field_swap = false;      // exchanges the rows of each pair
    bool plain_rows = false;      // does without vector instructions
    bool siting_override = false; // takes the sample positions of the pictures' descriptions

    // The weights of resampling: 1 Lanczos, 2 Mitchell, 3 quadratic, 4 and 5 two Gaussians, else a cubic.
    uint32_t resample_filter = 0;
    // 1 smooths vertically; 2 and 3 make all rows out of the first or second field.
    uint32_t vertical_chroma_mode = 0;
    uint32_t filter_mode = 0;   // 1 averages two samples where chroma changes its size, 2 takes one
    bool square_chroma = false; // 4:2:2 and the like become 4:4:4 first
    bool flip = false;          // writes the picture bottom up

    int32_t brightness = 0; // -100 to 100
    int32_t sharpness = 0;  // -100 to 300

    // On the way to and from X'Y'Z', RGB follows the curve of sRGB; for others than 0 a power law.
    uint32_t rgb_transfer_mode = 0;
    uint32_t dci_luminance_mode = 0; // others are refused

    // Columns and rows around the picture that become black.
    uint32_t border_left = 0, border_top = 0, border_right = 0, border_bottom = 0;

    // Up to so many threads work on a picture, 0 for one on each processor: the caller's, and those of the
    // pool that are free. A pool may come to its tasks later, so it has to end before the converter. Without
    // one, the converter starts the threads and keeps them.
    uint32_t thread_count = 1;
    SharedThreadPool* thread_pool = nullptr;

    bool has_borders() const { return border_left || border_top || border_right || border_bottom; }
    bool operator==(const conversion_options&) const = default;
};

} // namespace hevc::convert
