#include "every_set.hpp"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

// Every kernel that an instruction set brings, against the portable one of its slot: the same bytes in
// everything that they can write.
namespace dec_hevc_core {
namespace {

std::mt19937 random_bits(3);

// Random values, only ends of the range, or mostly 0 outside a corner.
enum pattern { uniform, extreme, sparse, patterns };

template <class Value> std::vector<Value> random_values(size_t count, int min, int max, int pattern) {
    std::vector<Value> values(count);
    const size_t last = random_bits() % count;
    for (size_t i = 0; i < count; ++i)
        values[i] = pattern == extreme ? Value(random_bits() & 1 ? min : max)
                    : pattern == sparse && i > last
                        ? Value()
                        : Value(min + int(random_bits() % unsigned(max - min + 1)));
    return values;
}

// Runs both kernels on copies of the same plane.
template <class Kernel, class Call>
void expect_same_plane(int depth, Kernel portable, Kernel simd, Call call) {
    constexpr uint16_t stride = 41;
    // bytes or words by depth, both in the same storage
    auto want = random_values<uint16_t>(stride * 34, 0, depth == 8 ? 0xFFFF : (1 << depth) - 1,
                                        int(random_bits() % 2));
    auto got = want;
    const size_t first = depth == 8 ? 21 : 42; // row 1, column 1
    call(portable, want.data() + first, stride);
    call(simd, got.data() + first, stride);
    EXPECT_EQ(got, want);
}

// Which sub-blocks of a transform block are coded: all, or some of a large one.
uint64_t random_coded(int size, int pattern) {
    const uint64_t row = (1u << size / 4) - 1, all = 0x0101010101010101 * row >> (64 - 2 * size);
    const uint64_t some = random_bits() * uint64_t{random_bits()} & all;
    return size > 8 && pattern == sparse ? some : all;
}

// Sub-blocks, or with `rows` only those whose neighbours to the left and right are not coded either.
void overwrite_uncoded(std::vector<int16_t>& values, int stride, int size, uint64_t coded, bool rows,
                       int16_t value) {
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            if (!(coded >> y / 4 * 8 & (rows ? 0xFF : 1 << x / 4))) values[y * stride + x] = value;
}

void check_residual(const residual_kernel_tables& simd) {
    for_each_slot(residual_kernels.dequant_table, simd.dequant_table,
                  [](dequant_fn portable, dequant_fn faster, int lists, int row) {
                      const int size = 4 << row;
                      static constexpr int scales[6] = {40, 45, 51, 57, 64, 72};
                      for (int n = 0; n < 600; ++n) {
                          const uint64_t coded = random_coded(size, n % patterns);
                          auto levels = random_values<int16_t>(size * size, -32768, 32767, n % 2);
                          overwrite_uncoded(levels, size, size, coded, false, 0);
                          const auto factors = random_values<uint8_t>(64, 1, 255, int(random_bits() % 2));
                          std::vector<int16_t> want(32 * residual_block_stride, 77), got = want;
                          const int scale = scales[n % 6], left = n / 6 % 15,
                                    right = 1 + int(random_bits() % 14);
                          const auto dc = uint8_t(1 + random_bits() % 255);
                          portable(levels.data(), want.data(), coded, scale, left, right, dc, factors.data());
                          faster(levels.data(), got.data(), coded, scale, left, right, dc, factors.data());
                          for (auto* block : {&want, &got})
                              overwrite_uncoded(*block, residual_block_stride, size, coded, true, 77);
                          ASSERT_EQ(got, want) << "lists " << lists << ", size " << size << ", shifts "
                                               << left << " and " << right;
                      }
                  });
    for_each_slot(
        residual_kernels.inv_transform_add_table, simd.inv_transform_add_table,
        [](inv_transform_add_fn portable, inv_transform_add_fn faster, int row, int kind) {
            SCOPED_TRACE(std::to_string(8 + row) + " bits, kind " + std::to_string(kind));
            for (int n = 0; n < 300; ++n) {
                const int range = n % 2 ? 32767 : 300, size = transform_size(kind);
                const uint64_t coded = random_coded(size, n % patterns);
                auto block = random_values<int16_t>(32 * residual_block_stride, -range - 1, range, n % 4 / 2);
                overwrite_uncoded(block, residual_block_stride, size, coded, false, 0);
                overwrite_uncoded(block, residual_block_stride, size, coded, true, 12345); // not looked at
                expect_same_plane(8 + row, portable, faster, [&](auto kernel, void* dst, uint16_t stride) {
                    kernel(dst, block.data(), coded, stride);
                });
                if (testing::Test::HasFailure()) return;
            }
        });
}

void check_intra(const intra_kernel_tables& simd) {
    // neighbours of either sample size, with an index of -33 to 65 from the middle
    auto neighbours = [](int row, int n) {
        return random_values<uint16_t>(140, 0, row ? (256 << row) - 1 : 0xFFFF, n % 2);
    };
    for_each_slot(intra_kernels.intra_angular_table, simd.intra_angular_table,
                  [&](intra_angular_fn portable, intra_angular_fn faster, int row, int size, int vertical) {
                      for (int mode = vertical ? 19 : 3; mode <= (vertical ? 33 : 17); ++mode) {
                          SCOPED_TRACE(std::to_string(8 + row) + " bits, size " + std::to_string(size) +
                                       ", mode " + std::to_string(mode));
                          for (int n = 0; n < 20 && mode % 16 != 10; ++n) {
                              const auto ref = neighbours(row, n);
                              expect_same_plane(8 + row, portable, faster,
                                                [&](auto kernel, void* dst, uint16_t stride) {
                                                    kernel(dst, ref.data() + 40, uint8_t(mode), stride);
                                                });
                              if (testing::Test::HasFailure()) return;
                          }
                      }
                  });
    for_each_slot(intra_kernels.intra_planar_table, simd.intra_planar_table,
                  [&](intra_two_ref_fn portable, intra_two_ref_fn faster, int row, int size) {
                      SCOPED_TRACE(std::to_string(8 + row) + " bits, size " + std::to_string(size));
                      for (int n = 0; n < 100; ++n) {
                          const auto top = neighbours(row, n), left = neighbours(row, n);
                          expect_same_plane(8 + row, portable, faster,
                                            [&](auto kernel, void* dst, uint16_t stride) {
                                                kernel(dst, top.data() + 40, left.data() + 40, stride);
                                            });
                          if (testing::Test::HasFailure()) return;
                      }
                  });
}

TEST(ResidualSimd, Sse2WritesWhatPortableKernelsWrite) { check_residual(residual_kernels_sse2); }

TEST(ResidualSimd, Avx2WritesWhatPortableKernelsWrite) {
    if (!cpu_avx2_usable()) GTEST_SKIP() << "no AVX2";
    check_residual(residual_kernels_avx2);
}

TEST(IntraSimd, Ssse3WritesWhatPortableKernelsWrite) {
    if (!cpu_feature_enabled(cpu_ssse3)) GTEST_SKIP() << "no SSSE3";
    check_intra(intra_kernels_ssse3);
}

TEST(IntraSimd, Avx2WritesWhatPortableKernelsWrite) {
    if (!cpu_avx2_usable()) GTEST_SKIP() << "no AVX2";
    check_intra(intra_kernels_avx2);
}

} // namespace
} // namespace dec_hevc_core
