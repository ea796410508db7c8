// The margins around a picture repeat its outermost samples, so that inter prediction can read beside it
// (8.5.3.3.3.1 clamps the coordinates). Everything here counts luma samples.
#pragma once

#include "dsp/inter/inter_predict.hpp"

#include <algorithm>

namespace dec_hevc_core {

// So far beside the picture, a block sees nothing but the repeated edge, whatever interpolation reads around
// it.
inline constexpr int out_of_sight = luma_reach.both();

// Room for such a block, as large as a CTB.
constexpr int picture_margin(int ctb_size) { return out_of_sight + ctb_size + luma_reach.before; }

// One component of a motion vector, for a block at `position` in a picture of `size`: it need not point
// further out.
constexpr int keep_near_picture(int mv, int position, int size, int ctb_size) {
    return std::clamp(mv, -4 * (position + ctb_size + out_of_sight), 4 * (size - position + out_of_sight));
}

} // namespace dec_hevc_core
