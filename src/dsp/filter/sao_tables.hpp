// The sample work of SAO (8.7.3) for one rectangle of a plane.
//
// SAO runs in place, yet edge offset must compare samples as they were before it. So a kernel never adds a
// sample's own offset: it writes it as a delta, and the delta is added when nothing will read the old sample
// any more.
#pragma once

#include "dsp/filter/sao_params.hpp"
#include "dsp/kernel_table.hpp"

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace dec_hevc_core {

// Deltas of 13- and 14-bit planes do not fit a signed byte.
template <class Sample> using sao_delta = std::conditional_t<sizeof(Sample) == 1, int8_t, int16_t>;

// A rectangle of a plane and of its delta buffer. Strides count samples and cells.
template <class Sample> struct sao_area {
    Sample* samples;
    ptrdiff_t stride;
    sao_delta<Sample>* deltas;
    ptrdiff_t delta_stride;

    sao_area at(int column, int row) const {
        return {samples + row * stride + column, stride, deltas + row * delta_stride + column, delta_stride};
    }
};

// Writes the deltas of width x height samples; for edge offset it reads those around them, too. The `fused`
// kinds also add, before a sample's delta is written, the delta that waits one row up and one column left:
// row and column -1 of both buffers take part. They may leave anything in the 15 cells behind a row, and
// write the 15 samples there as they are. For the other kinds the width is even.
template <class Sample>
using sao_kernel = void (*)(const sao_area<Sample>& area, const sao_params& params, int width, int height);

enum sao_kernel_kind : uint8_t { sao_plain, sao_fused, sao_kernel_kinds };

// [type - sao_band][bit depth - 8][sao_kernel_kind]; 8-bit samples have one depth.
template <class Sample>
using sao_kernel_table =
    kernel_table<sao_kernel<Sample>, 2, sizeof(Sample) == 1 ? 1 : depth_rows, sao_kernel_kinds>;

struct sao_kernel_tables {
    sao_kernel_table<uint8_t> samples_8;
    sao_kernel_table<uint16_t> samples_16; // depth 8 has no entries

    template <class Sample> const sao_kernel_table<Sample>& of() const {
        if constexpr (sizeof(Sample) == 1)
            return samples_8;
        else
            return samples_16;
    }
};

extern sao_kernel_tables sao_kernels;

// What edge offset of each class compares a sample with: the neighbours at (-x, -y) and (x, y) (Table 8-13).
struct sao_direction {
    int8_t x, y;
};
inline constexpr sao_direction sao_directions[4] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};

// edgeIdx by 2 + sign(sample - a) + sign(sample - b)
inline constexpr uint8_t sao_edge_index[5] = {1, 2, 0, 3, 4};

} // namespace dec_hevc_core
