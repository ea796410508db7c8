#include "dsp/install_kernels.hpp"

#include "dsp/filter/kernel_sets.hpp"
#include "dsp/inter/kernel_sets.hpp"
#include "dsp/intra/kernel_sets.hpp"
#include "dsp/residual/kernel_sets.hpp"
#include "platform/processor.hpp"

namespace dec_hevc_core {

namespace {

// Each instruction set overlays the slots that it improves, the fastest last. Null: it improves none.
template <class Table>
void install(Table& table, const std::type_identity_t<Table>* sse2, const std::type_identity_t<Table>* ssse3,
             const std::type_identity_t<Table>* avx2) {
    if (sse2 && cpu_feature_enabled(cpu_sse2)) overlay(table, *sse2);
    if (ssse3 && cpu_feature_enabled(cpu_ssse3)) overlay(table, *ssse3);
    if (avx2 && cpu_avx2_usable()) overlay(table, *avx2);
}

bool install_all() {
    install(inter_kernels, &inter_kernels_sse2, &inter_kernels_ssse3, &inter_kernels_avx2);
    install(intra_angular_table, nullptr, &intra_kernels_ssse3.angular, &intra_kernels_avx2.angular);
    install(intra_planar_table, nullptr, &intra_kernels_ssse3.planar, &intra_kernels_avx2.planar);
    install(dequant_table, &residual_kernels_sse2.dequant, nullptr, &residual_kernels_avx2.dequant);
    install(inv_transform_add_table, &residual_kernels_sse2.inv_transform_add, nullptr,
            &residual_kernels_avx2.inv_transform_add);
    install(deblock_luma_kernels, &deblock_kernels_sse2.luma, nullptr, &deblock_kernels_avx2.luma);
    install(deblock_chroma_kernels, &deblock_kernels_sse2.chroma, nullptr, &deblock_kernels_avx2.chroma);
    install(sao_kernels_8, nullptr, &sao_kernels_ssse3.samples_8, &sao_kernels_avx2.samples_8);
    install(sao_kernels_16, nullptr, &sao_kernels_ssse3.samples_16, &sao_kernels_avx2.samples_16);
    return true;
}

} // namespace

void install_kernels() { [[maybe_unused]] static const bool once = install_all(); }

} // namespace dec_hevc_core
