#include "dsp/filter/kernel_sets.hpp"
#include "dsp/simd/deblock_kernels.hpp"

namespace dec_hevc_core {

constinit const deblock_kernel_set deblock_kernels_sse2 = {
    SIMD_SET::deblock_edges<deblock_luma_table>,
    SIMD_SET::deblock_edges<deblock_chroma_table>,
};

} // namespace dec_hevc_core
