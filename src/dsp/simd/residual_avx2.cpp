#include "dsp/residual/kernel_sets.hpp"
#include "dsp/simd/residual_kernels.hpp"

namespace dec_hevc_core {

constinit const residual_kernel_set residual_kernels_avx2 = {avx2::dequant, avx2::transforms};

} // namespace dec_hevc_core
