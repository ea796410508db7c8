#include "dsp/inter/kernel_sets.hpp"
#include "dsp/simd/inter_kernels.hpp"

namespace dec_hevc_core {

namespace sse2 {

struct inter_slots : inter_family {
    static constexpr bool filters(int, filter_case) { return true; }
    static constexpr bool combines(int) { return true; }
};

} // namespace sse2

constinit const inter_kernel_tables inter_kernels_sse2 = make_inter_tables<sse2::inter_slots>();

} // namespace dec_hevc_core
