// Inter prediction of a block: one filter along rows and down columns, three ways to finish, and the
// combination of two lists. In between, values are those of a bi_pred_buffer.
#pragma once

#include "dsp/inter/table_builder.hpp"
#include "dsp/simd/lanes.hpp"
#include "platform/sanitizers.hpp"

namespace dec_hevc_core::SIMD_SET {

// Luma heights are multiples of 4, chroma heights are even.
template <int Taps> constexpr int rows_at_once = Taps == 8 ? 4 : 2;

// N columns of the 8- or 4-tap filter. A result is (start + sum) >> shift; the filter's first tap meets the
// sample that the pointer names.
template <int N, int Taps, class Value> struct word_filter {
    lanes<N> taps[Taps / 2]; // neighbouring taps, paired in 32 bits
    lanes<N> start;
    int shift;

    SIMD_INLINE word_filter(const int16_t* coef, int start, int shift)
        : start(all32<N>(start)), shift(shift) {
        SIMD_UNROLL
        for (int k = 0; k < Taps / 2; ++k) taps[k] = all32<N>(read<int32_t>(coef + 2 * k));
    }

    // Every load already holds the pairs of samples for every other column, so nothing is shuffled.
    SIMD_INLINE lanes<N> across(const Value* p) const {
        lanes<N> even = start, odd = start;
        SIMD_UNROLL
        for (int k = 0; k < Taps / 2; ++k) {
            even = add32(even, multiply_pairs(load<N>(p + 2 * k), taps[k]));
            odd = add32(odd, multiply_pairs(load<N>(p + 2 * k + 1), taps[k]));
        }
        return merge(shift_right32(even, shift), shift_right32(odd, shift));
    }

    // Calls put(y, result) for every row. Two neighbouring rows are interleaved once for up to four results.
    template <class F> SIMD_INLINE void down(const Value* p, ptrdiff_t stride, int height, F&& put) const {
        constexpr int group = rows_at_once<Taps>, pairs = Taps - 2 + group;
        for (int y = 0; y < height; y += group, p += group * stride) {
            lanes<N> low[pairs], high[pairs], above = load<N>(p);
            SIMD_UNROLL
            for (int k = 0; k < pairs; ++k) {
                const lanes<N> below = load<N>(p + (k + 1) * stride);
                low[k] = interleave_low(above, below);
                if constexpr (N > 4) high[k] = interleave_high(above, below);
                above = below;
            }
            SIMD_UNROLL
            for (int k = 0; k < group; ++k) put(y + k, pack(sum(low + k), N > 4 ? sum(high + k) : start));
        }
    }

private:
    SIMD_INLINE lanes<N> sum(const lanes<N>* pairs) const {
        lanes<N> sum = start;
        SIMD_UNROLL
        for (int k = 0; k < Taps / 2; ++k) sum = add32(sum, multiply_pairs(pairs[2 * k], taps[k]));
        return shift_right32(sum, shift);
    }
};

#ifdef __SSSE3__
// Samples of 8 bits need no 32-bit sums: two taps at a time stay in 16 bits, and there is no shift.
// Bytes k and k + 1, k + 1 and k + 2, ...
SIMD_INLINE __m128i neighbours(__m128i row, int k) {
    const __m128i first = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
    return look_up8(row, add8(first, _mm_set1_epi8(char(k))));
}

// A register whose first bytes count. The others are of no account, and another thread may be writing there.
template <int Needed> SIMD_INLINE __m128i load_first_bytes(const uint8_t* p) {
    constexpr int loaded = Needed > 8 ? 16 : 8;
#if HEVCIN_TSAN
    uint8_t bytes[loaded]{};
    __builtin_memcpy(bytes, p, Needed);
    p = bytes;
#endif
    return load_bytes<loaded>(p);
}

template <int N> struct byte_loads {
    template <int Taps> static SIMD_INLINE __m128i across(const uint8_t* p) {
        return load_first_bytes<N + Taps - 1>(p);
    }
    static SIMD_INLINE __m128i down(const uint8_t* above, const uint8_t* below) {
        return interleave_low8(load_bytes<N>(above), load_bytes<N>(below));
    }
};

#ifdef __AVX2__
SIMD_INLINE __m256i neighbours(__m256i row, int k) {
    const __m128i first = _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
    return look_up8(row, add8(_mm256_broadcastsi128_si256(first), _mm256_set1_epi8(char(k))));
}

template <> struct byte_loads<16> {
    // The upper half starts 8 columns further.
    template <int Taps> static SIMD_INLINE __m256i across(const uint8_t* p) {
        return _mm256_inserti128_si256(_mm256_castsi128_si256(load_bytes<16>(p)),
                                       load_first_bytes<8 + Taps - 1>(p + 8), 1);
    }
    static SIMD_INLINE __m256i down(const uint8_t* above, const uint8_t* below) {
        return _mm256_or_si256(load<16>(above), shift_left(load<16>(below), 8));
    }
};
#endif

template <int N, int Taps> struct byte_filter {
    lanes<N> taps[Taps / 2]; // neighbouring taps, paired in 16 bits
    lanes<N> start;

    SIMD_INLINE byte_filter(const int16_t* coef, int start, int) : start(all<N>(start)) {
        SIMD_UNROLL
        for (int k = 0; k < Taps / 2; ++k) taps[k] = all<N>((coef[2 * k] & 255) | coef[2 * k + 1] * 256);
    }

    SIMD_INLINE lanes<N> across(const uint8_t* p) const {
        const lanes<N> samples = byte_loads<N>::template across<Taps>(p);
        lanes<N> sum = start;
        SIMD_UNROLL
        for (int k = 0; k < Taps / 2; ++k)
            sum = add(sum, multiply_pairs8(neighbours(samples, 2 * k), taps[k]));
        return sum;
    }

    template <class F> SIMD_INLINE void down(const uint8_t* p, ptrdiff_t stride, int height, F&& put) const {
        constexpr int group = rows_at_once<Taps>, pairs = Taps - 2 + group;
        for (int y = 0; y < height; y += group, p += group * stride) {
            lanes<N> pair[pairs];
            SIMD_UNROLL
            for (int k = 0; k < pairs; ++k)
                pair[k] = byte_loads<N>::down(p + k * stride, p + (k + 1) * stride);
            SIMD_UNROLL
            for (int k = 0; k < group; ++k) {
                lanes<N> sum = start;
                SIMD_UNROLL
                for (int t = 0; t < Taps / 2; ++t) sum = add(sum, multiply_pairs8(pair[k + 2 * t], taps[t]));
                put(y + k, sum);
            }
        }
    }
};

template <int N, int Taps, class Value>
using filter_for = std::conditional_t<sizeof(Value) == 1, byte_filter<N, Taps>, word_filter<N, Taps, Value>>;
#else
template <int N, int Taps, class Value> using filter_for = word_filter<N, Taps, Value>;
#endif

// Brings filtered values to their output. A store clips samples of 8 bits by itself.
template <int N, class Sample, inter_output Output> struct finish {
    SIMD_INLINE finish(int, const weight_params*) {}
    SIMD_INLINE lanes<N> operator()(lanes<N> value) const { return value; }
};

template <int N, class Sample> struct finish<N, Sample, inter_output::samples> {
    lanes<N> round, max;
    int shift;

    SIMD_INLINE finish(int depth, const weight_params*)
        : round(all<N>(8192 + (1 << (14 - depth) >> 1))), max(all<N>((1 << depth) - 1)), shift(14 - depth) {}

    SIMD_INLINE lanes<N> operator()(lanes<N> value) const {
        value = shift_right(add_saturated(value, round), shift);
        return sizeof(Sample) == 1 ? value : clip(value, max);
    }
};

template <int N, class Sample> struct finish<N, Sample, inter_output::weighted> {
    lanes<N> weight, round, offset, max;
    __m128i shift;

    // The value keeps its 16 bits, since (value + 8192) * weight = value * weight + 8192 * weight.
    SIMD_INLINE finish(int depth, const weight_params* w)
        : weight(all32<N>(uint16_t(w->weight))),
          round(all32<N>(8192 * w->weight + w->round)),
          offset(all32<N>(w->offset)),
          max(all<N>((1 << depth) - 1)),
          shift(_mm_cvtsi32_si128(w->shift)) {}

    SIMD_INLINE lanes<N> operator()(lanes<N> value) const {
        value = pack(weigh(interleave_low(value, value)), weigh(interleave_high(value, value)));
        return sizeof(Sample) == 1 ? value : clip(value, max);
    }

private:
    SIMD_INLINE lanes<N> weigh(lanes<N> pairs) const {
        return add32(shift_right32(add32(multiply_pairs(pairs, weight), round), shift), offset);
    }
};

// The mean of two lists, or their weighted sum, before the clip.
template <int N, bool Weighted> struct combination {
    lanes<N> round;
    int shift;

    SIMD_INLINE combination(int depth, const weight_params*, const weight_params*)
        : round(all<N>(2 * 8192 + (1 << (14 - depth)))), shift(15 - depth) {}

    SIMD_INLINE lanes<N> operator()(lanes<N> a, lanes<N> b) const {
        // What saturates is beyond the clip anyway.
        return shift_right(add_saturated(add_saturated(a, b), round), shift);
    }
};

template <int N> struct combination<N, true> {
    lanes<N> weights, round;
    __m128i shift;

    // The weights of a broken stream can overflow the sum, here without a signed operation.
    SIMD_INLINE combination(int, const weight_params* w0, const weight_params* w1)
        : weights(all32<N>(uint16_t(w0->weight) | w1->weight * 65536)),
          round(all32<N>(int(8192u * unsigned(w0->weight + w1->weight) +
                             (unsigned(w0->offset + w1->offset + 1) << w0->shift)))),
          shift(_mm_cvtsi32_si128(w0->shift + 1)) {}

    SIMD_INLINE lanes<N> operator()(lanes<N> a, lanes<N> b) const {
        return pack(weigh(interleave_low(a, b)), weigh(interleave_high(a, b)));
    }

private:
    SIMD_INLINE lanes<N> weigh(lanes<N> pairs) const {
        return shift_right32(add32(multiply_pairs(pairs, weights), round), shift);
    }
};

template <class Sample> SIMD_INLINE auto mean_of(auto a, auto b) {
    return sizeof(Sample) == 1 ? mean8(a, b) : mean_unsigned(a, b);
}

// A row of any width is a few strips. Each keeps its filter and finish in registers from top to bottom.
struct inter_family {
    template <class Sample, int Taps, inter_output Output, filter_case Way>
    [[gnu::noinline]] static void filter(void* dst, const void* src, int height, ptrdiff_t stride,
                                         const int16_t* coef_x, const int16_t* coef_y,
                                         const weight_params* weights, int width, int any_depth) {
        using Target = std::conditional_t<Output == inter_output::bi_stage1, int16_t, Sample>;
        const ptrdiff_t dst_stride = Output == inter_output::bi_stage1 ? bi_pred_buffer::stride : stride;
        auto* out = static_cast<Target*>(dst);
        auto* in = static_cast<const Sample*>(src);

        constexpr int before = Taps / 2 - 1;
        const int depth = sizeof(Sample) == 1 ? 8 : any_depth, shift = depth - 8, bias = -(8192 << shift);
        // At 14 bits the output has no shift left that could round, and the last filter rounds instead.
        const int round = Output == inter_output::samples && depth == 14 ? 32 : 0;

        constexpr int row_length = Taps == 8 ? 64 : 32;
        alignas(2 * widest) int16_t rows[Way == filter_case::both ? 64 + Taps - 1 : 1][row_length];
        if constexpr (Way == filter_case::both)
            for_strips(width, [&](auto n, int x) SIMD_INLINE_LAMBDA {
                const filter_for<n, Taps, Sample> filter(coef_x, bias, shift);
                const Sample* p = in + x - before - before * stride;
                for (int y = 0; y < height + Taps - 1; ++y, p += stride)
                    store<n>(rows[y] + x, filter.across(p));
            });

        for_strips(width, [&](auto n, int x) SIMD_INLINE_LAMBDA {
            const finish<n, Sample, Output> finish(depth, weights);
            auto put = [&](int y, lanes<n> value)
                           SIMD_INLINE_LAMBDA { store<n>(out + y * dst_stride + x, finish(value)); };
            if constexpr (Way == filter_case::horizontal) {
                const filter_for<n, Taps, Sample> filter(coef_x, bias + round, shift);
                for (int y = 0; y < height; ++y) put(y, filter.across(in + y * stride + x - before));
            } else if constexpr (Way == filter_case::vertical) {
                const filter_for<n, Taps, Sample> filter(coef_y, bias + round, shift);
                filter.down(in + x - before * stride, stride, height, put);
            } else {
                const word_filter<n, Taps, int16_t> filter(coef_y, round, 6);
                filter.down(rows[0] + x, row_length, height, put);
            }
        });
    }

    template <class Sample, inter_output Output>
    [[gnu::noinline]] static void copy(void* dst, const void* src, int height, ptrdiff_t stride,
                                       const weight_params* weights, int width, int depth) {
        auto* in = static_cast<const Sample*>(src);
        if constexpr (Output == inter_output::samples) {
            auto* out = static_cast<Sample*>(dst);
            for_strips<2 * widest>(width * int(sizeof(Sample)), [&](auto bytes, int x) SIMD_INLINE_LAMBDA {
                for (int y = 0; y < height; ++y)
                    __builtin_memcpy(reinterpret_cast<char*>(out + y * stride) + x,
                                     reinterpret_cast<const char*>(in + y * stride) + x, bytes);
            });
        } else {
            using Target = std::conditional_t<Output == inter_output::bi_stage1, int16_t, Sample>;
            const ptrdiff_t dst_stride = Output == inter_output::bi_stage1 ? bi_pred_buffer::stride : stride;
            auto* out = static_cast<Target*>(dst);
            for_strips(width, [&](auto n, int x) SIMD_INLINE_LAMBDA {
                const finish<n, Sample, Output> finish(depth, weights);
                for (int y = 0; y < height; ++y) {
                    const lanes<n> value = shift_left(load<n>(in + y * stride + x), 14 - depth);
                    store<n>(out + y * dst_stride + x, finish(add(value, all<n>(-8192))));
                }
            });
        }
    }

    template <class Sample, bool Weighted>
    [[gnu::noinline]] static void combine(void* dst, const int16_t* list0, const int16_t* list1, int height,
                                          ptrdiff_t stride, const weight_params* weights0,
                                          const weight_params* weights1, int width, int any_depth) {
        constexpr int list_stride = bi_pred_buffer::stride;
        const int depth = sizeof(Sample) == 1 ? 8 : any_depth;
        for_strips(width, [&](auto n, int x) SIMD_INLINE_LAMBDA {
            const combination<n, Weighted> combine(depth, weights0, weights1);
            const lanes<n> max = all<n>((1 << depth) - 1);
            auto* out = static_cast<Sample*>(dst) + x;
            const int16_t *a = list0 + x, *b = list1 + x;
            for (int y = 0; y < height; ++y, out += stride, a += list_stride, b += list_stride) {
                const lanes<n> value = combine(load<n>(a), load<n>(b));
                store<n>(out, sizeof(Sample) == 1 ? value : clip(value, max));
            }
        });
    }

    template <class Sample>
    [[gnu::noinline]] static void mean(void* dst, const void* src0, const void* src1, int height,
                                       ptrdiff_t stride, int width) {
        const ptrdiff_t step = stride * ptrdiff_t(sizeof(Sample));
        for_strips<2 * widest>(width * int(sizeof(Sample)), [&](auto bytes, int x) SIMD_INLINE_LAMBDA {
            auto* out = static_cast<char*>(dst) + x;
            auto *a = static_cast<const char*>(src0) + x, *b = static_cast<const char*>(src1) + x;
            for (int y = 0; y < height; ++y, out += step, a += step, b += step)
                store_row<bytes>(out, mean_of<Sample>(load_row<bytes>(a), load_row<bytes>(b)));
        });
    }
};

} // namespace dec_hevc_core::SIMD_SET
