#include "dsp/simd/deblock_kernels.hpp"
#include "filter/kernel_sets.hpp"

namespace hevc::decoder::Filter {

constinit const deblock_kernel_set deblock_kernels_sse2 = {
    dec_hevc_core::SIMD_SET::deblock_edges<deblock_luma_table>,
    dec_hevc_core::SIMD_SET::deblock_edges<deblock_chroma_table>,
};

} // namespace hevc::decoder::Filter
