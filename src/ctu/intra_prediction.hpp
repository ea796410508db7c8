#pragma once

#include "ctu/intra_references.hpp"
#include "dsp/intra/intra_modes.hpp"
#include "dsp/intra/intra_tables.hpp"

#include <cstdlib>

// Intra prediction of one transform block (8.4.4.2): smooths and projects the references as the mode wants
// them, and picks the kernel.

namespace dec_hevc_core {

enum class intra_plane { luma, chroma }; // chroma knows neither smoothing nor edge filters (4:2:0)

namespace intra_detail {

// 8.4.4.2.3. True when the smoothed references are to be used.
template <class Sample>
bool smooth(intra_references<Sample>& smoothed, intra_references<Sample>& refs, unsigned mode, int log2_size,
            int bit_depth, bool strong_enabled) {
    if (log2_size < 3 || !intra_filter_decision[log2_size - 3][mode]) return false;
    auto flat = [&](const Sample* run) {
        return std::abs(run[-1] + run[63] - 2 * run[31]) < 1 << (bit_depth - 5);
    };
    const bool strong = strong_enabled && log2_size == 5 && flat(refs.top()) && flat(refs.left());
    const auto kernel = strong ? intra_kernels.intra_strong_smooth_table[bit_depth - 8]
                               : intra_kernels.intra_ref_smooth_table[bit_depth - 8][log2_size - 3];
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

// dst: the block's first sample. `refs` are filled for it.
template <intra_plane Plane, class Sample>
void intra_predict_block(Sample* dst, uint16_t stride, unsigned mode, int log2_size, int bit_depth,
                         bool strong_smoothing, intra_references<Sample>& refs) {
    constexpr bool luma = Plane == intra_plane::luma;
    const int depth = bit_depth - 8, size = log2_size - 2;

    const Sample *top = refs.top(), *left = refs.left();
    intra_references<Sample> smoothed;
    if constexpr (luma)
        if (intra_detail::smooth(smoothed, refs, mode, log2_size, bit_depth, strong_smoothing))
            top = smoothed.top(), left = smoothed.left();

    switch (mode) {
    case 0:
        return intra_kernels.intra_planar_table[depth][size](dst, top, left, stride);
    case 1:
        return intra_kernels.intra_dc_table[depth][size][luma](dst, top, left, stride);
    case 2:
        return intra_kernels.intra_diagonal_table[depth][size][0](dst, left, stride);
    case 34:
        return intra_kernels.intra_diagonal_table[depth][size][2](dst, top, stride);
    case 10:
    case 26: {
        const bool vertical = mode == 26;
        if (luma && log2_size < 5)
            return intra_kernels.intra_hv_filtered_table[depth][size][vertical](dst, top, left, stride);
        return intra_kernels.intra_hv_table[depth][size][vertical](dst, vertical ? top : left, stride);
    }
    }

    const bool vertical = mode >= 18;
    const Sample *main = vertical ? top : left, *side = vertical ? left : top;
    if (intra_pred_angle_table[mode] > 0)
        return intra_kernels.intra_angular_table[depth][size][vertical](dst, main, uint8_t(mode), stride);

    intra_detail::projected_reference<Sample> line(main, side, mode, 1 << log2_size);
    if (mode == 18) return intra_kernels.intra_diagonal_table[depth][size][1](dst, line.start(), stride);
    intra_kernels.intra_angular_table[depth][size][vertical](dst, line.start(), uint8_t(mode), stride);
}

} // namespace dec_hevc_core
