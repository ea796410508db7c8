#include "dsp/intra/intra_tables.hpp"

#include "dsp/intra/kernel_sets.hpp"
#include "platform/processor.hpp"

namespace dec_hevc_core {
namespace {

// Overlays one table with its part of every set that the processor runs, the fastest last.
template <class Table> void install(Table& table, Table intra_kernel_set::*part) {
    if (cpu_feature_enabled(cpu_ssse3)) overlay(table, intra_kernels_ssse3.*part);
    if (cpu_avx2_usable()) overlay(table, intra_kernels_avx2.*part);
}

} // namespace

void intra_tables_init() {
    [[maybe_unused]] static const bool once = [] {
        install(intra_angular_table, &intra_kernel_set::angular);
        install(intra_planar_table, &intra_kernel_set::planar);
        return true;
    }();
}

} // namespace dec_hevc_core
