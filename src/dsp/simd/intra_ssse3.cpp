#include "dsp/kernel_sets.hpp"
#include "dsp/simd/intra_kernels.hpp"

constinit const dec_hevc_core::intra_kernel_tables dec_hevc_core::intra_kernels_ssse3 =
    SIMD_SET::intra_kernels;
