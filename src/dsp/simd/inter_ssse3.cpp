#include "dsp/kernel_sets.hpp"
#include "dsp/simd/inter_kernels.hpp"

namespace dec_hevc_core {

namespace {

// Only the multiplication of bytes is new.
struct inter_slots : SIMD_SET::inter_family {
    static constexpr bool filters(int depth, int, filter_case way) {
        return depth == 8 && way != filter_case::copy;
    }
    static constexpr bool combines(int, int) { return false; }
};

} // namespace

constinit const inter_kernel_tables inter_kernels_ssse3 = make_inter_tables<inter_slots>();

} // namespace dec_hevc_core
