#include "dsp/install_kernels.hpp"

#include "dsp/kernel_sets.hpp"
#include "platform/process_mutex.hpp"
#include "platform/processor.hpp"

namespace dec_hevc_core {

namespace {

// Each instruction set overlays the slots that it improves, the fastest last. Null: it improves none.
template <class Tables>
void install(Tables& tables, const std::type_identity_t<Tables>* sse2,
             const std::type_identity_t<Tables>* ssse3, const std::type_identity_t<Tables>* avx2) {
    if (sse2 && cpu_feature_enabled(cpu_sse2)) overlay(tables, *sse2);
    if (ssse3 && cpu_feature_enabled(cpu_ssse3)) overlay(tables, *ssse3);
    if (avx2 && cpu_avx2_usable()) overlay(tables, *avx2);
}

void install_all() {
    install(inter_kernels, &inter_kernels_sse2, &inter_kernels_ssse3, &inter_kernels_avx2);
    install(intra_kernels, nullptr, &intra_kernels_ssse3, &intra_kernels_avx2);
    install(residual_kernels, &residual_kernels_sse2, nullptr, &residual_kernels_avx2);
    install(deblock_kernels, &deblock_kernels_sse2, nullptr, &deblock_kernels_avx2);
    install(sao_kernels, nullptr, &sao_kernels_ssse3, &sao_kernels_avx2);
}

} // namespace

void install_kernels() {
    static constinit bool installed = false;
    const std::lock_guard lock(process_mutex);
    if (!installed) install_all();
    installed = true;
}

} // namespace dec_hevc_core
