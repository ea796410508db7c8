#include "dsp/filter/deblock_tables.hpp"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace dec_hevc_core {

namespace {

// Sample i of line l: i counts from q0 away from the edge, -1 is p0.
template <class Sample, bool Horizontal> struct lines {
    Sample* q0;
    ptrdiff_t stride;

    Sample& operator()(int l, int i) const { return Horizontal ? q0[l + i * stride] : q0[l * stride + i]; }
    int second_difference(int l, int a, int b, int c) const {
        return std::abs((*this)(l, a) - 2 * (*this)(l, b) + (*this)(l, c));
    }
};

template <class Sample, bool Horizontal>
void deblock(const lines<Sample, Horizontal>& s, const luma_segment& segment, int depth) {
    const int scale = depth - 8, max = (1 << depth) - 1;
    const int beta = segment.beta << scale, tc = segment.tc << scale;
    const int tc_p = segment.tc_p << scale, tc_q = segment.tc_q << scale;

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

    for (int l = 0; l < 4; ++l) {
        const int p3 = s(l, -4), p2 = s(l, -3), p1 = s(l, -2), p0 = s(l, -1);
        const int q0 = s(l, 0), q1 = s(l, 1), q2 = s(l, 2), q3 = s(l, 3);
        if (strong) {
            const auto set = [&](int i, int old, int value) {
                const int reach = 2 * (i < 0 ? tc_p : tc_q);
                s(l, i) = Sample(std::clamp(value, old - reach, old + reach));
            };
            set(-1, p0, (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
            set(-2, p1, (p2 + p1 + p0 + q0 + 2) >> 2);
            set(-3, p2, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
            set(0, q0, (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
            set(1, q1, (p0 + q0 + q1 + q2 + 2) >> 2);
            set(2, q2, (p0 + q0 + q1 + 3 * q2 + 2 * q3 + 4) >> 3);
            continue;
        }
        const int delta = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
        if (std::abs(delta) >= 10 * tc) continue;
        const auto add = [&](int i, int old, int d) { s(l, i) = Sample(std::clamp(old + d, 0, max)); };
        const auto second = [](int outer, int middle, int inner, int d, int limit) {
            return std::clamp((((outer + inner + 1) >> 1) - middle + d) >> 1, -limit, limit);
        };
        const int d = std::clamp(delta, -tc, tc);
        add(-1, p0, std::clamp(d, -tc_p, tc_p));
        add(0, q0, std::clamp(-d, -tc_q, tc_q));
        if (second_p) add(-2, p1, second(p2, p1, p0, d, tc_p >> 1));
        if (second_q) add(1, q1, second(q2, q1, q0, -d, tc_q >> 1));
    }
}

template <class Sample, bool Horizontal>
void deblock(const lines<Sample, Horizontal>& s, const chroma_segment& segment, int depth) {
    const int tc_p = segment.tc_p << (depth - 8), tc_q = segment.tc_q << (depth - 8), max = (1 << depth) - 1;
    for (int l = 0; l < 4; ++l) {
        const int p0 = s(l, -1), q0 = s(l, 0), delta = ((q0 - p0) * 4 + s(l, -2) - s(l, 1) + 4) >> 3;
        s(l, -1) = Sample(std::clamp(p0 + std::clamp(delta, -tc_p, tc_p), 0, max));
        s(l, 0) = Sample(std::clamp(q0 - std::clamp(delta, -tc_q, tc_q), 0, max));
    }
}

template <unsigned Depth, bool Horizontal, class Segment>
void deblock_edge(void* sample, ptrdiff_t stride, const Segment* segments, uint32_t active) {
    using Sample = sample_of<Depth>;
    for (; active; active &= active - 1) {
        const int k = std::countr_zero(active);
        Sample* const q0 = static_cast<Sample*>(sample) + 4 * k * (Horizontal ? 1 : stride);
        deblock(lines<Sample, Horizontal>{q0, stride}, segments[k], Depth);
    }
}

} // namespace

constinit deblock_kernel_tables deblock_kernels = {
    .luma = slots([](auto direction, auto row) -> deblock_luma_kernel {
        return deblock_edge<8 + row, direction == horizontal_edges>;
    }),
    .chroma = slots([](auto direction, auto row) -> deblock_chroma_kernel {
        return deblock_edge<8 + row, direction == horizontal_edges>;
    }),
};

} // namespace dec_hevc_core
