// The samples beside a picture.
#pragma once

#include "core/picture_plane.hpp"

namespace hevc::decoder::Filter {

using dec_hevc_core::picture_plane;

// Samples x0 <= x < x1, y0 <= y < y1.
struct sample_rect {
    int x0, y0, x1, y1;
    bool empty() const { return x0 >= x1 || y0 >= y1; }
};

// Repeats the outermost samples of the picture in the margins beside a rectangle whose samples are final, so
// that inter prediction can read there (8.5.3.3.3.1 clamps the coordinates). Does nothing for a rectangle
// that touches no edge of the picture. The corners belong to the rectangles that hold the corner samples.
void pad_margins(const picture_plane& plane, const sample_rect& final_samples);

} // namespace hevc::decoder::Filter
