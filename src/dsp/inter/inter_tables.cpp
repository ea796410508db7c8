#include "dsp/inter/inter_tables.hpp"

#include "dsp/inter/kernel_sets.hpp"
#include "platform/processor.hpp"

namespace dec_hevc_core {

namespace {

void overlay_all(inter_kernel_tables& tables, const inter_kernel_tables& faster) {
    overlay(tables.inter_luma_uni_table, faster.inter_luma_uni_table);
    overlay(tables.inter_luma_bi_stage1_table, faster.inter_luma_bi_stage1_table);
    overlay(tables.inter_luma_uni_weighted_table, faster.inter_luma_uni_weighted_table);
    overlay(tables.inter_chroma_uni_table, faster.inter_chroma_uni_table);
    overlay(tables.inter_chroma_bi_stage1_table, faster.inter_chroma_bi_stage1_table);
    overlay(tables.inter_chroma_uni_weighted_table, faster.inter_chroma_uni_weighted_table);
    overlay(tables.inter_bi_average_table, faster.inter_bi_average_table);
    overlay(tables.inter_bi_weighted_table, faster.inter_bi_weighted_table);
}

} // namespace

inter_kernel_tables select_inter_kernels(uint32_t cpu_features, bool avx2) {
    inter_kernel_tables tables = inter_kernels_portable;
    if (cpu_features & cpu_sse2) overlay_all(tables, inter_kernels_sse2);
    if (cpu_features & cpu_ssse3) overlay_all(tables, inter_kernels_ssse3);
    if (avx2) overlay_all(tables, inter_kernels_avx2);
    return tables;
}

void inter_tables_init() {
    [[maybe_unused]] static const bool done =
        (inter_kernels = select_inter_kernels(cpu_feature_mask(), cpu_avx2_usable()), true);
}

} // namespace dec_hevc_core
