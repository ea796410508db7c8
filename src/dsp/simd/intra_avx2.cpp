#include "dsp/intra/kernel_sets.hpp"
#include "dsp/simd/intra_kernels.hpp"

namespace dec_hevc_core {

constinit const intra_kernel_set intra_kernels_avx2 = {avx2::intra_angular, avx2::intra_planar};

} // namespace dec_hevc_core
