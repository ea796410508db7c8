#include "kernel_tables.hpp"

#include "dsp/install_kernels.hpp"

using namespace dec_hevc_core;

namespace {

kernel_tables present_tables() {
    return {inter_kernels, intra_kernels, residual_kernels, deblock_kernels, sao_kernels};
}

} // namespace

const kernel_tables portable_kernels = present_tables();

const kernel_tables& fastest_kernels() {
    static const kernel_tables tables = (install_kernels(), present_tables());
    return tables;
}

void use_portable_kernels() {
    install_kernels(); // writes the tables only once
    inter_kernels = portable_kernels.inter;
    intra_kernels = portable_kernels.intra;
    residual_kernels = portable_kernels.residual;
    deblock_kernels = portable_kernels.deblock;
    sao_kernels = portable_kernels.sao;
}
