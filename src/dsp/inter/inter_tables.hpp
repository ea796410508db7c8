// The kernels of inter prediction. Every kernel is reached through a table, indexed by bit depth, block width
// and filter case, and serves exactly the width and the depth of its slot.
//
// Samples are bytes at a bit depth of 8 and 16-bit words at 9 to 14. Strides count samples, and a reference
// plane has the stride of the plane being decoded. Heights are even, 2 to 64, for luma multiples of 4. No
// pointer needs to be aligned beyond its type.
//
// A kernel uses the reference block and, in a direction that it filters, 3 samples before and 4 after it
// (luma) or 1 before and 2 after it (chroma). It may load up to 8 bytes more to the right, whatever they
// hold, so a plane needs that much memory behind its last row. It writes its block and nothing else.
#pragma once

#include "dsp/inter/weight_params.hpp"
#include "dsp/kernel_table.hpp"

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// The prediction from one list, on its way to be combined with the other: every value is the prediction at
// 14 bits less 8192, which always fits 16 signed bits.
struct bi_pred_buffer {
    static constexpr int stride = 64;
    alignas(64) int16_t values[64 * stride];
};

enum class filter_case { copy, vertical, horizontal, both }; // by the fractions of the motion vector

// `dst` is a block of samples, or the values of a `bi_pred_buffer` in the stage-1 tables. `coef_x` and
// `coef_y` are the taps of the two fractions, each read only by kernels that filter in its direction;
// `weights` is read only by the weighted kernels.
using inter_filter_kernel = void (*)(void* dst, const void* src, uint8_t height, uint16_t stride,
                                     const int16_t* coef_x, const int16_t* coef_y,
                                     const weight_params* weights);

// Makes samples of the two lists' `bi_pred_buffer` values. `weights0` and `weights1`, of list 0 and list 1,
// are read only by the weighted kernels.
using inter_combine_kernel = void (*)(void* dst, const int16_t* list0, const int16_t* list1, uint8_t height,
                                      uint16_t stride, const weight_params* weights0,
                                      const weight_params* weights1);

// The same without weights for vectors without fractions: the mean of the samples themselves.
using inter_mean_kernel = void (*)(void* dst, const void* src0, const void* src1, uint8_t height,
                                   uint16_t stride);

inline constexpr std::array<uint8_t, 8> luma_widths{4, 8, 12, 16, 24, 32, 48, 64};
inline constexpr std::array<uint8_t, 8> chroma_widths{2, 4, 6, 8, 12, 16, 24, 32};
inline constexpr std::array<uint8_t, 10> combine_widths{2, 4, 6, 8, 12, 16, 24, 32, 48, 64};

// [bit depth - 8][place of the width in luma_widths or chroma_widths][filter_case]
using inter_filter_table = kernel_table<inter_filter_kernel, depth_rows, 8, 4>;
// [bit depth - 8][place of the width in combine_widths]
using inter_combine_table = kernel_table<inter_combine_kernel, depth_rows, 10>;
using inter_mean_table = kernel_table<inter_mean_kernel, depth_rows, 10>;

struct inter_kernel_tables {
    inter_filter_table inter_luma_uni_table;
    inter_filter_table inter_luma_bi_stage1_table;
    inter_filter_table inter_luma_uni_weighted_table;
    inter_filter_table inter_chroma_uni_table;
    inter_filter_table inter_chroma_bi_stage1_table;
    inter_filter_table inter_chroma_uni_weighted_table;
    inter_combine_table inter_bi_average_table;
    inter_combine_table inter_bi_weighted_table;
    inter_mean_table inter_bi_copy_table;
};

extern inter_kernel_tables inter_kernels;

} // namespace dec_hevc_core
