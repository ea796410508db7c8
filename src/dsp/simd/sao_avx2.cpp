#include "dsp/kernel_sets.hpp"
#include "dsp/simd/sao_kernels.hpp"

constinit const dec_hevc_core::sao_kernel_tables dec_hevc_core::sao_kernels_avx2 = SIMD_SET::sao_kernels;
