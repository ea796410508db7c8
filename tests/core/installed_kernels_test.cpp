#include "core_host.hpp"

#include "dsp/filter/kernel_sets.hpp"
#include "dsp/inter/kernel_sets.hpp"
#include "dsp/intra/kernel_sets.hpp"
#include "dsp/residual/kernel_sets.hpp"

#include <gtest/gtest.h>

#include <cstring>

using namespace dec_hevc_core;

namespace {

// Would it change the table to put these sets over it, one after the other?
template <class Table, class... Set> bool has_all_of(const Table& table, const Set&... sets) {
    Table overlaid = table;
    (overlay(overlaid, sets), ...);
    return std::memcmp(&overlaid, &table, sizeof table) == 0;
}

// No picture would tell: slower kernels make the same samples.
TEST(installed_kernels_test, a_decoder_that_starts_uses_the_fastest) {
    if (!__builtin_cpu_supports("avx2")) GTEST_SKIP() << "no AVX2";
    core_host host;
    EXPECT_TRUE(has_all_of(inter_kernels, inter_kernels_sse2, inter_kernels_ssse3, inter_kernels_avx2));
    EXPECT_TRUE(has_all_of(intra_angular_table, intra_kernels_avx2.angular));
    EXPECT_TRUE(has_all_of(intra_planar_table, intra_kernels_avx2.planar));
    EXPECT_TRUE(has_all_of(dequant_table, residual_kernels_avx2.dequant));
    EXPECT_TRUE(has_all_of(inv_transform_add_table, residual_kernels_avx2.inv_transform_add));
    EXPECT_TRUE(has_all_of(deblock_luma_kernels, deblock_kernels_avx2.luma));
    EXPECT_TRUE(has_all_of(deblock_chroma_kernels, deblock_kernels_avx2.chroma));
    EXPECT_TRUE(has_all_of(sao_kernels_8, sao_kernels_avx2.samples_8));
    EXPECT_TRUE(has_all_of(sao_kernels_16, sao_kernels_avx2.samples_16));
}

} // namespace
