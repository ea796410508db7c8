#include "dsp/kernel_sets.hpp"
#include "dsp/simd/inter_kernels.hpp"

namespace dec_hevc_core {

namespace {

struct inter_slots : SIMD_SET::inter_family {
    static constexpr bool filters(int, int, filter_case) { return true; }
    static constexpr bool combines(int, int) { return true; }
};

} // namespace

constinit const inter_kernel_tables inter_kernels_sse2 = make_inter_tables<inter_slots>();

} // namespace dec_hevc_core
