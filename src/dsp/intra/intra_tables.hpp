// Intra prediction of one N x N block, N = 4 to 32 (H.265, clauses 8.4.4.2.3 to 8.4.4.2.6).
//
// Every table is indexed [BitDepth - 8] first. Samples are uint8_t in row 0 and uint16_t in the others, in
// the destination and in the references alike, with values 0 to 2^BitDepth - 1.
//
// dst is the block's top left sample, stride the distance of two rows in samples. A kernel writes the N x N
// samples of its block and nothing else. No pointer needs any alignment beyond that of its sample.
//
// top and left point at the samples p[0][-1] and p[-1][0] of two runs of 2N samples, going right and down.
// Each run has its own copy of the corner p[-1][-1] at index -1, and one more sample after it may be read,
// though it never matters.
#pragma once

#include "dsp/kernel_table.hpp"

namespace dec_hevc_core {

using intra_smooth_fn = void (*)(void* top_out, void* left_out, const void* top, const void* left);
using intra_angular_fn = void (*)(void* dst, const void* ref, uint8_t mode, uint16_t stride);
using intra_one_ref_fn = void (*)(void* dst, const void* ref, uint16_t stride);
using intra_two_ref_fn = void (*)(void* dst, const void* top, const void* left, uint16_t stride);

struct intra_kernel_tables {
    // Reference smoothing writes 2N samples and the corner before them to each output run, which must not
    // overlap the inputs. Strong smoothing is for N = 32 only; the other is indexed [..][log2 N - 3], since
    // 4x4 is never smoothed.
    kernel_table<intra_smooth_fn, depth_rows> intra_strong_smooth_table{};
    kernel_table<intra_smooth_fn, depth_rows, 3> intra_ref_smooth_table{};

    // The other tables are indexed [..][log2 N - 2].
    kernel_table<intra_two_ref_fn, depth_rows, 4> intra_planar_table{};

    // [..][0] plain, as for chroma; [1] with the edge filter of luma, which blocks of 32x32 do without.
    kernel_table<intra_two_ref_fn, depth_rows, 4, 2> intra_dc_table{};

    // [..][0] intra_horizontal (ref = left), [1] intra_vertical (ref = top).
    kernel_table<intra_one_ref_fn, depth_rows, 4, 2> intra_hv_table{};

    // The same modes with the boundary filter of luma blocks below 32x32.
    kernel_table<intra_two_ref_fn, depth_rows, 4, 2> intra_hv_filtered_table{};

    // For modes with a positive angle ref is left (2 to 9) or top (27 to 34). For those with a negative angle
    // (11 to 25) ref[-1] is the corner, ref[0] to ref[N-1] the samples of left (11 to 17) or top (18 to 25),
    // and ref[-2] down to ref[(N * angle) >> 5] the samples of the other side, projected with the inverse
    // angle. Samples from ref[-N-1] on may be read, though they never matter.
    //
    // [..][0] modes 3 to 9 and 11 to 17, [1] modes 19 to 25 and 27 to 33.
    kernel_table<intra_angular_fn, depth_rows, 4, 2> intra_angular_table{};
    // [..][0] intra_from_below_left, [1] intra_from_above_left, [2] intra_from_above_right.
    kernel_table<intra_one_ref_fn, depth_rows, 4, 3> intra_diagonal_table{};
};

extern intra_kernel_tables intra_kernels;

} // namespace dec_hevc_core
