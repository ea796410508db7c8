#include "kernel_tables.hpp"

#include "dsp/install_kernels.hpp"

using namespace dec_hevc_core;

namespace {

kernel_tables present_tables() {
    return {inter_kernels,          intra_angular_table,     intra_planar_table,
            dequant_table,          inv_transform_add_table, deblock_luma_kernels,
            deblock_chroma_kernels, sao_kernels_8,           sao_kernels_16};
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
    intra_angular_table = portable_kernels.intra_angular;
    intra_planar_table = portable_kernels.intra_planar;
    dequant_table = portable_kernels.dequant;
    inv_transform_add_table = portable_kernels.inv_transform_add;
    deblock_luma_kernels = portable_kernels.deblock_luma;
    deblock_chroma_kernels = portable_kernels.deblock_chroma;
    sao_kernels_8 = portable_kernels.sao_8;
    sao_kernels_16 = portable_kernels.sao_16;
}
