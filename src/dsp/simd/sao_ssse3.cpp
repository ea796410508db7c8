#include "dsp/filter/kernel_sets.hpp"
#include "dsp/simd/sao_kernels.hpp"

namespace dec_hevc_core {

constinit const sao_kernel_set sao_kernels_ssse3 = {
    SIMD_SET::sao_rows_table<uint8_t>,
    SIMD_SET::sao_rows_table<uint16_t>,
};

} // namespace dec_hevc_core
