// Intra prediction of one transform block (8.4.4.2): gathers, smooths and projects the samples around it as
// the mode wants them, and picks the kernel.
#pragma once

#include "dsp/intra/intra_modes.hpp"
#include "dsp/intra/intra_references.hpp"
#include "dsp/intra/intra_tables.hpp"

#include <cstdlib>

namespace dec_hevc_core {

enum class intra_plane { luma, chroma }; // chroma knows neither smoothing nor edge filters (4:2:0)

template <class Sample> struct intra_block {
    Sample* dst; // its first sample in the plane
    uint16_t stride;
    int log2_size; // 2 to 5
    int bit_depth;
    intra_availability available;
    bool strong_smoothing = false; // strong_intra_smoothing_enabled_flag
};

namespace intra_detail {

// 8.4.4.2.3. True when the smoothed references are to be used.
template <class Sample>
bool smooth(intra_references<Sample>& smoothed, intra_references<Sample>& refs, unsigned mode,
            const intra_block<Sample>& block) {
    const int size = block.log2_size - 3, row = block.bit_depth - 8;
    if (size < 0 || !intra_filter_decision[size][mode]) return false;
    const auto flat = [&](const Sample* run) {
        return std::abs(run[-1] + run[63] - 2 * run[31]) < 1 << (block.bit_depth - 5);
    };
    const bool strong =
        block.strong_smoothing && block.log2_size == 5 && flat(refs.top()) && flat(refs.left());
    const auto kernel = strong ? intra_kernels.intra_strong_smooth_table[row]
                               : intra_kernels.intra_ref_smooth_table[row][size];
    kernel(smoothed.top(), smoothed.left(), refs.top(), refs.left());
    return true;
}

// The line that modes with a negative angle read: one side of the references, continued backwards by the
// samples of the other side that lie in its direction (8-53).
template <class Sample> class projected_reference {
public:
    projected_reference(const Sample* main, const Sample* side, unsigned mode, int size) {
        std::copy_n(main - 1, size + 1, start() - 1);
        const int last = (size * intra_pred_angle_table[mode]) >> 5;
        const int inverse_angle = intra_inv_angle_table[mode - 11];
        for (int k = -1; k > last; k--) start()[k - 1] = side[((k * inverse_angle + 128) >> 8) - 1];
    }
    Sample* start() { return line_ + margin; }

private:
    static constexpr int margin = 48; // kernels may read a little further than they need
    alignas(32) Sample line_[margin + 32 + 16];
};

} // namespace intra_detail

template <intra_plane Plane, class Sample>
void intra_predict(const intra_block<Sample>& block, unsigned mode) {
    constexpr bool luma = Plane == intra_plane::luma;
    const int row = block.bit_depth - 8, size = block.log2_size - 2;
    Sample* const dst = block.dst;
    const uint16_t stride = block.stride;

    intra_references<Sample> refs, smoothed;
    refs.gather(dst, stride, 1 << block.log2_size, block.available, Sample(1 << (block.bit_depth - 1)));
    const Sample *top = refs.top(), *left = refs.left();
    if constexpr (luma)
        if (intra_detail::smooth(smoothed, refs, mode, block)) top = smoothed.top(), left = smoothed.left();

    switch (mode) {
    case intra_planar:
        return intra_kernels.intra_planar_table[row][size](dst, top, left, stride);
    case intra_dc:
        return intra_kernels.intra_dc_table[row][size][luma](dst, top, left, stride);
    case intra_from_below_left:
        return intra_kernels.intra_diagonal_table[row][size][0](dst, left, stride);
    case intra_from_above_right:
        return intra_kernels.intra_diagonal_table[row][size][2](dst, top, stride);
    case intra_horizontal:
    case intra_vertical: {
        const bool vertical = mode == intra_vertical;
        if (luma && block.log2_size < 5)
            return intra_kernels.intra_hv_filtered_table[row][size][vertical](dst, top, left, stride);
        return intra_kernels.intra_hv_table[row][size][vertical](dst, vertical ? top : left, stride);
    }
    }

    const bool vertical = mode >= intra_from_above_left;
    const Sample *main = vertical ? top : left, *side = vertical ? left : top;
    if (intra_pred_angle_table[mode] > 0)
        return intra_kernels.intra_angular_table[row][size][vertical](dst, main, uint8_t(mode), stride);

    intra_detail::projected_reference<Sample> line(main, side, mode, 1 << block.log2_size);
    if (mode == intra_from_above_left)
        return intra_kernels.intra_diagonal_table[row][size][1](dst, line.start(), stride);
    intra_kernels.intra_angular_table[row][size][vertical](dst, line.start(), uint8_t(mode), stride);
}

} // namespace dec_hevc_core
