#include "dsp/simd/deblock_kernels.hpp"
#include "filter/kernel_sets.hpp"

namespace hevc::decoder::Filter {

constinit const deblock_luma_table deblock_luma_kernels_avx2 = dec_hevc_core::SIMD_SET::deblock_luma_edges;

} // namespace hevc::decoder::Filter
