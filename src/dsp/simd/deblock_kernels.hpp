#pragma once

#include "dsp/simd/lanes.hpp"
#include "filter/deblock_kernels.hpp"

// Compiled for SSE2 only: SSSE3 and AVX2 run them no faster.
//
// A register holds the samples at one distance from the edge: lines 0 to 3 of the P side, then those of the
// Q side. So one formula serves both sides.

namespace dec_hevc_core::SIMD_SET {

using hevc::decoder::Filter::deblock_luma_kernel;
using hevc::decoder::Filter::deblock_luma_table;
using hevc::decoder::Filter::p_side;
using hevc::decoder::Filter::q_side;

SIMD_INLINE __m128i subtract(__m128i a, __m128i b) { return _mm_sub_epi16(a, b); }
SIMD_INLINE __m128i magnitude(__m128i v) { return _mm_max_epi16(v, subtract(_mm_setzero_si128(), v)); }
// v, but no further than `distance` from `middle`
SIMD_INLINE __m128i near(__m128i v, __m128i middle, __m128i distance) {
    return _mm_min_epi16(_mm_max_epi16(v, subtract(middle, distance)), add(middle, distance));
}
SIMD_INLINE __m128i other_side(__m128i v) { return _mm_shuffle_epi32(v, 0x4E); }
SIMD_INLINE __m128i choose(__m128i mask, __m128i a, __m128i b) {
    return _mm_or_si128(_mm_and_si128(mask, a), _mm_andnot_si128(mask, b));
}
// all ones in the lanes of the sides that are true
SIMD_INLINE __m128i sides_mask(bool p, bool q) { return _mm_set_epi64x(-int64_t{q}, -int64_t{p}); }

// One half of a and one half of b: 0 the low, 1 the high one.
template <int HalfOfA, int HalfOfB> SIMD_INLINE __m128i join(__m128i a, __m128i b) {
    return _mm_castpd_si128(_mm_shuffle_pd(_mm_castsi128_pd(a), _mm_castsi128_pd(b), HalfOfA | HalfOfB << 1));
}

// The eight samples of four lines, as columns side by side, and back.
template <class Sample> SIMD_INLINE void load_lines(const Sample* q0, ptrdiff_t stride, __m128i (&x)[4]) {
    const Sample* s = q0 - 4;
    const __m128i r0 = load<8>(s), r1 = load<8>(s + stride), r2 = load<8>(s + 2 * stride),
                  r3 = load<8>(s + 3 * stride);
    const __m128i p01 = interleave_low(r0, r1), p23 = interleave_low(r2, r3), q01 = interleave_high(r0, r1),
                  q23 = interleave_high(r2, r3);
    const __m128i p3_p2 = _mm_unpacklo_epi32(p01, p23), p1_p0 = _mm_unpackhi_epi32(p01, p23),
                  q0_q1 = _mm_unpacklo_epi32(q01, q23), q2_q3 = _mm_unpackhi_epi32(q01, q23);
    x[0] = join<1, 0>(p1_p0, q0_q1);
    x[1] = join<0, 1>(p1_p0, q0_q1);
    x[2] = join<1, 0>(p3_p2, q2_q3);
    x[3] = join<0, 1>(p3_p2, q2_q3);
}
template <class Sample> SIMD_INLINE void store_lines(Sample* q0, ptrdiff_t stride, const __m128i (&x)[4]) {
    const __m128i p3_p2 = interleave_low(x[3], x[2]), p1_p0 = interleave_low(x[1], x[0]),
                  q0_q1 = interleave_high(x[0], x[1]), q2_q3 = interleave_high(x[2], x[3]);
    const __m128i p01 = _mm_unpacklo_epi32(p3_p2, p1_p0), p23 = _mm_unpackhi_epi32(p3_p2, p1_p0),
                  q01 = _mm_unpacklo_epi32(q0_q1, q2_q3), q23 = _mm_unpackhi_epi32(q0_q1, q2_q3);
    Sample* s = q0 - 4;
    store<8>(s, _mm_unpacklo_epi64(p01, q01));
    store<8>(s + stride, _mm_unpackhi_epi64(p01, q01));
    store<8>(s + 2 * stride, _mm_unpacklo_epi64(p23, q23));
    store<8>(s + 3 * stride, _mm_unpackhi_epi64(p23, q23));
}

// 8.7.2.5.3, 8.7.2.5.6 and 8.7.2.5.7. Up to 11 bits every sum fits 16 signed bits.
template <class Sample, bool Horizontal, unsigned Sides>
SIMD_INLINE void deblock_luma(Sample* q0, ptrdiff_t stride, int tc, int beta, int depth) {
    beta <<= depth - 8;
    tc <<= depth - 8;
    __m128i x[4];
    if constexpr (Horizontal)
        for (int i = 0; i < 4; i++)
            x[i] = _mm_unpacklo_epi64(load<4>(q0 - (i + 1) * stride), load<4>(q0 + i * stride));
    else
        load_lines(q0, stride, x);

    const auto line = [](__m128i v, auto n) SIMD_INLINE_LAMBDA { return _mm_extract_epi16(v, n); };
    constexpr constant<0> first{};
    constexpr constant<3> last{};
    const __m128i bend = magnitude(add(subtract(x[2], add(x[1], x[1])), x[0])),
                  bends = add(bend, other_side(bend));
    const int d0 = line(bends, first), d3 = line(bends, last);
    if (d0 + d3 >= beta) return;

    const __m128i across = other_side(x[0]), step = magnitude(subtract(x[0], across));
    const __m128i slope = magnitude(subtract(x[3], x[0])), slopes = add(slope, other_side(slope));
    const auto flat = [&](auto l, int d) SIMD_INLINE_LAMBDA {
        return 2 * d < beta >> 2 && line(slopes, l) < beta >> 3 && line(step, l) < (5 * tc + 1) >> 1;
    };
    __m128i y[4] = {x[0], x[1], x[2], x[3]};
    const bool strong = flat(first, d0) && flat(last, d3);
    if (strong) {
        const __m128i reach = all<8>(2 * tc), inner = add(x[0], across), sum = add(add(inner, x[1]), x[2]);
        const __m128i sum4 = add(sum, all<8>(4));
        y[0] = near(shift_right(add(add(sum4, inner), add(x[1], other_side(x[1]))), 3), x[0], reach);
        y[1] = near(shift_right(add(sum, all<8>(2)), 2), x[1], reach);
        y[2] = near(shift_right(add(sum4, shift_left(add(x[3], x[2]), 1)), 3), x[2], reach);
    } else {
        // (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4 on the P side and its opposite on the Q side
        const __m128i gap = subtract(across, x[0]),
                      third = subtract(add(gap, shift_left(gap, 1)), subtract(other_side(x[1]), x[1]));
        const __m128i rounded = shift_right(add(add(third, shift_left(third, 1)), all<8>(8)), 4);
        const __m128i both = _mm_unpacklo_epi64(rounded, subtract(_mm_setzero_si128(), rounded));
        const __m128i changed = _mm_cmpgt_epi16(all<8>(10 * tc), magnitude(both));
        const __m128i zero = _mm_setzero_si128(), max = all<8>((1 << depth) - 1);
        const __m128i delta = near(both, zero, all<8>(tc));
        y[0] = choose(changed, clip(add(x[0], delta), max), x[0]);

        const int threshold = (beta + (beta >> 1)) >> 3;
        const __m128i second = sides_mask(line(bend, first) + line(bend, last) < threshold,
                                          line(bend, constant<4>{}) + line(bend, constant<7>{}) < threshold);
        const __m128i middle = subtract(_mm_avg_epu16(x[2], x[0]), x[1]);
        const __m128i small = near(shift_right(add(middle, delta), 1), zero, all<8>(tc >> 1));
        y[1] = choose(_mm_and_si128(changed, second), clip(add(x[1], small), max), x[1]);
    }

    if constexpr (Horizontal) {
        for (int i = 0; i < (strong ? 3 : 2); i++) {
            if constexpr (Sides & p_side) store<4>(q0 - (i + 1) * stride, y[i]);
            if constexpr (Sides & q_side) store<4>(q0 + i * stride, other_side(y[i]));
        }
    } else {
        if constexpr (Sides != (p_side | q_side)) {
            const __m128i may_change = sides_mask(Sides & p_side, Sides & q_side);
            for (int i = 0; i < 3; i++) y[i] = choose(may_change, y[i], x[i]);
        }
        store_lines(q0, stride, y);
    }
}

// ---- Table slots

template <unsigned Depth, bool Horizontal, unsigned Sides>
void deblock_luma_segment(void* q0, ptrdiff_t stride, int tc, int beta) {
    deblock_luma<sample_of<Depth>, Horizontal, Sides>(static_cast<sample_of<Depth>*>(q0), stride, tc, beta,
                                                      Depth);
}

inline constexpr auto deblock_luma_segments =
    make_table<deblock_luma_table>([](auto horizontal, auto row, auto sides) -> deblock_luma_kernel {
        if constexpr (sides == 0 || row > 3)
            return nullptr;
        else
            return &deblock_luma_segment<8 + row, horizontal == 1, sides>;
    });

} // namespace dec_hevc_core::SIMD_SET
