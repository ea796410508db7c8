#include "dsp/residual/residual_reconstruct.hpp"

#include "dsp/residual/residual_tables.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

transform_kind kind_of(const residual_block& b) {
    if (b.log2_size > 2) return transform_kind(b.log2_size - 1);
    return b.intra && b.component == 0 ? dst_4x4 : dct_4x4;
}

// What makes coefficients of levels (8.6.3): see dequant_fn.
struct level_scaling {
    int scale, left, right;
    uint8_t dc_factor = 0;
    const uint8_t* factors = nullptr; // null without scaling lists

    level_scaling(const residual_block& b, const scaling_list_view& lists) {
        constexpr uint8_t level_scale[6] = {40, 45, 51, 57, 64, 72};
        scale = level_scale[b.qp % 6];
        left = b.qp / 6;
        right = b.bit_depth + b.log2_size - 5;
        if (!lists.enabled) {
            right -= 4; // the flat factor of 16
            return;
        }
        // matrixId by [cIdx][log2 N - 2][intra]. Chroma has no 32x32 lists.
        constexpr uint8_t matrix_ids[3][4][2] = {{{3, 0}, {3, 0}, {3, 0}, {1, 0}},
                                                 {{4, 1}, {4, 1}, {4, 1}, {0, 0}},
                                                 {{5, 2}, {5, 2}, {5, 2}, {0, 0}}};
        const int size = b.log2_size - 2, matrix = matrix_ids[b.component][size][b.intra];
        dc_factor = lists.dc_factors[size][matrix];
        factors = lists.factors[size][matrix];
    }
};

// What every sample of a block gets whose only coefficient is the first one.
int16_t dc_residual(const residual_block& b, const level_scaling& s) {
    const int64_t factor = !s.factors ? 1 : b.log2_size > 3 ? s.dc_factor : s.factors[0];
    const int64_t coefficient =
        (factor * (s.scale << s.left) * b.levels[0] + (1 << (s.right - 1))) >> s.right;

    // Both transform stages multiply by 64. Saturation may wait until after the first: what it would have
    // changed drives every sample to 0 or to the maximum either way.
    const int first = int(std::clamp<int64_t>((coefficient + 1) >> 1, -32768, 32767));
    const int shift = 14 - b.bit_depth;
    return int16_t(shift == 0 ? first : (first + (1 << (shift - 1))) >> shift);
}

} // namespace

void residual_reconstruct(const residual_block& b, const scaling_list_view& lists) {
    const int size = b.log2_size - 2, row = b.bit_depth - 8;
    if (b.lossless) return residual_kernels.bypass_add_table[row][size](b.levels, b.dst, b.stride);

    const level_scaling s(b, lists);
    const transform_kind kind = kind_of(b);
    if (b.dc_only && !b.transform_skip && kind != dst_4x4)
        return residual_kernels.dc_add_table[row][kind](b.dst, dc_residual(b, s), b.stride);

    alignas(32) int16_t block[32 * residual_block_stride];
    const uint64_t scaled =
        b.transform_skip ? ~uint64_t{0} : b.coded; // without a transform, every row counts
    residual_kernels.dequant_table[s.factors != nullptr][size](b.levels, block, scaled, s.scale, s.left,
                                                               s.right, s.dc_factor, s.factors);
    if (b.transform_skip)
        residual_kernels.transform_skip_add_table[row][size](block, b.dst, b.stride);
    else
        residual_kernels.inv_transform_add_table[row][kind](b.dst, block, b.coded, b.stride);
}

} // namespace dec_hevc_core
