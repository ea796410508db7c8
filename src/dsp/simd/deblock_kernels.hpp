// 128 bits hold the samples of one segment at one distance from the edge: lines 0 to 3 of the P side, then
// those of the Q side. So one formula serves both sides. The wide registers of AVX2 take two segments at
// once.
#pragma once

#include "dsp/filter/deblock_tables.hpp"
#include "dsp/simd/lanes.hpp"

namespace dec_hevc_core::SIMD_SET {

// ---- Arithmetic, and moves inside of 128 bits

SIMD_INLINE __m128i magnitude(__m128i v) { return higher(v, subtract(_mm_setzero_si128(), v)); }
SIMD_INLINE __m128i choose(__m128i mask, __m128i a, __m128i b) {
    return _mm_or_si128(_mm_and_si128(mask, a), _mm_andnot_si128(mask, b));
}
SIMD_INLINE unsigned mask_bits(__m128i mask) { return unsigned(_mm_movemask_epi8(mask)); }
SIMD_INLINE __m128i other_side(__m128i v) { return _mm_shuffle_epi32(v, 0x4E); }
// Line 0 (3) of each side, in all lanes of the side.
template <int Line> SIMD_INLINE __m128i line(__m128i v) {
    return _mm_shufflehi_epi16(_mm_shufflelo_epi16(v, 0x55 * Line), 0x55 * Line);
}
// One half of a and one half of b: 0 the low, 1 the high one.
template <int HalfOfA, int HalfOfB> SIMD_INLINE __m128i join(__m128i a, __m128i b) {
    return _mm_castpd_si128(_mm_shuffle_pd(_mm_castsi128_pd(a), _mm_castsi128_pd(b), HalfOfA | HalfOfB << 1));
}

#ifdef __AVX2__
SIMD_INLINE __m256i magnitude(__m256i v) { return _mm256_abs_epi16(v); }
SIMD_INLINE __m256i choose(__m256i mask, __m256i a, __m256i b) { return _mm256_blendv_epi8(b, a, mask); }
SIMD_INLINE unsigned mask_bits(__m256i mask) { return unsigned(_mm256_movemask_epi8(mask)); }
SIMD_INLINE __m256i other_side(__m256i v) { return _mm256_shuffle_epi32(v, 0x4E); }
template <int Line> SIMD_INLINE __m256i line(__m256i v) {
    constexpr int64_t p = 0x0100010001000100 + 0x0202020202020202 * Line, q = p + 0x0808080808080808;
    return look_up8(v, _mm256_setr_epi64x(p, q, p, q));
}
template <int HalfOfA, int HalfOfB> SIMD_INLINE __m256i join(__m256i a, __m256i b) {
    constexpr int halves = HalfOfA | HalfOfB << 1;
    return _mm256_castpd_si256(
        _mm256_shuffle_pd(_mm256_castsi256_pd(a), _mm256_castsi256_pd(b), halves | halves << 2));
}
#endif

// v, but no further than `distance` from `middle`
SIMD_INLINE auto near(auto v, auto middle, auto distance) {
    return lower(higher(v, subtract(middle, distance)), add(middle, distance));
}

// Two places in memory for the halves of a register.
SIMD_INLINE __m128i load_halves(const void* low, const void* high) {
    return _mm_castps_si128(
        _mm_loadh_pi(_mm_castsi128_ps(load_bytes<8>(low)), static_cast<const __m64*>(high)));
}
SIMD_INLINE void store_halves(void* low, void* high, __m128i v) {
    store_bytes<8>(low, v);
    _mm_storeh_pi(static_cast<__m64*>(high), _mm_castsi128_ps(v));
}

// ---- Samples and thresholds; N is 8 for one segment and 16 for two

// x[i] gets the samples at distance i from the edge: up to `end` at least, and before it they are stored.
template <int N, bool Horizontal> struct segment_samples;

template <> struct segment_samples<8, true> {
    template <class Sample>
    static SIMD_INLINE void load(const Sample* q0, ptrdiff_t stride, __m128i (&x)[4], int end) {
        SIMD_UNROLL
        for (int i = 0; i < end; ++i)
            x[i] = join<0, 0>(SIMD_SET::load<4>(q0 - (i + 1) * stride), SIMD_SET::load<4>(q0 + i * stride));
    }
    template <class Sample>
    static SIMD_INLINE void store(Sample* q0, ptrdiff_t stride, const __m128i (&x)[4], int end) {
        SIMD_UNROLL
        for (int i = 0; i < end; ++i) {
            SIMD_SET::store<4>(q0 - (i + 1) * stride, x[i]);
            SIMD_SET::store<4>(q0 + i * stride, other_side(x[i]));
        }
    }
};

// A vertical edge: rows of eight samples are transposed inside of 128 bits.
template <int N> struct segment_samples<N, false> {
    using rows = lanes<N>;

    template <class Sample>
    static SIMD_INLINE rows load_row(const Sample* s, [[maybe_unused]] ptrdiff_t stride) {
        if constexpr (N == 8) return SIMD_SET::load<8>(s);
#ifdef __AVX2__
        else if constexpr (sizeof(Sample) == 1)
            return _mm256_cvtepu8_epi16(load_halves(s, s + 4 * stride));
        else
            return _mm256_inserti128_si256(_mm256_castsi128_si256(load_bytes<16>(s)),
                                           load_bytes<16>(s + 4 * stride), 1);
#endif
    }
    // Rows a and b, in this order in the halves of each 128 bits.
    template <class Sample> static SIMD_INLINE void store_rows(Sample* s, ptrdiff_t stride, rows a, rows b) {
        if constexpr (N == 8) {
            SIMD_SET::store<8>(s, a);
            SIMD_SET::store<8>(s + stride, b);
        }
#ifdef __AVX2__
        else if constexpr (sizeof(Sample) == 1) {
            const __m256i bytes = pack8(a, b);
            const __m128i low = _mm256_castsi256_si128(bytes), high = _mm256_extracti128_si256(bytes, 1);
            store_halves(s, s + stride, low);
            store_halves(s + 4 * stride, s + 5 * stride, high);
        } else {
            store_bytes<16>(s, _mm256_castsi256_si128(a));
            store_bytes<16>(s + stride, _mm256_castsi256_si128(b));
            store_bytes<16>(s + 4 * stride, _mm256_extracti128_si256(a, 1));
            store_bytes<16>(s + 5 * stride, _mm256_extracti128_si256(b, 1));
        }
#endif
    }

    template <class Sample>
    static SIMD_INLINE void load(const Sample* q0, ptrdiff_t stride, rows (&x)[4], int) {
        const Sample* s = q0 - 4;
        const rows r0 = load_row(s, stride), r1 = load_row(s + stride, stride),
                   r2 = load_row(s + 2 * stride, stride), r3 = load_row(s + 3 * stride, stride);
        const rows p01 = interleave_low(r0, r1), p23 = interleave_low(r2, r3), q01 = interleave_high(r0, r1),
                   q23 = interleave_high(r2, r3);
        const rows p3_p2 = interleave_low32(p01, p23), p1_p0 = interleave_high32(p01, p23),
                   q0_q1 = interleave_low32(q01, q23), q2_q3 = interleave_high32(q01, q23);
        x[0] = join<1, 0>(p1_p0, q0_q1);
        x[1] = join<0, 1>(p1_p0, q0_q1);
        x[2] = join<1, 0>(p3_p2, q2_q3);
        x[3] = join<0, 1>(p3_p2, q2_q3);
    }
    template <class Sample>
    static SIMD_INLINE void store(Sample* q0, ptrdiff_t stride, const rows (&x)[4], int) {
        const rows p3_p2 = interleave_low(x[3], x[2]), p1_p0 = interleave_low(x[1], x[0]),
                   q0_q1 = interleave_high(x[0], x[1]), q2_q3 = interleave_high(x[2], x[3]);
        const rows p01 = interleave_low32(p3_p2, p1_p0), p23 = interleave_high32(p3_p2, p1_p0),
                   q01 = interleave_low32(q0_q1, q2_q3), q23 = interleave_high32(q0_q1, q2_q3);
        Sample* s = q0 - 4;
        store_rows(s, stride, join<0, 0>(p01, q01), join<1, 1>(p01, q01));
        store_rows(s + 2 * stride, stride, join<0, 0>(p23, q23), join<1, 1>(p23, q23));
    }
};

#ifdef __AVX2__
template <> struct segment_samples<16, true> {
    // Eight samples of the P side and eight of the Q side: their inner quarters change places.
    static SIMD_INLINE __m256i swap(__m256i v) { return _mm256_permute4x64_epi64(v, 0xD8); }

    static SIMD_INLINE __m256i load(const uint8_t* p, const uint8_t* q) {
        return _mm256_cvtepu8_epi16(interleave_low32(load_bytes<8>(p), load_bytes<8>(q)));
    }
    static SIMD_INLINE __m256i load(const uint16_t* p, const uint16_t* q) {
        return swap(_mm256_inserti128_si256(_mm256_castsi128_si256(load_bytes<16>(p)), load_bytes<16>(q), 1));
    }
    template <class Sample>
    static SIMD_INLINE void load(const Sample* q0, ptrdiff_t stride, __m256i (&x)[4], int end) {
        SIMD_UNROLL
        for (int i = 0; i < end; ++i) x[i] = load(q0 - (i + 1) * stride, q0 + i * stride);
    }
    template <class Sample>
    static SIMD_INLINE void store(Sample* q0, ptrdiff_t stride, const __m256i (&x)[4], int end) {
        SIMD_UNROLL
        for (int i = 0; i < end; ++i) {
            const __m256i sides = swap(x[i]);
            SIMD_SET::store<8>(q0 - (i + 1) * stride, _mm256_castsi256_si128(sides));
            SIMD_SET::store<8>(q0 + i * stride, _mm256_extracti128_si256(sides, 1));
        }
    }
};
#endif

// Byte p of each segment's thresholds in the lanes of its P side, byte q in those of its Q side.
template <int N, class Segment>
SIMD_INLINE lanes<N> spread(const Segment* segments, int p, int q, int scale) {
#ifdef __AVX2__
    // Numbers for look_up8: a byte of the segment in the lower half of each lane, 0 in the upper one.
    const int64_t to_p = 0xFF00FF00FF00FF00 + 0x0001000100010001 * p,
                  to_q = 0xFF00FF00FF00FF00 + 0x0001000100010001 * q,
                  next = 0x0001000100010001 * int64_t(sizeof(Segment));
    if constexpr (N == 8)
        return shift_left(look_up8(load_bytes<sizeof(Segment)>(segments), _mm_set_epi64x(to_q, to_p)), scale);
    else
        return shift_left(look_up8(_mm256_broadcastsi128_si256(load_bytes<2 * sizeof(Segment)>(segments)),
                                   _mm256_setr_epi64x(to_p, to_q, to_p + next, to_q + next)),
                          scale);
#else
    const auto* const bytes = reinterpret_cast<const uint8_t*>(segments);
    return join<0, 0>(all<8>(bytes[p] << scale), all<8>(bytes[q] << scale));
#endif
}

// ---- The filter (8.7.2.5.3, 8.7.2.5.6 and 8.7.2.5.7). Up to 11 bits every sum fits 16 bits.

template <int N, bool Horizontal, class Sample>
SIMD_INLINE void deblock(Sample* q0, ptrdiff_t stride, const luma_segment* segments, int depth) {
    using samples = segment_samples<N, Horizontal>;
    lanes<N> x[4];
    samples::load(q0, stride, x, 4);
    const lanes<N> beta = spread<N>(segments, 0, 0, depth - 8), tc = spread<N>(segments, 1, 1, depth - 8),
                   limit = spread<N>(segments, 2, 3, depth - 8);

    const lanes<N> bend = magnitude(add(subtract(x[2], add(x[1], x[1])), x[0])),
                   bends = add(bend, other_side(bend));
    const lanes<N> filtered = greater(beta, add(line<0>(bends), line<3>(bends)));
    if (mask_bits(filtered) == 0) return;

    const lanes<N> across = other_side(x[0]), step = magnitude(subtract(x[0], across));
    const lanes<N> slope = magnitude(subtract(x[3], x[0])), slopes = add(slope, other_side(slope));
    const lanes<N> tc5 = multiply(tc, all<N>(5));
    const lanes<N> flat =
        both(both(greater(shift_right(beta, 2), add(bends, bends)), greater(shift_right(beta, 3), slopes)),
             greater(tc5, add(step, step)));
    const lanes<N> strong = both(filtered, both(line<0>(flat), line<3>(flat)));

    // Samples of 8 bits are clipped when they are stored.
    const auto clipped = [depth](lanes<N> v) SIMD_INLINE_LAMBDA {
        return sizeof(Sample) == 1 ? v : clip(v, all<N>((1 << depth) - 1));
    };
    lanes<N> y[4] = {x[0], x[1], x[2], x[3]};
    if (mask_bits(strong) != mask_bits(filtered)) {
        // (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4 on the P side and its opposite on the Q side
        const lanes<N> gap = subtract(across, x[0]),
                       third = subtract(add(gap, shift_left(gap, 1)), subtract(other_side(x[1]), x[1]));
        const lanes<N> rounded = shift_right(add(add(third, shift_left(third, 1)), all<N>(8)), 4);
        const lanes<N> zero = all<N>(0), delta = join<0, 0>(rounded, subtract(zero, rounded));
        const lanes<N> changed = both(filtered, greater(add(tc5, tc5), magnitude(delta)));
        const lanes<N> near_delta = near(delta, zero, limit);
        y[0] = clipped(add(x[0], both(changed, near_delta)));

        const lanes<N> threshold = shift_right(add(beta, shift_right(beta, 1)), 3);
        const lanes<N> second = greater(threshold, add(line<0>(bend), line<3>(bend)));
        const lanes<N> middle = subtract(mean_unsigned(x[2], x[0]), x[1]);
        const lanes<N> small = near(shift_right(add(middle, near_delta), 1), zero, shift_right(limit, 1));
        y[1] = clipped(add(x[1], both(both(changed, second), small)));
    }
    if (mask_bits(strong) != 0) {
        const lanes<N> reach = add(limit, limit), inner = add(x[0], across),
                       sum = add(add(inner, x[1]), x[2]);
        const lanes<N> sum4 = add(sum, all<N>(4));
        const lanes<N> z0 = shift_right(add(add(sum4, inner), add(x[1], other_side(x[1]))), 3),
                       z1 = shift_right(add(sum, all<N>(2)), 2),
                       z2 = shift_right(add(sum4, shift_left(add(x[3], x[2]), 1)), 3);
        y[0] = choose(strong, near(z0, x[0], reach), y[0]);
        y[1] = choose(strong, near(z1, x[1], reach), y[1]);
        y[2] = choose(strong, near(z2, x[2], reach), y[2]);
    }
    samples::store(q0, stride, y, 3);
}

// 8.7.2.5.5
template <int N, bool Horizontal, class Sample>
SIMD_INLINE void deblock(Sample* q0, ptrdiff_t stride, const chroma_segment* segments, int depth) {
    using samples = segment_samples<N, Horizontal>;
    lanes<N> x[4];
    samples::load(q0, stride, x, 2);
    const lanes<N> zero = all<N>(0), limit = spread<N>(segments, 0, 1, depth - 8);
    // (4 * (q0 - p0) + p1 - q1 + 4) >> 3 on the P side and its opposite on the Q side
    const lanes<N> gap = subtract(other_side(x[0]), x[0]), slope = subtract(x[1], other_side(x[1]));
    const lanes<N> rounded = shift_right(add(add(shift_left(gap, 2), slope), all<N>(4)), 3);
    const lanes<N> delta = near(join<0, 0>(rounded, subtract(zero, rounded)), zero, limit);
    x[0] = clip(add(x[0], delta), all<N>((1 << depth) - 1));
    samples::store(q0, stride, x, 1);
}

// ---- Table slots

template <unsigned Depth, bool Horizontal, class Segment>
void deblock_edge(void* sample, ptrdiff_t stride, const Segment* segments, uint32_t active) {
    const ptrdiff_t length = 4 * (Horizontal ? 1 : stride);
    while (active) {
        const int k = __builtin_ctz(active);
        sample_of<Depth>* const q0 = static_cast<sample_of<Depth>*>(sample) + k * length;
        if constexpr (widest == 16)
            if (active >> k & 2) {
                deblock<16, Horizontal>(q0, stride, segments + k, Depth);
                active &= ~(3u << k);
                continue;
            }
        deblock<8, Horizontal>(q0, stride, segments + k, Depth);
        active &= active - 1;
    }
}

template <class Kernel>
inline constexpr auto pick_edge = [](auto direction, auto row) -> Kernel {
    if constexpr (8 + row > 11)
        return nullptr;
    else
        return &deblock_edge<8 + row, direction == horizontal_edges>;
};

inline constexpr deblock_kernel_tables deblock_kernels = {
    .luma = slots(pick_edge<deblock_luma_kernel>),
    .chroma = slots(pick_edge<deblock_chroma_kernel>),
};

} // namespace dec_hevc_core::SIMD_SET
