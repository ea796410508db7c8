#include "core_host.hpp"

#include "dsp/kernel_sets.hpp"

#include <gtest/gtest.h>

#include <cstring>

using namespace dec_hevc_core;

namespace {

// Would it change the tables to put these sets over it, one after the other?
template <class Tables, class... Set> bool has_all_of(const Tables& tables, const Set&... sets) {
    Tables overlaid = tables;
    (overlay(overlaid, sets), ...);
    return std::memcmp(&overlaid, &tables, sizeof tables) == 0;
}

// No picture would tell: slower kernels make the same samples.
TEST(installed_kernels_test, a_decoder_that_starts_uses_the_fastest) {
    if (!__builtin_cpu_supports("avx2")) GTEST_SKIP() << "no AVX2";
    core_host host;
    EXPECT_TRUE(has_all_of(inter_kernels, inter_kernels_sse2, inter_kernels_ssse3, inter_kernels_avx2));
    EXPECT_TRUE(has_all_of(intra_kernels, intra_kernels_ssse3, intra_kernels_avx2));
    EXPECT_TRUE(has_all_of(residual_kernels, residual_kernels_sse2, residual_kernels_avx2));
    EXPECT_TRUE(has_all_of(deblock_kernels, deblock_kernels_sse2, deblock_kernels_avx2));
    EXPECT_TRUE(has_all_of(sao_kernels, sao_kernels_ssse3, sao_kernels_avx2));
}

} // namespace
