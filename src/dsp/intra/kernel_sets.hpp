#pragma once

#include "dsp/intra/intra_tables.hpp"

namespace dec_hevc_core {

// The slots that an instruction set improves, laid out like the tables; the others are null.
struct intra_kernel_set {
    kernel_table<intra_angular_fn, depth_rows, 4, 2> angular;
    kernel_table<intra_two_ref_fn, depth_rows, 4> planar;
};
extern const intra_kernel_set intra_kernels_ssse3;
extern const intra_kernel_set intra_kernels_avx2;

} // namespace dec_hevc_core
