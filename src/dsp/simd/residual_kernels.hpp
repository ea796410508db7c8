// Scaling of levels, and the inverse transforms.
#pragma once

#include "dsp/residual/residual_tables.hpp"
#include "dsp/residual/transform_matrix.hpp"
#include "dsp/simd/lanes.hpp"

namespace dec_hevc_core::SIMD_SET {

// ---- Scaling of levels

// The two shifts are one, right by -net or left by net, which is exact in 32 bits: only levels that fit 16
// bits after the multiplication matter once the shift goes left.
struct scaling_shift {
    int net, offset;
    __m128i count;

    SIMD_INLINE scaling_shift(int left, int right)
        : net(left - right),
          offset(net < 0 ? 1 << (-net - 1) : 0),
          count(_mm_cvtsi32_si128(net < 0 ? -net : net)) {}
};

// factors: pairs of factor and offset, for the low and the high half of the levels
template <int Columns>
SIMD_INLINE lanes<Columns> scale(lanes<Columns> levels, lanes<Columns> low_factors,
                                 lanes<Columns> high_factors, const scaling_shift& shift) {
    const auto one = all<Columns>(1);
    const auto a = multiply_pairs(interleave_low(levels, one), low_factors),
               b = multiply_pairs(interleave_high(levels, one), high_factors);
    if (shift.net < 0) return pack(shift_right32(a, shift.count), shift_right32(b, shift.count));
    const auto saturated = pack(a, b);
    return pack(shift_left32(shift_right32(interleave_low(saturated, saturated), 16), shift.count),
                shift_left32(shift_right32(interleave_high(saturated, saturated), 16), shift.count));
}

SIMD_INLINE void store_two_rows(int16_t* block, __m128i rows) {
    store_bytes<8>(block, rows);
    store_bytes<8>(block + residual_block_stride, _mm_unpackhi_epi64(rows, rows));
}

template <int N, bool Lists>
void dequantise(const int16_t* levels, int16_t* block, uint64_t coded, int level_scale, int left, int right,
                uint8_t dc_factor, const uint8_t* factors) {
    const scaling_shift shift(left, right);
    // Whole rows are scaled, four at a time.
    const auto used = [coded](int y) SIMD_INLINE_LAMBDA { return N <= 8 || (coded >> 2 * y & 0xFF) != 0; };
    if constexpr (!Lists) {
        constexpr int width = N < widest ? 8 : widest;
        const auto pair = all32<width>(level_scale | shift.offset << 16);
        if constexpr (N == 4) {
            for (int y = 0; y < 4; y += 2)
                store_two_rows(block + y * residual_block_stride,
                               scale<8>(load<8>(levels + 4 * y), pair, pair, shift));
        } else {
            for (int y = 0; y < N; y += 4) {
                if (!used(y)) continue;
                for (int i = y; i < y + 4; ++i)
                    for (int x = 0; x < N; x += width)
                        store<width>(block + i * residual_block_stride + x,
                                     scale<width>(load<width>(levels + i * N + x), pair, pair, shift));
            }
        }
    } else {
        // 255 * 72 still fits a signed lane
        const __m128i scale_all = all<8>(level_scale), offset = all<8>(shift.offset);
        auto one_row = [&](int y, int x, __m128i f) SIMD_INLINE_LAMBDA {
            return scale<8>(load<8>(levels + y * N + x), interleave_low(f, offset),
                            interleave_high(f, offset), shift);
        };
        if constexpr (N == 4) {
            for (int y = 0; y < 4; y += 2) {
                store_two_rows(block + y * residual_block_stride,
                               one_row(y, 0, multiply(load<8>(factors + 4 * y), scale_all)));
            }
        } else {
            for (int y = 0; y < N; ++y) {
                if (!used(y & ~3)) continue;
                __m128i f[N / 8] = {multiply(load<8>(factors + y / (N / 8) * 8), scale_all)};
                if constexpr (N == 32) f[2] = interleave_high(f[0], f[0]), f[0] = interleave_low(f[0], f[0]);
                if constexpr (N >= 16)
                    for (int i = 0; i < N / 8; i += 2)
                        f[i + 1] = interleave_high(f[i], f[i]), f[i] = interleave_low(f[i], f[i]);
                if (N >= 16 && y == 0) f[0] = _mm_insert_epi16(f[0], dc_factor * level_scale, 0);
                for (int x = 0; x < N; x += 8)
                    store<8>(block + y * residual_block_stride + x, one_row(y, x, f[x / 8]));
            }
        }
    }
}

// ---- Inverse transforms
//
// Both stages are products with the transform matrix, formed from pairs of frequencies. In a DCT the second
// half of the samples mirrors the first: even frequencies repeat there, odd ones change their sign.

constexpr int32_t pair_of(int first, int second) { return uint16_t(first) | second * 65536; }

// [k][odd][n]: coefficients (4k + odd, n) and (4k + odd + 2, n)
template <int N> struct dct_pairs {
    alignas(32) int32_t at[N / 4][2][N / 2];

    consteval dct_pairs() : at{} {
        for (int k = 0; k < N; k += k % 4 == 1 ? 3 : 1)
            for (int n = 0; n < N / 2; ++n)
                at[k / 4][k % 4][n] = pair_of(dct_coefficient<N>(k, n), dct_coefficient<N>(k + 2, n));
    }
};
template <int N> inline constexpr dct_pairs<N> dct;

// [k][n]: coefficients (2k, n) and (2k + 1, n)
template <bool Dst> struct pairs_4x4 {
    alignas(16) int32_t at[2][4];

    consteval pairs_4x4() : at{} {
        for (int k = 0; k < 4; k += 2)
            for (int n = 0; n < 4; ++n)
                at[k / 2][n] = Dst ? pair_of(dst_matrix[k][n], dst_matrix[k + 1][n])
                                   : pair_of(dct_coefficient<4>(k, n), dct_coefficient<4>(k + 1, n));
    }
};
template <bool Dst> inline constexpr pairs_4x4<Dst> matrix_4x4;

// Lanes 0 2 1 3 of each four, so that the pairs of dct_pairs lie side by side.
SIMD_INLINE __m128i pair_up(__m128i v) { return _mm_shufflehi_epi16(_mm_shufflelo_epi16(v, 0xD8), 0xD8); }
SIMD_INLINE __m128i reverse32(__m128i v) { return _mm_shuffle_epi32(v, 0x1B); }
SIMD_INLINE __m128i pack_in_order(__m128i a, __m128i b) { return pack(a, b); }
#ifdef __AVX2__
SIMD_INLINE __m256i pair_up(__m256i v) {
    return _mm256_shufflehi_epi16(_mm256_shufflelo_epi16(v, 0xD8), 0xD8);
}
SIMD_INLINE __m256i reverse32(__m256i v) {
    return _mm256_permutevar8x32_epi32(v, _mm256_setr_epi32(7, 6, 5, 4, 3, 2, 1, 0));
}
SIMD_INLINE __m256i pack_in_order(__m256i a, __m256i b) { return _mm256_permute4x64_epi64(pack(a, b), 0xD8); }
#endif

template <int Columns, class Sample>
SIMD_INLINE void add_clipped(Sample* dst, lanes<Columns> residual, lanes<Columns> max) {
    const auto sum = add_saturated(load<Columns>(dst), residual);
    if constexpr (sizeof(Sample) == 1)
        store<Columns>(dst, sum);
    else
        store<Columns>(dst, clip(sum, max));
}

// Only what is coded takes time: mostly few sub-blocks, anywhere in a large block.
template <int N, class Sample>
[[gnu::noinline]] void inverse_dct_add(Sample* dst, const int16_t* block, uint64_t coded, int stride,
                                       int depth) {
    constexpr int width = N < widest ? N : widest, wide = width / 2; // 16-bit and 32-bit lanes
    using coefficients = const int32_t(*)[N / 2];                    // an entry of dct_pairs

    alignas(32) int16_t middle[N][N]; // its columns in the order of pair_up
    for (int x = 0; x < N; x += width) {
        lanes<width> lows[N / 4][2], highs[N / 4][2];
        coefficients rows[N / 4];
        int count = 0;
        for (int k = 0; k < N / 4; ++k) {
            if (N > 8 && !(coded >> (8 * k + x / 4) & ((1 << width / 4) - 1))) continue;
            for (int odd = 0; odd < 2; ++odd) {
                const int16_t* p = block + (4 * k + odd) * residual_block_stride + x;
                const auto a = pair_up(load<width>(p)),
                           b = pair_up(load<width>(p + 2 * residual_block_stride));
                lows[count][odd] = interleave_low(a, b);
                highs[count][odd] = interleave_high(a, b);
            }
            rows[count++] = dct<N>.at[k];
        }
        for (int n = 0; n < N / 2 && count; ++n) {
            auto even_low = all32<width>(64), even_high = even_low;
            auto odd_low = all32<width>(0), odd_high = odd_low;
            for (int i = 0; i < count; ++i) {
                const auto even = all32<width>(rows[i][0][n]), odd = all32<width>(rows[i][1][n]);
                even_low = add32(even_low, multiply_pairs(lows[i][0], even));
                even_high = add32(even_high, multiply_pairs(highs[i][0], even));
                odd_low = add32(odd_low, multiply_pairs(lows[i][1], odd));
                odd_high = add32(odd_high, multiply_pairs(highs[i][1], odd));
            }
            store<width>(&middle[n][x], pack(shift_right32(add32(even_low, odd_low), 7),
                                             shift_right32(add32(even_high, odd_high), 7)));
            store<width>(&middle[N - 1 - n][x], pack(shift_right32(subtract32(even_low, odd_low), 7),
                                                     shift_right32(subtract32(even_high, odd_high), 7)));
        }
    }

    coefficients columns[N / 4];
    int first[N / 4], count = 0;
    for (int k = 0; k < N / 4; ++k)
        if (N == 8 || coded >> k & 0x0101010101010101) first[count] = 4 * k, columns[count++] = dct<N>.at[k];

    const __m128i shift = _mm_cvtsi32_si128(20 - depth);
    const auto offset = all32<width>(1 << (19 - depth)), max = all<width>((1 << depth) - 1);
    constexpr int groups = N / 2 / wide;
    for (int y = 0; y < N; ++y, dst += stride) {
        lanes<width> even[groups], odd[groups], sums[2 * groups];
        for (int g = 0; g < groups; ++g) even[g] = offset, odd[g] = all32<width>(0);
        for (int i = 0; i < count; ++i) {
            const int16_t* p = middle[y] + first[i];
            const auto even_pair = all32<width>(read<int32_t>(p)),
                       odd_pair = all32<width>(read<int32_t>(p + 2));
            for (int g = 0; g < groups; ++g) {
                even[g] = add32(even[g], multiply_pairs(even_pair, load<width>(columns[i][0] + g * wide)));
                odd[g] = add32(odd[g], multiply_pairs(odd_pair, load<width>(columns[i][1] + g * wide)));
            }
        }
        for (int g = 0; g < groups; ++g) {
            sums[g] = shift_right32(add32(even[g], odd[g]), shift);
            sums[2 * groups - 1 - g] = reverse32(shift_right32(subtract32(even[g], odd[g]), shift));
        }
        for (int g = 0; g < groups; ++g)
            add_clipped<width>(dst + g * width, pack_in_order(sums[2 * g], sums[2 * g + 1]), max);
    }
}

template <bool Dst, class Sample>
[[gnu::noinline]] void inverse_4x4_add(Sample* dst, const int16_t* block, int stride, int depth) {
    const auto& matrix = matrix_4x4<Dst>.at;
    auto row = [&](int y) SIMD_INLINE_LAMBDA { return load<4>(block + y * residual_block_stride); };
    const __m128i first = interleave_low(row(0), row(1)), last = interleave_low(row(2), row(3)),
                  offset = all32<8>(64);
    __m128i middle[4];
    for (int n = 0; n < 4; ++n)
        middle[n] = shift_right32(add32(add32(multiply_pairs(first, all32<8>(matrix[0][n])), offset),
                                        multiply_pairs(last, all32<8>(matrix[1][n]))),
                                  7);

    const __m128i shift = _mm_cvtsi32_si128(20 - depth), second_offset = all32<8>(1 << (19 - depth));
    const __m128i max = all<8>((1 << depth) - 1);
    const __m128i low_frequencies = load_bytes<16>(matrix[0]), high_frequencies = load_bytes<16>(matrix[1]);
    auto add_row = [&](__m128i low_pair, __m128i high_pair) SIMD_INLINE_LAMBDA {
        const __m128i sum = add32(add32(multiply_pairs(low_pair, low_frequencies), second_offset),
                                  multiply_pairs(high_pair, high_frequencies));
        const __m128i residual = shift_right32(sum, shift);
        add_clipped<4>(dst, pack(residual, residual), max);
        dst += stride;
    };
    for (int y = 0; y < 4; y += 2) {
        const __m128i two = pack(middle[y], middle[y + 1]);
        add_row(_mm_shuffle_epi32(two, 0x00), _mm_shuffle_epi32(two, 0x55));
        add_row(_mm_shuffle_epi32(two, 0xAA), _mm_shuffle_epi32(two, 0xFF));
    }
}

// ---- Table slots: a body serves all depths of its sample type.

template <unsigned BitDepth, int Kind>
void inv_transform_add(void* dst, const int16_t* block, uint64_t coded, uint16_t stride) {
    auto* samples = static_cast<sample_of<BitDepth>*>(dst);
    if constexpr (transform_size(Kind) == 4)
        inverse_4x4_add<Kind == dst_4x4>(samples, block, stride, BitDepth);
    else
        inverse_dct_add<transform_size(Kind)>(samples, block, coded, stride, BitDepth);
}

inline constexpr residual_kernel_tables residual_kernels = {
    .dequant_table = slots([](auto lists, auto size) { return &dequantise<4 << size, lists == 1>; }),
    .inv_transform_add_table = slots([](auto row, auto kind) { return &inv_transform_add<8 + row, kind>; }),
};

} // namespace dec_hevc_core::SIMD_SET
