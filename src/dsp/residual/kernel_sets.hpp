#pragma once

#include "dsp/residual/residual_tables.hpp"

namespace dec_hevc_core {

// The slots that an instruction set improves, laid out like the tables; the others are null.
struct residual_kernel_set {
    kernel_table<dequant_fn, 2, 4> dequant;
    kernel_table<inv_transform_add_fn, depth_rows, transform_kinds> inv_transform_add;
};
extern const residual_kernel_set residual_kernels_sse2;
extern const residual_kernel_set residual_kernels_avx2;

} // namespace dec_hevc_core
