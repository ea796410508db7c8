#pragma once

#include "dsp/filter/deblock_tables.hpp"
#include "dsp/filter/sao_tables.hpp"

namespace dec_hevc_core {

// The slots that an instruction set improves, laid out like the tables; the others are null.
struct deblock_kernel_set {
    deblock_luma_table luma;
    deblock_chroma_table chroma;
};
extern const deblock_kernel_set deblock_kernels_sse2;
extern const deblock_kernel_set deblock_kernels_avx2;

struct sao_kernel_set {
    sao_kernel_table<uint8_t> samples_8;
    sao_kernel_table<uint16_t> samples_16;
};
extern const sao_kernel_set sao_kernels_ssse3;
extern const sao_kernel_set sao_kernels_avx2;

} // namespace dec_hevc_core
