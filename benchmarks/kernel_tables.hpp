// The kernel tables that instruction sets improve.
#pragma once

#include "dsp/filter/deblock_tables.hpp"
#include "dsp/filter/sao_tables.hpp"
#include "dsp/inter/inter_tables.hpp"
#include "dsp/intra/intra_tables.hpp"
#include "dsp/residual/residual_tables.hpp"

struct kernel_tables {
    dec_hevc_core::inter_kernel_tables inter;
    decltype(dec_hevc_core::intra_angular_table) intra_angular;
    decltype(dec_hevc_core::intra_planar_table) intra_planar;
    decltype(dec_hevc_core::dequant_table) dequant;
    decltype(dec_hevc_core::inv_transform_add_table) inv_transform_add;
    dec_hevc_core::deblock_luma_table deblock_luma;
    dec_hevc_core::deblock_chroma_table deblock_chroma;
    dec_hevc_core::sao_kernel_table<uint8_t> sao_8;
    dec_hevc_core::sao_kernel_table<uint16_t> sao_16;
};

// As they are before anything has been decoded in this process, and the fastest for this processor.
extern const kernel_tables portable_kernels;
const kernel_tables& fastest_kernels();

// For all that this process will decode.
void use_portable_kernels();
