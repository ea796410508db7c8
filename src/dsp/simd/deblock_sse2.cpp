#include "dsp/kernel_sets.hpp"
#include "dsp/simd/deblock_kernels.hpp"

constinit const dec_hevc_core::deblock_kernel_tables dec_hevc_core::deblock_kernels_sse2 =
    SIMD_SET::deblock_kernels;
