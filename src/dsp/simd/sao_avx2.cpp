#include "dsp/simd/sao_kernels.hpp"
#include "filter/kernel_sets.hpp"

namespace hevc::decoder::Filter {

constinit const sao_kernel_set sao_kernels_avx2 = {
    dec_hevc_core::SIMD_SET::sao_rows_table<uint8_t>,
    dec_hevc_core::SIMD_SET::sao_rows_table<uint16_t>,
};

} // namespace hevc::decoder::Filter
