// Kernels that turn the coefficient levels of one N x N transform block, N = 4 to 32, into samples.
//
// levels: N x N values in raster order, row after row without a gap, 0 where nothing was coded.
//
// coded: bit x + 8 * y for the sub-block of 4x4 at column 4 * x and row 4 * y. The others have only levels of
// 0; most blocks have few that do not.
//
// block: the scaled coefficients between two kernels, in rows residual_block_stride values apart, of which
// the top left N x N are used. For N = 16 and 32, rows 4 * y to 4 * y + 3 are undefined where no sub-block of
// theirs is coded.
//
// dst: the block's top left sample, which holds the prediction and gets the reconstruction, clipped to 0 to
// 2^BitDepth - 1. Samples are uint8_t at 8 bits and uint16_t above; stride is the distance of two rows in
// samples.
#pragma once

#include "dsp/kernel_table.hpp"

namespace dec_hevc_core {

inline constexpr size_t residual_block_stride = 64;

enum transform_kind : uint8_t { dct_4x4, dst_4x4, dct_8x8, dct_16x16, dct_32x32, transform_kinds };
constexpr int transform_size(int kind) { return kind <= dst_4x4 ? 4 : 2 << kind; }

// scale 40 to 72, left 0 to 14 and right 1 to 14 form (level * factor * scale << left) >> right, rounded and
// saturated to 16 bits. factors: 4x4 (N = 4) or 8x8 values in raster order; dc_factor replaces the first for
// N = 16 and 32.
using dequant_fn = void (*)(const int16_t* levels, int16_t* block, uint64_t coded, int scale, int left,
                            int right, uint8_t dc_factor, const uint8_t* factors);
using inv_transform_add_fn = void (*)(void* dst, const int16_t* block, uint64_t coded, uint16_t stride);
using dc_add_fn = void (*)(void* dst, int16_t dc, uint16_t stride);
using residual_add_fn = void (*)(const int16_t* residual, void* dst, uint16_t stride);

struct residual_kernel_tables {
    // [0 flat (factor 1, factors unused), 1 scaling lists][log2 N - 2]
    kernel_table<dequant_fn, 2, 4> dequant_table{};

    // [BitDepth - 8][transform_kind]
    kernel_table<inv_transform_add_fn, depth_rows, transform_kinds> inv_transform_add_table{};

    // Adds one value to every sample. [BitDepth - 8][transform_kind]; does nothing for the DST, which has no
    // such case.
    kernel_table<dc_add_fn, depth_rows, transform_kinds> dc_add_table{};

    // [BitDepth - 8][log2 N - 2]; residual is a block.
    kernel_table<residual_add_fn, depth_rows, 4> transform_skip_add_table{};

    // Lossless blocks. [BitDepth - 8][log2 N - 2]; residual is levels.
    kernel_table<residual_add_fn, depth_rows, 4> bypass_add_table{};
};

extern residual_kernel_tables residual_kernels;

} // namespace dec_hevc_core
