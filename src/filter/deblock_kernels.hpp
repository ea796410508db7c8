#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Deblocking of one edge segment: four lines that cross an edge of the 8x8 grid (H.265 8.7.2.5).
// `sample` is q0 of the segment's first line; its type is uint8_t at 8 bits and uint16_t above. Strides count
// samples. `tc` and `beta` are the values of Table 8-12; the kernels scale them to their bit depth.

namespace hevc::decoder::Filter {

using deblock_luma_kernel = void (*)(void* sample, ptrdiff_t stride, int tc, int beta);
using deblock_chroma_kernel = void (*)(void* sample, ptrdiff_t stride, int tc);

// Which samples may change: those before the edge, those after it, or both. 0 has no kernel.
enum deblock_side_mask : uint8_t { p_side = 1, q_side = 2 };

// [direction of the edge: 0 vertical, 1 horizontal][bit depth - 8][deblock_side_mask]
struct deblock_kernel_tables {
    std::array<std::array<std::array<deblock_luma_kernel, 4>, 7>, 2> luma;
    std::array<std::array<std::array<deblock_chroma_kernel, 4>, 7>, 2> chroma;
};
extern deblock_kernel_tables deblock_kernels;

} // namespace hevc::decoder::Filter
