#include "dsp/residual/residual_tables.hpp"

#include "dsp/residual/kernel_sets.hpp"
#include "platform/processor.hpp"

namespace dec_hevc_core {
namespace {

// Overlays one table with its part of every set that the processor runs, the fastest last.
template <class Table> bool install(Table& table, Table residual_kernel_set::*part) {
    if (cpu_feature_enabled(cpu_sse2)) overlay(table, residual_kernels_sse2.*part);
    if (cpu_avx2_usable()) overlay(table, residual_kernels_avx2.*part);
    return true;
}

} // namespace

void dequant_tables_init() {
    [[maybe_unused]] static const bool once = install(dequant_table, &residual_kernel_set::dequant);
}

void transform_tables_init() {
    [[maybe_unused]] static const bool once =
        install(inv_transform_add_table, &residual_kernel_set::inv_transform_add);
}

} // namespace dec_hevc_core
