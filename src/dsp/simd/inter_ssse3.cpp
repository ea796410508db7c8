#include "dsp/inter/kernel_sets.hpp"
#include "dsp/simd/inter_kernels.hpp"

namespace dec_hevc_core {

namespace ssse3 {

struct inter_slots : inter_family {
    static constexpr bool filters(int depth, filter_case way) {
        return depth == 8 && way != filter_case::copy;
    }
    static constexpr bool combines(int) { return false; }
};

} // namespace ssse3

constinit const inter_kernel_tables inter_kernels_ssse3 = make_inter_tables<ssse3::inter_slots>();

} // namespace dec_hevc_core
