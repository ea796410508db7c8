#include "dsp/kernel_sets.hpp"
#include "dsp/simd/residual_kernels.hpp"

constinit const dec_hevc_core::residual_kernel_tables dec_hevc_core::residual_kernels_avx2 =
    SIMD_SET::residual_kernels;
