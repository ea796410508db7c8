#include "filter/deblock_kernels.hpp"

#include "filter/kernel_sets.hpp"
#include "platform/processor.hpp"

#include <algorithm>
#include <cstdlib>

namespace hevc::decoder::Filter {

namespace {

// Sample i of line l: i counts from q0 away from the edge, -1 is p0.
template <class Sample, bool Horizontal> struct segment {
    Sample* q0;
    ptrdiff_t stride;

    Sample& operator()(int l, int i) const { return Horizontal ? q0[l + i * stride] : q0[l * stride + i]; }
    int second_difference(int l, int a, int b, int c) const {
        return std::abs((*this)(l, a) - 2 * (*this)(l, b) + (*this)(l, c));
    }
};

template <class Sample, bool Horizontal>
void deblock_luma(Sample* q0, ptrdiff_t stride, int tc, int beta, int depth, unsigned sides) {
    const segment<Sample, Horizontal> s{q0, stride};
    beta <<= depth - 8;
    tc <<= depth - 8;

    const int dp0 = s.second_difference(0, -3, -2, -1), dq0 = s.second_difference(0, 2, 1, 0);
    const int dp3 = s.second_difference(3, -3, -2, -1), dq3 = s.second_difference(3, 2, 1, 0);
    if (dp0 + dq0 + dp3 + dq3 >= beta) return;

    const auto flat = [&](int l, int d) {
        return std::abs(s(l, -4) - s(l, -1)) + std::abs(s(l, 0) - s(l, 3)) < beta >> 3 && 2 * d < beta >> 2 &&
               std::abs(s(l, -1) - s(l, 0)) < (5 * tc + 1) >> 1;
    };
    const bool strong = flat(0, dp0 + dq0) && flat(3, dp3 + dq3);
    const int side_threshold = (beta + (beta >> 1)) >> 3;
    const bool second_p = dp0 + dp3 < side_threshold, second_q = dq0 + dq3 < side_threshold;
    const int max = (1 << depth) - 1;

    for (int l = 0; l < 4; ++l) {
        const int p3 = s(l, -4), p2 = s(l, -3), p1 = s(l, -2), p0 = s(l, -1);
        const int q_0 = s(l, 0), q1 = s(l, 1), q2 = s(l, 2), q3 = s(l, 3);
        if (strong) {
            const auto near = [&](int old, int value) {
                return static_cast<Sample>(std::clamp(value, old - 2 * tc, old + 2 * tc));
            };
            if (sides & p_side) {
                s(l, -1) = near(p0, (p2 + 2 * p1 + 2 * p0 + 2 * q_0 + q1 + 4) >> 3);
                s(l, -2) = near(p1, (p2 + p1 + p0 + q_0 + 2) >> 2);
                s(l, -3) = near(p2, (2 * p3 + 3 * p2 + p1 + p0 + q_0 + 4) >> 3);
            }
            if (sides & q_side) {
                s(l, 0) = near(q_0, (p1 + 2 * p0 + 2 * q_0 + 2 * q1 + q2 + 4) >> 3);
                s(l, 1) = near(q1, (p0 + q_0 + q1 + q2 + 2) >> 2);
                s(l, 2) = near(q2, (p0 + q_0 + q1 + 3 * q2 + 2 * q3 + 4) >> 3);
            }
            continue;
        }
        int delta = (9 * (q_0 - p0) - 3 * (q1 - p1) + 8) >> 4;
        if (std::abs(delta) >= 10 * tc) continue;
        delta = std::clamp(delta, -tc, tc);
        const auto clip = [&](int value) { return static_cast<Sample>(std::clamp(value, 0, max)); };
        const auto second = [&](int outer, int middle, int inner, int d) {
            return clip(middle +
                        std::clamp((((outer + inner + 1) >> 1) - middle + d) >> 1, -(tc >> 1), tc >> 1));
        };
        if (sides & p_side) {
            s(l, -1) = clip(p0 + delta);
            if (second_p) s(l, -2) = second(p2, p1, p0, delta);
        }
        if (sides & q_side) {
            s(l, 0) = clip(q_0 - delta);
            if (second_q) s(l, 1) = second(q2, q1, q_0, -delta);
        }
    }
}

template <class Sample, bool Horizontal>
void deblock_chroma(Sample* q0, ptrdiff_t stride, int tc, int depth, unsigned sides) {
    const segment<Sample, Horizontal> s{q0, stride};
    tc <<= depth - 8;
    const int max = (1 << depth) - 1;
    for (int l = 0; l < 4; ++l) {
        const int p0 = s(l, -1), q_0 = s(l, 0);
        const int delta = std::clamp(((q_0 - p0) * 4 + s(l, -2) - s(l, 1) + 4) >> 3, -tc, tc);
        if (sides & p_side) s(l, -1) = static_cast<Sample>(std::clamp(p0 + delta, 0, max));
        if (sides & q_side) s(l, 0) = static_cast<Sample>(std::clamp(q_0 - delta, 0, max));
    }
}

// A table entry only adds its constants to the shared body.
template <bool Horizontal, unsigned Depth, unsigned Sides> struct entry {
    using sample = dec_hevc_core::sample_of<Depth>;

    static void luma(void* q0, ptrdiff_t stride, int tc, int beta) {
        deblock_luma<sample, Horizontal>(static_cast<sample*>(q0), stride, tc, beta, Depth, Sides);
    }
    static void chroma(void* q0, ptrdiff_t stride, int tc) {
        deblock_chroma<sample, Horizontal>(static_cast<sample*>(q0), stride, tc, Depth, Sides);
    }
};

} // namespace

constinit deblock_luma_table deblock_luma_kernels = dec_hevc_core::make_table<deblock_luma_table>(
    [](auto horizontal, auto row, auto sides) -> deblock_luma_kernel {
        return sides == 0 ? nullptr : entry<horizontal == 1, 8 + row, sides>::luma;
    });

constinit deblock_chroma_table deblock_chroma_kernels = dec_hevc_core::make_table<deblock_chroma_table>(
    [](auto horizontal, auto row, auto sides) -> deblock_chroma_kernel {
        return sides == 0 ? nullptr : entry<horizontal == 1, 8 + row, sides>::chroma;
    });

void deblock_tables_init() {
    [[maybe_unused]] static const bool once = [] {
        if (cpu_feature_enabled(cpu_sse2))
            dec_hevc_core::overlay(deblock_luma_kernels, deblock_luma_kernels_sse2);
        return true;
    }();
}

} // namespace hevc::decoder::Filter
