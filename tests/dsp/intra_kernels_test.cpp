#include "every_set.hpp"

#include "dsp/intra/intra_modes.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

// The kernels of the tables against the formulas of H.265, clauses 8.4.4.2.3 to 8.4.4.2.6, as they stand
// there.
namespace dec_hevc_core {
namespace {

std::mt19937 random_bits(1);

// p[x][-1] and p[-1][y] around a block; both runs hold the corner at index -1.
struct neighbours {
    std::vector<int> line = std::vector<int>(4 * 32 + 1); // from bottom left over the corner to top right
    int n;

    neighbours(int size, int depth, int pattern) : n(size) {
        for (int& sample : line) {
            const int max = (1 << depth) - 1;
            sample = pattern == 0 ? max : pattern == 1 ? (random_bits() & 1) * max : int(random_bits()) & max;
        }
    }
    int& top(int x) { return line[2 * n + 1 + x]; }
    int& left(int y) { return line[2 * n - 1 - y]; }
};

template <class Sample> struct sample_run {
    std::vector<Sample> samples = std::vector<Sample>(200);
    Sample* data() { return samples.data() + 100; }

    template <class At> sample_run(int first, int last, At at) {
        for (int i = first; i <= last; ++i) data()[i] = Sample(at(i));
    }
};

std::vector<int> expected_prediction(neighbours& p, int mode, bool edge_filters, int depth) {
    const int n = p.n, angle = intra_pred_angle_table[mode];
    std::vector<int> block(n * n);
    auto at = [&](int x, int y) -> int& { return block[y * n + x]; };
    auto clip = [&](int v) { return std::clamp(v, 0, (1 << depth) - 1); };
    if (mode == 0) {
        for (int y = 0; y < n; ++y)
            for (int x = 0; x < n; ++x)
                at(x, y) = ((n - 1 - x) * p.left(y) + (x + 1) * p.top(n) + (n - 1 - y) * p.top(x) +
                            (y + 1) * p.left(n) + n) /
                           (2 * n);
        return block;
    }
    if (mode == 1) {
        int dc = n;
        for (int i = 0; i < n; ++i) dc += p.top(i) + p.left(i);
        dc /= 2 * n;
        std::fill(block.begin(), block.end(), dc);
        if (!edge_filters) return block;
        for (int i = 1; i < n; ++i) {
            at(i, 0) = (p.top(i) + 3 * dc + 2) >> 2;
            at(0, i) = (p.left(i) + 3 * dc + 2) >> 2;
        }
        at(0, 0) = (p.left(0) + 2 * dc + p.top(0) + 2) >> 2;
        return block;
    }
    const bool vertical = mode >= 18;
    auto main = [&](int i) { return vertical ? p.top(i) : p.left(i); };
    auto side = [&](int i) { return vertical ? p.left(i) : p.top(i); };
    auto ref = [&](int x) {
        return x >= 0 ? main(x - 1) : side(-1 + ((x * intra_inv_angle_table[mode - 11] + 128) >> 8));
    };
    for (int k = 0; k < n; ++k)
        for (int i = 0; i < n; ++i) {
            const int index = ((k + 1) * angle) >> 5, fact = ((k + 1) * angle) & 31;
            int value = fact ? ((32 - fact) * ref(i + index + 1) + fact * ref(i + index + 2) + 16) >> 5
                             : ref(i + index + 1);
            if (angle == 0 && i == 0 && edge_filters) value = clip(main(0) + ((side(k) - side(-1)) >> 1));
            (vertical ? at(i, k) : at(k, i)) = value;
        }
    return block;
}

template <class Sample>
void predict(neighbours& p, int mode, bool luma, int depth, Sample* dst, uint16_t stride) {
    const int n = p.n, row = depth - 8, size = n == 4 ? 0 : n == 8 ? 1 : n == 16 ? 2 : 3;
    sample_run<Sample> top(-1, 2 * n - 1, [&](int i) { return p.top(i); });
    sample_run<Sample> left(-1, 2 * n - 1, [&](int i) { return p.left(i); });
    const bool vertical = mode >= 18;
    auto& main = vertical ? top : left;
    if (const int angle = intra_pred_angle_table[mode]; angle < 0)
        for (int x = -1; x > (n * angle) >> 5; x--)
            main.data()[x - 1] =
                (vertical ? left : top).data()[((x * intra_inv_angle_table[mode - 11] + 128) >> 8) - 1];

    if (mode == 0)
        intra_kernels.intra_planar_table[row][size](dst, top.data(), left.data(), stride);
    else if (mode == 1)
        intra_kernels.intra_dc_table[row][size][luma](dst, top.data(), left.data(), stride);
    else if (mode % 16 == 2)
        intra_kernels.intra_diagonal_table[row][size][mode / 16](dst, main.data(), stride);
    else if (mode % 16 != 10)
        intra_kernels.intra_angular_table[row][size][vertical](dst, main.data(), uint8_t(mode), stride);
    else if (luma)
        intra_kernels.intra_hv_filtered_table[row][size][vertical](dst, top.data(), left.data(), stride);
    else
        intra_kernels.intra_hv_table[row][size][vertical](dst, main.data(), stride);
}

template <class Sample> void check_prediction(int depth) {
    constexpr int stride = 40;
    for (int n = 4; n <= 32; n *= 2)
        for (int mode = 0; mode < 35; ++mode)
            for (int pattern = 0; pattern < 6; ++pattern)
                for (bool luma : {false, true}) {
                    neighbours p(n, depth, pattern);
                    std::vector<Sample> got(stride * 34, 77), want = got;
                    // DC is the one table that leaves its edge filter out for 32x32 by itself
                    const auto block = expected_prediction(p, mode, luma && !(mode == 1 && n == 32), depth);
                    for (int i = 0; i < n * n; ++i)
                        want[stride + 3 + i / n * stride + i % n] = Sample(block[i]);
                    predict(p, mode, luma, depth, got.data() + stride + 3, stride);
                    ASSERT_EQ(got, want)
                        << depth << " bits, size " << n << ", mode " << mode << ", luma " << luma;
                }
}

template <class Sample> void check_smoothing(int depth, bool strong) {
    for (int n = strong ? 32 : 8; n <= 32; n *= 2)
        for (int pattern = 0; pattern < 50; ++pattern) {
            neighbours p(n, depth, pattern), want = p;
            for (int i = 1; i < 4 * n; ++i)
                want.line[i] = (p.line[i - 1] + 2 * p.line[i] + p.line[i + 1] + 2) >> 2;
            if (strong)
                for (int i = 0; i < 63; ++i) {
                    want.left(i) = ((63 - i) * p.top(-1) + (i + 1) * p.left(63) + 32) >> 6;
                    want.top(i) = ((63 - i) * p.top(-1) + (i + 1) * p.top(63) + 32) >> 6;
                    want.top(-1) = p.top(-1);
                }
            sample_run<Sample> top(-1, 2 * n - 1, [&](int i) { return p.top(i); });
            sample_run<Sample> left(-1, 2 * n - 1, [&](int i) { return p.left(i); });
            sample_run<Sample> top_out(0, 0, [](int) { return 0; }), left_out = top_out;
            const auto smooth = strong ? intra_kernels.intra_strong_smooth_table[depth - 8]
                                       : intra_kernels.intra_ref_smooth_table[depth - 8][n == 8    ? 0
                                                                                         : n == 16 ? 1
                                                                                                   : 2];
            smooth(top_out.data(), left_out.data(), top.data(), left.data());
            const sample_run<Sample> want_top(-1, 2 * n - 1, [&](int i) { return want.top(i); });
            const sample_run<Sample> want_left(-1, 2 * n - 1, [&](int i) { return want.left(i); });
            ASSERT_EQ(top_out.samples, want_top.samples)
                << depth << " bits, size " << n << ", strong " << strong;
            ASSERT_EQ(left_out.samples, want_left.samples)
                << depth << " bits, size " << n << ", strong " << strong;
        }
}

class IntraKernels : public testing::TestWithParam<int> {
protected:
    static void with_every_kernel(void (*check)(int depth)) {
        with_every_set(intra_kernels, nullptr, &intra_kernels_ssse3, &intra_kernels_avx2,
                       [check] { check(GetParam()); });
    }
};

TEST_P(IntraKernels, PredictAsTheStandardSays) {
    with_every_kernel(
        [](int depth) { depth == 8 ? check_prediction<uint8_t>(8) : check_prediction<uint16_t>(depth); });
}

TEST_P(IntraKernels, SmoothAsTheStandardSays) {
    with_every_kernel([](int depth) {
        for (bool strong : {false, true})
            depth == 8 ? check_smoothing<uint8_t>(8, strong) : check_smoothing<uint16_t>(depth, strong);
    });
}

INSTANTIATE_TEST_SUITE_P(BitDepths, IntraKernels, testing::Range(8, 15));

} // namespace
} // namespace dec_hevc_core
