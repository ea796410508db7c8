// Deblocking of the segments of one edge; a segment is four lines that cross an edge of the 8x8 grid (H.265
// 8.7.2.5). `sample` is q0 of segment 0's first line; its type is uint8_t at 8 bits and uint16_t above.
// Strides count samples. Bit k of `active` tells whether segment k is filtered: nothing is read or written in
// others. In its lines, up to 4 samples on each side of the edge are read, and may be written back unchanged.
#pragma once

#include "dsp/kernel_table.hpp"

namespace dec_hevc_core {

// How a segment is filtered, by the values of Table 8-12; the kernels scale them to their bit depth. The
// samples before (P) and after (Q) the edge change by tc at most, or not at all: tc_p and tc_q are tc or 0.
struct luma_segment {
    uint8_t beta, tc, tc_p, tc_q;
};
struct chroma_segment {
    uint8_t tc_p, tc_q;
};

using deblock_luma_kernel = void (*)(void* sample, ptrdiff_t stride, const luma_segment* segments,
                                     uint32_t active);
using deblock_chroma_kernel = void (*)(void* sample, ptrdiff_t stride, const chroma_segment* segments,
                                       uint32_t active);

enum edge_direction : uint8_t { vertical_edges, horizontal_edges, edge_directions };

// [edge_direction][bit depth - 8]
using deblock_luma_table = kernel_table<deblock_luma_kernel, edge_directions, depth_rows>;
using deblock_chroma_table = kernel_table<deblock_chroma_kernel, edge_directions, depth_rows>;

struct deblock_kernel_tables {
    deblock_luma_table luma;
    deblock_chroma_table chroma;
};

extern deblock_kernel_tables deblock_kernels;

} // namespace dec_hevc_core
