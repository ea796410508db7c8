#include "dsp/residual/residual_reconstruct.hpp"

#include "dsp/residual/residual_tables.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

// matrixId by [cIdx][log2 N - 2][intra]. Chroma has no 32x32 lists.
constexpr uint8_t scaling_matrix_id_table[3][4][2] = {
    {{3, 0}, {3, 0}, {3, 0}, {1, 0}}, {{4, 1}, {4, 1}, {4, 1}, {0, 0}}, {{5, 2}, {5, 2}, {5, 2}, {0, 0}}};

constexpr transform_kind kind_of(uint8_t log2_size, uint8_t c_idx, bool intra) {
    if (log2_size > 2) return transform_kind(log2_size - 1);
    return intra && c_idx == 0 ? dst_4x4 : dct_4x4;
}

// Without scaling lists, the flat factor of 16 is part of the shift.
int flat_shift(const dequant_params& params) { return params.bd_shift - 4; }

} // namespace

void residual_reconstruct(const int16_t* levels, uint64_t coded, void* dst, const scaling_list_view& view,
                          const dequant_params& params, uint8_t log2_size, uint16_t stride, uint8_t c_idx,
                          bool intra, bool transform_skip, uint8_t bit_depth) {
    const int size = log2_size - 2, row = bit_depth - 8;
    alignas(32) int16_t block[32 * residual_block_stride];
    const auto scale = [&](uint64_t rows) {
        if (!view.enabled)
            return residual_kernels.dequant_table[0][size](levels, block, rows, params.level_scale,
                                                           params.qp_per, flat_shift(params), 0, nullptr);
        const int matrix = scaling_matrix_id_table[c_idx][size][intra];
        residual_kernels.dequant_table[1][size](levels, block, rows, params.level_scale, params.qp_per,
                                                params.bd_shift, view.dc_factors[size][matrix],
                                                view.factors[size][matrix]);
    };
    if (transform_skip) {
        scale(~uint64_t{0}); // what comes now looks at every row
        residual_kernels.transform_skip_add_table[row][size](block, dst, stride);
    } else {
        scale(coded);
        residual_kernels.inv_transform_add_table[row][kind_of(log2_size, c_idx, intra)](dst, block, coded,
                                                                                        stride);
    }
}

void residual_reconstruct_dc(const int16_t* levels, uint64_t coded, void* dst, const scaling_list_view& view,
                             const dequant_params& params, uint8_t log2_size, uint16_t stride, uint8_t c_idx,
                             bool intra, bool transform_skip, uint8_t bit_depth) {
    const transform_kind kind = kind_of(log2_size, c_idx, intra);
    if (kind == dst_4x4 || transform_skip)
        return residual_reconstruct(levels, coded, dst, view, params, log2_size, stride, c_idx, intra,
                                    transform_skip, bit_depth);

    int right = flat_shift(params);
    int64_t factor = 1;
    if (view.enabled) {
        const int size = log2_size - 2, matrix = scaling_matrix_id_table[c_idx][size][intra];
        right = params.bd_shift;
        factor = size < 2 ? view.factors[size][matrix][0] : view.dc_factors[size][matrix];
    }
    const int64_t coefficient =
        (factor * (params.level_scale << params.qp_per) * levels[0] + (1 << (right - 1))) >> right;

    // Both transform stages multiply by 64. Saturation may wait until after the first: what it would have
    // changed drives every sample to 0 or to the maximum either way.
    const int first = int(std::clamp<int64_t>((coefficient + 1) >> 1, -32768, 32767));
    const int shift = 14 - bit_depth;
    const int dc = shift == 0 ? first : (first + (1 << (shift - 1))) >> shift;
    residual_kernels.dc_add_table[bit_depth - 8][kind](dst, int16_t(dc), stride);
}

} // namespace dec_hevc_core
