#pragma once

#include "dsp/kernel_table.hpp"

// Deblocking of one edge segment: four lines that cross an edge of the 8x8 grid (H.265 8.7.2.5).
// `sample` is q0 of the segment's first line; its type is uint8_t at 8 bits and uint16_t above. Strides count
// samples. `tc` and `beta` are the values of Table 8-12; the kernels scale them to their bit depth.

namespace hevc::decoder::Filter {

using deblock_luma_kernel = void (*)(void* sample, ptrdiff_t stride, int tc, int beta);
using deblock_chroma_kernel = void (*)(void* sample, ptrdiff_t stride, int tc);

// Which samples may change: those before the edge, those after it, or both. 0 has no kernel.
enum deblock_side_mask : uint8_t { p_side = 1, q_side = 2 };

// [direction of the edge: 0 vertical, 1 horizontal][bit depth - 8][deblock_side_mask]
using deblock_luma_table = dec_hevc_core::kernel_table<deblock_luma_kernel, 2, dec_hevc_core::depth_rows, 4>;
using deblock_chroma_table =
    dec_hevc_core::kernel_table<deblock_chroma_kernel, 2, dec_hevc_core::depth_rows, 4>;
extern deblock_luma_table deblock_luma_kernels;
extern deblock_chroma_table deblock_chroma_kernels;

// Puts the fastest kernels that the processor runs into the tables, once in a process; until then they hold
// the portable ones. To be called before the first picture is decoded.
void deblock_tables_init();

} // namespace hevc::decoder::Filter
