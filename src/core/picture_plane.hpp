// How the samples of a picture lie in memory, and how much room there is around them.
#pragma once

#include "dsp/inter/inter_predict.hpp"

#include <cstddef>

namespace dec_hevc_core {

// One plane with its margins. Sizes, margins and the stride count samples: of 1 byte, or 2 above 8 bits.
struct picture_plane {
    std::byte* origin = nullptr; // sample (0, 0)
    ptrdiff_t stride = 0;
    int width = 0, height = 0;
    int margin_x = 0, margin_y = 0; // on each side
    int depth = 8;                  // bit depth

    ptrdiff_t sample_size() const { return depth > 8 ? 2 : 1; }
    std::byte* at(int x, int y) const { return origin + (y * stride + x) * sample_size(); }
};

// What interpolation reads around a block, in luma samples and rounded up to whole chroma samples. Behind the
// block the fraction of the vector adds to it.
inline constexpr int read_before_block = luma_reach.before + 1, read_behind_block = luma_reach.after + 2;

// Luma samples in the margins: a block of a CTB's size, with all that is read around it, finds room beside
// the picture. The CTU decoder clamps motion vectors that point further out.
constexpr int picture_margin(int ctb_size) { return read_before_block + ctb_size + read_behind_block; }

} // namespace dec_hevc_core
