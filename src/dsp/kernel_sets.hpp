// What each instruction set brings: tables like those in use, with kernels in the slots that it improves and
// null in the others.
#pragma once

#include "dsp/filter/deblock_tables.hpp"
#include "dsp/filter/sao_tables.hpp"
#include "dsp/inter/inter_tables.hpp"
#include "dsp/intra/intra_tables.hpp"
#include "dsp/residual/residual_tables.hpp"

namespace dec_hevc_core {

extern const inter_kernel_tables inter_kernels_sse2, inter_kernels_ssse3, inter_kernels_avx2;
extern const intra_kernel_tables intra_kernels_ssse3, intra_kernels_avx2;
extern const residual_kernel_tables residual_kernels_sse2, residual_kernels_avx2;
extern const deblock_kernel_tables deblock_kernels_sse2, deblock_kernels_avx2;
extern const sao_kernel_tables sao_kernels_ssse3, sao_kernels_avx2;

} // namespace dec_hevc_core
