#include "every_set.hpp"

#include "dsp/residual/residual_reconstruct.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

// Residuals against the formulas of H.265, clause 8.6.
namespace dec_hevc_core {
namespace {

std::mt19937 random_bits(2);
int random_up_to(int max) { return int(random_bits() % unsigned(max + 1)); }

// transMatrix of the DCT holds cosines, each moved to the nearest of these magnitudes.
int cosine(int size, int frequency, int position) {
    if (frequency == 0) return 64;
    const double exact =
        64 * std::numbers::sqrt2 * std::cos((2 * position + 1) * frequency * std::numbers::pi / (2 * size));
    int nearest = 0;
    for (int magnitude : {4,  9,  13, 18, 22, 25, 31, 36, 38, 43, 46, 50, 54, 57, 61,
                          64, 67, 70, 73, 75, 78, 80, 82, 83, 85, 87, 88, 89, 90})
        if (std::abs(std::abs(exact) - magnitude) < std::abs(std::abs(exact) - nearest)) nearest = magnitude;
    return exact < 0 ? -nearest : nearest;
}

struct transform_block {
    int depth = 8, n = 4, c_idx = 0, qp = 0;
    bool intra = false, skip = false, lists = false;
    std::vector<int16_t> levels = {};

    int log2_size() const { return n == 4 ? 2 : n == 8 ? 3 : n == 16 ? 4 : 5; }
    uint64_t coded() const { // sub-blocks
        uint64_t places = 0;
        for (int i = 0; i < n * n; ++i)
            if (levels[i]) places |= uint64_t{1} << (i % n / 4 + i / n / 4 * 8);
        return places;
    }
};

struct scaling_lists {
    uint8_t factors[4][6][64], dc[4][6];

    scaling_lists() {
        for (auto& size : factors)
            for (auto& matrix : size)
                for (auto& factor : matrix) factor = uint8_t(1 + random_up_to(254));
        for (auto& size : dc)
            for (auto& factor : size) factor = uint8_t(1 + random_up_to(254));
    }
    int factor(const transform_block& b, int x, int y) const {
        const int size = b.log2_size() - 2, matrix = b.n == 32 ? !b.intra : b.c_idx + (b.intra ? 0 : 3);
        if (b.n > 8 && x == 0 && y == 0) return dc[size][matrix];
        return b.n == 4 ? factors[0][matrix][4 * y + x]
                        : factors[size][matrix][y * 8 / b.n * 8 + x * 8 / b.n];
    }
};

std::vector<int64_t> expected_residual(const transform_block& b, const scaling_lists& lists) {
    const int n = b.n, depth_shift = 20 - b.depth, scale_shift = b.depth + b.log2_size() - 5;
    std::vector<int64_t> block(n * n), columns(n * n), residual(n * n);
    for (int i = 0; i < n * n; ++i) {
        const int64_t m = b.lists ? lists.factor(b, i % n, i / n) : 16;
        constexpr int level_scale[] = {40, 45, 51, 57, 64, 72};
        const int64_t scaled = b.levels[i] * m * (level_scale[b.qp % 6] << b.qp / 6);
        block[i] = std::clamp<int64_t>((scaled + (1 << (scale_shift - 1))) >> scale_shift, -32768, 32767);
    }
    if (b.skip) {
        for (int i = 0; i < n * n; ++i)
            residual[i] = (block[i] * 128 + (1 << (depth_shift - 1))) >> depth_shift;
        return residual;
    }
    static constexpr int dst[4][4] = {
        {29, 55, 74, 84}, {74, 74, 0, -74}, {84, -29, -74, 55}, {55, -84, 74, -29}};
    std::vector<int> matrix(n * n);
    for (int i = 0; i < n * n; ++i)
        matrix[i] = n == 4 && b.intra && b.c_idx == 0 ? dst[i / n][i % n] : cosine(n, i / n, i % n);
    for (int y = 0; y < n; ++y)
        for (int x = 0; x < n; ++x) {
            int64_t sum = 64;
            for (int k = 0; k < n; ++k) sum += matrix[k * n + y] * block[k * n + x];
            columns[y * n + x] = std::clamp<int64_t>(sum >> 7, -32768, 32767);
        }
    for (int y = 0; y < n; ++y)
        for (int x = 0; x < n; ++x) {
            int64_t sum = 1 << (depth_shift - 1);
            for (int k = 0; k < n; ++k) sum += matrix[k * n + x] * columns[y * n + k];
            residual[y * n + x] = sum >> depth_shift;
        }
    return residual;
}

enum class way { complete, dc_only, lossless };

// Reconstructs a block inside a plane and expects prediction + residual there, and no change elsewhere.
template <class Residual>
void check(const transform_block& b, const scaling_lists& lists, const Residual& residual, way way) {
    constexpr uint16_t stride = 37;
    auto run = [&]<class Sample>(Sample) {
        const int max = (1 << b.depth) - 1;
        std::vector<Sample> got(stride * 34);
        for (auto& sample : got) sample = Sample(random_up_to(max));
        auto want = got;
        for (int i = 0; i < b.n * b.n; ++i) {
            Sample& sample = want[stride + 2 + i / b.n * stride + i % b.n];
            sample = Sample(std::clamp<int64_t>(sample + residual[i], 0, max));
        }
        residual_reconstruct({.levels = b.levels.data(),
                              .coded = b.coded(),
                              .dst = got.data() + stride + 2,
                              .stride = stride,
                              .log2_size = uint8_t(b.log2_size()),
                              .component = uint8_t(b.c_idx),
                              .bit_depth = uint8_t(b.depth),
                              .qp = uint8_t(b.qp),
                              .intra = b.intra,
                              .dc_only = way == way::dc_only,
                              .transform_skip = b.skip,
                              .lossless = way == way::lossless},
                             {lists.factors, lists.dc, b.lists});
        ASSERT_EQ(got, want) << "way " << int(way) << ", " << b.depth << " bits, size " << b.n << ", cIdx "
                             << b.c_idx << ", qP " << b.qp << ", intra " << b.intra << ", transform skip "
                             << b.skip << ", lists " << b.lists;
    };
    b.depth == 8 ? run(uint8_t()) : run(uint16_t());
}

enum level_pattern { corner, full, extreme, dc_only, large_dc_only, patterns };

std::vector<int16_t> random_levels(int n, int pattern) {
    std::vector<int16_t> levels(n * n);
    for (int i = 0; i < n * n; ++i) {
        if (pattern == corner && (i / n > random_up_to(n) || i % n > random_up_to(n / 2))) continue;
        if (pattern >= dc_only && i > 0) break;
        levels[i] = int16_t(pattern == extreme ? (random_bits() & 1 ? 32767 : -32768)
                            : pattern == full || pattern == large_dc_only ? int(random_bits())
                                                                          : random_up_to(80) - 40);
    }
    return levels;
}

void check_reconstruction(int depth) {
    for (int variant = 0; variant < 4 * 3 * 2 * 2 * 2 * patterns; ++variant)
        for (int repeat = 0; repeat < 4; ++repeat) {
            transform_block b{.depth = depth,
                              .n = 4 << variant % 4,
                              .c_idx = variant / 4 % 3,
                              .qp = random_up_to(51 + 6 * (depth - 8)),
                              .intra = variant / 12 % 2 == 1,
                              .skip = variant / 24 % 2 == 1,
                              .lists = variant / 48 % 2 == 1,
                              .levels = {}};
            if (b.n == 32) b.c_idx = 0; // 4:2:0 has no 32x32 chroma blocks
            const int pattern = variant / 96;
            b.levels = random_levels(b.n, pattern);

            const scaling_lists lists;
            const auto residual = expected_residual(b, lists);
            ASSERT_NO_FATAL_FAILURE(check(b, lists, residual, way::complete));
            if (pattern >= dc_only) {
                ASSERT_NO_FATAL_FAILURE(check(b, lists, residual, way::dc_only));
            }
        }
}

void check_lossless(int depth) {
    for (int size = 0; size < 4; ++size)
        for (int pattern = 0; pattern < patterns; ++pattern) {
            transform_block b{.depth = depth, .n = 4 << size, .levels = random_levels(4 << size, pattern)};
            ASSERT_NO_FATAL_FAILURE(check(b, {}, b.levels, way::lossless));
        }
}

class ResidualKernels : public testing::TestWithParam<int> {
protected:
    static void with_every_kernel(void (*check)(int depth)) {
        with_every_set(residual_kernels, &residual_kernels_sse2, nullptr, &residual_kernels_avx2,
                       [check] { check(GetParam()); });
    }
};

TEST_P(ResidualKernels, ReconstructAsTheStandardSays) { with_every_kernel(check_reconstruction); }
TEST_P(ResidualKernels, AddLosslessLevelsUnchanged) { with_every_kernel(check_lossless); }

INSTANTIATE_TEST_SUITE_P(BitDepths, ResidualKernels, testing::Range(8, 15));

} // namespace
} // namespace dec_hevc_core
