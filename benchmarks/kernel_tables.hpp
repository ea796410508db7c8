// The kernel tables that instruction sets improve.
#pragma once

#include "dsp/kernel_sets.hpp"

struct kernel_tables {
    dec_hevc_core::inter_kernel_tables inter;
    dec_hevc_core::intra_kernel_tables intra;
    dec_hevc_core::residual_kernel_tables residual;
    dec_hevc_core::deblock_kernel_tables deblock;
    dec_hevc_core::sao_kernel_tables sao;
};

// As they are before anything has been decoded in this process, and the fastest for this processor.
extern const kernel_tables portable_kernels;
const kernel_tables& fastest_kernels();

// For all that this process will decode.
void use_portable_kernels();
