#include "every_set.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

// Every filter kernel that an instruction set brings, against the portable one of its slot: the same samples
// and deltas in all that they can reach.
namespace dec_hevc_core {
namespace {

std::mt19937 random_bits(5);
int pick(int from, int to) { return from + int(random_bits() % unsigned(to - from + 1)); }

constexpr ptrdiff_t stride = 64;

// Samples around some level: nearly flat, busy, or only the ends of the range.
template <class Sample> std::vector<Sample> random_samples(int depth) {
    const int max = (1 << depth) - 1, level = pick(0, max), noise = 1 << pick(0, depth);
    const bool extreme = pick(0, 7) == 0;
    std::vector<Sample> samples(stride * stride);
    for (Sample& s : samples)
        s = Sample(extreme ? pick(0, 1) * max : std::clamp(level + pick(-noise, noise) / 2, 0, max));
    return samples;
}

luma_segment random_segment(const luma_segment*) {
    const auto tc = uint8_t(pick(0, 24));
    const auto limit = [&] { return pick(0, 3) ? tc : uint8_t{0}; };
    return {uint8_t(pick(0, 64)), tc, limit(), limit()};
}
chroma_segment random_segment(const chroma_segment*) {
    const luma_segment s = random_segment(static_cast<const luma_segment*>(nullptr));
    return {s.tc_p, s.tc_q};
}

template <class Sample, class Segment>
void compare_deblocking(void (*portable)(void*, ptrdiff_t, const Segment*, uint32_t),
                        void (*faster)(void*, ptrdiff_t, const Segment*, uint32_t), int depth) {
    int changed = 0;
    for (int n = 0; n < 2000; ++n) {
        auto want = random_samples<Sample>(depth);
        const auto before = want;
        auto got = want;
        std::array<Segment, 8> segments;
        for (Segment& s : segments) s = random_segment(&s);
        const auto active = uint32_t(pick(0, 255));
        portable(want.data() + 8 * stride + 8, stride, segments.data(), active);
        faster(got.data() + 8 * stride + 8, stride, segments.data(), active);
        ASSERT_EQ(got, want) << "segments " << active;
        changed += want != before;
    }
    EXPECT_GT(changed, 200);
}

template <class Table> void check_edges(const char* plane, const Table& portable, const Table& set) {
    for_each_slot(portable, set, [plane](auto slower, auto faster, int direction, int row) {
        SCOPED_TRACE(testing::Message() << (direction == horizontal_edges ? "horizontal" : "vertical")
                                        << " edge of " << plane << ", " << 8 + row << " bits");
        row == 0 ? compare_deblocking<uint8_t>(slower, faster, 8)
                 : compare_deblocking<uint16_t>(slower, faster, 8 + row);
    });
}

void check_deblocking(const deblock_kernel_tables& set) {
    check_edges("luma", deblock_kernels.luma, set.luma);
    check_edges("chroma", deblock_kernels.chroma, set.chroma);
}

template <class Sample>
void compare_sao(sao_kernel<Sample> portable, sao_kernel<Sample> faster, int type, int depth, bool fused) {
    for (int n = 0; n < 2000; ++n) {
        auto want = random_samples<Sample>(depth);
        auto got = want;
        const int largest = (1 << (std::min(depth, 10) - 5)) - 1, scale = depth - std::min(depth, 10);
        std::vector<sao_delta<Sample>> want_deltas(stride * stride);
        for (auto& d : want_deltas) d = sao_delta<Sample>(pick(-largest, largest) * (1 << scale));
        auto got_deltas = want_deltas;

        sao_params params{sao_type(sao_band + type), uint8_t(pick(0, 31)), uint8_t(pick(0, 3)), {}};
        for (int k = 1; k < 5; ++k) params.offset[k] = int16_t(pick(-largest, largest) * (1 << scale));
        const int width = fused ? pick(1, 40) : 2 * pick(1, 20), height = pick(1, 40);
        const ptrdiff_t first = 2 * stride + 2;
        portable({want.data() + first, stride, want_deltas.data() + first, stride}, params, width, height);
        faster({got.data() + first, stride, got_deltas.data() + first, stride}, params, width, height);
        for (int row = 0; fused && row < height; ++row) { // these may write behind the last column
            const ptrdiff_t end = first + row * stride + width;
            std::copy_n(&want_deltas[end], 15, &got_deltas[end]);
        }
        ASSERT_EQ(got_deltas, want_deltas) << width << " x " << height;
        ASSERT_EQ(got, want) << width << " x " << height;
    }
}

void check_sao(const sao_kernel_tables& set) {
    const auto check = []<class Sample>(sao_kernel<Sample> portable, sao_kernel<Sample> faster, int type,
                                        int row, int kind) {
        SCOPED_TRACE(testing::Message() << (type ? "edge" : "band") << " offset, " << 8 + row << " bits, "
                                        << (kind == sao_fused ? "fused" : "plain"));
        compare_sao<Sample>(portable, faster, type, 8 + row, kind == sao_fused);
    };
    for_each_slot(sao_kernels.samples_8, set.samples_8, check);
    for_each_slot(sao_kernels.samples_16, set.samples_16, check);
}

TEST(FilterSimd, Sse2DeblocksLikePortableKernels) { check_deblocking(deblock_kernels_sse2); }

TEST(FilterSimd, Avx2DeblocksLikePortableKernels) {
    if (!cpu_avx2_usable()) GTEST_SKIP() << "no AVX2";
    check_deblocking(deblock_kernels_avx2);
}

TEST(FilterSimd, Ssse3FindsOffsetsLikePortableKernels) {
    if (!cpu_feature_enabled(cpu_ssse3)) GTEST_SKIP() << "no SSSE3";
    check_sao(sao_kernels_ssse3);
}

TEST(FilterSimd, Avx2FindsOffsetsLikePortableKernels) {
    if (!cpu_avx2_usable()) GTEST_SKIP() << "no AVX2";
    check_sao(sao_kernels_avx2);
}

} // namespace
} // namespace dec_hevc_core
