#pragma once

#include "dsp/inter/inter_tables.hpp"

namespace dec_hevc_core {

// The slots that each instruction set improves on the sets before it; the others are null.
extern const inter_kernel_tables inter_kernels_sse2;
extern const inter_kernel_tables inter_kernels_ssse3;
extern const inter_kernel_tables inter_kernels_avx2;

} // namespace dec_hevc_core
