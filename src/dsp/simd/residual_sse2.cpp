#include "dsp/residual/kernel_sets.hpp"
#include "dsp/simd/residual_kernels.hpp"

namespace dec_hevc_core {

constinit const residual_kernel_set residual_kernels_sse2 = {SIMD_SET::dequant, SIMD_SET::transforms};

} // namespace dec_hevc_core
