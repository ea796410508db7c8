#include "dsp/kernel_sets.hpp"
#include "dsp/simd/inter_kernels.hpp"

namespace dec_hevc_core {

namespace {

// Narrow blocks gain nothing from wide registers, but the encoding of the instructions makes 16-bit samples
// a tenth faster from 8 columns on.
struct inter_slots : SIMD_SET::inter_family {
    static constexpr bool filters(int depth, int width, filter_case) {
        return width >= (depth == 8 ? 16 : 8);
    }
    static constexpr bool combines(int, int width) { return width >= 16; }
};

} // namespace

constinit const inter_kernel_tables inter_kernels_avx2 = make_inter_tables<inter_slots>();

} // namespace dec_hevc_core
