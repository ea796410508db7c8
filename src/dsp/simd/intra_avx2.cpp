#include "dsp/intra/kernel_sets.hpp"
#include "dsp/simd/intra_kernels.hpp"

namespace dec_hevc_core {

constinit const intra_kernel_set intra_kernels_avx2 = {SIMD_SET::intra_angular, SIMD_SET::intra_planar};

} // namespace dec_hevc_core
