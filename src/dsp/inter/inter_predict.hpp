// Motion-compensated prediction of one block in one plane.
#pragma once

#include "dsp/inter/weight_params.hpp"

#include <cstdint>
#include <span>

namespace dec_hevc_core {

// How many samples the filters read before and behind a block, in each direction.
struct filter_reach {
    int before, after;
    constexpr int both() const { return before + after; }
};
inline constexpr filter_reach luma_reach{3, 4}, chroma_reach{1, 2};

// A prediction block in a plane of the picture being decoded. All counts are in samples of that plane.
struct inter_block {
    void* dst;       // the block's top-left sample: a byte at a bit depth of 8, else a 16-bit word
    uint16_t stride; // of this plane and of every reference plane
    int x, y;        // the block's place in the plane
    int width;       // luma: 4, 8, 12, 16, 24, 32, 48 or 64; chroma: half of that
    int height;      // luma: a multiple of 4 up to 64; chroma: half of that
    int bit_depth;   // 8 to 14
};

// What one reference list gives to the block. The block, displaced by the vector, and the reach of the
// filter around it must lie in the plane or its margin.
struct inter_reference {
    const void* plane;            // sample (0, 0) of the reference plane
    int16_t mv_x, mv_y;           // as decoded: quarter luma samples, that is eighth chroma samples in 4:2:0
    const weight_params* weights; // of this picture and colour component; null without explicit weighting
};

// `lists` holds the references of the block: one, or that of list 0 and then that of list 1, both with
// weights or both without.
void inter_predict_luma(const inter_block& block, std::span<const inter_reference> lists);

// Predicts one chroma plane: call it for Cb and for Cr.
void inter_predict_chroma(const inter_block& block, std::span<const inter_reference> lists);

} // namespace dec_hevc_core
