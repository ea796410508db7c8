// Angular and planar prediction, for SSSE3 and above.
#pragma once

#include "dsp/intra/intra_modes.hpp"
#include "dsp/intra/intra_tables.hpp"
#include "dsp/simd/lanes.hpp"

namespace dec_hevc_core::SIMD_SET {

// ---- Angular modes

// A predicted sample is ((32 - f) * ref[i] + f * ref[i + 1] + 16) >> 5, where position is 32 * i + f. For
// bytes one step forms the sum of both products.
SIMD_INLINE __m128i weigh(__m128i byte_pairs, int position) {
    const int f = position & 31;
    return multiply_rounded(multiply_pairs8(byte_pairs, all<8>(32 - f + 256 * f)), all<8>(1 << 10));
}
template <int Width> SIMD_INLINE __m128i interpolate(const uint8_t* ref, int position) {
    const uint8_t* p = ref + (position >> 5);
    return weigh(interleave_low8(load_bytes<Width>(p), load_bytes<Width>(p + 1)), position);
}

// For words it is ref[i] + ((f * (ref[i + 1] - ref[i]) + 16) >> 5), a rounded multiplication by f / 32: 16
// bits are enough at every depth.
template <int Width> SIMD_INLINE lanes<Width> interpolate(const uint16_t* ref, int position) {
    const uint16_t* p = ref + (position >> 5);
    const auto a = load<Width>(p), b = load<Width>(p + 1);
    return add(a, multiply_rounded(subtract(b, a), all<Width>((position & 31) << 10)));
}

template <int N> SIMD_INLINE void predict_row(uint8_t* dst, const uint8_t* ref, int position) {
    if constexpr (N <= 8) {
        store<N>(dst, interpolate<N>(ref, position));
    } else {
        const uint8_t* p = ref + (position >> 5);
        for (int x = 0; x < N; x += 16) {
            const __m128i a = load_bytes<16>(p + x), b = load_bytes<16>(p + x + 1);
            store_bytes<16>(dst + x, pack8(weigh(interleave_low8(a, b), position),
                                           weigh(interleave_high8(a, b), position)));
        }
    }
}
template <int N> SIMD_INLINE void predict_row(uint16_t* dst, const uint16_t* ref, int position) {
    constexpr int width = N < widest ? N : widest;
    for (int x = 0; x < N; x += width) store<width>(dst + x, interpolate<width>(ref + x, position));
}

SIMD_INLINE void store_columns(uint8_t* dst, int stride, const __m128i (&column)[8]) {
    __m128i quads[2][2]; // [columns 0 to 3, 4 to 7][rows 0 to 3, 4 to 7]: 4 samples of each row
    for (int i = 0; i < 2; ++i) {
        const __m128i a = pack8(column[4 * i], column[4 * i + 1]),
                      b = pack8(column[4 * i + 2], column[4 * i + 3]);
        const __m128i even = interleave_low8(a, b), odd = interleave_high8(a, b);
        quads[i][0] = interleave_low8(even, odd);
        quads[i][1] = interleave_high8(even, odd);
    }
    for (int i = 0; i < 2; ++i) {
        const __m128i rows[2] = {interleave_low32(quads[0][i], quads[1][i]),
                                 interleave_high32(quads[0][i], quads[1][i])};
        for (int j = 0; j < 2; ++j) {
            store_bytes<8>(dst + (4 * i + 2 * j) * stride, rows[j]);
            store_bytes<8>(dst + (4 * i + 2 * j + 1) * stride, _mm_unpackhi_epi64(rows[j], rows[j]));
        }
    }
}

SIMD_INLINE void store_columns(uint16_t* dst, int stride, const __m128i (&column)[8]) {
    __m128i pairs[4][2], quads[2][4]; // [columns][rows], 4 and then 2 rows to a register
    for (int i = 0; i < 4; ++i) {
        pairs[i][0] = interleave_low(column[2 * i], column[2 * i + 1]);
        pairs[i][1] = interleave_high(column[2 * i], column[2 * i + 1]);
    }
    for (int i = 0; i < 2; ++i)
        for (int j = 0; j < 2; ++j) {
            quads[i][2 * j] = interleave_low32(pairs[2 * i][j], pairs[2 * i + 1][j]);
            quads[i][2 * j + 1] = interleave_high32(pairs[2 * i][j], pairs[2 * i + 1][j]);
        }
    for (int j = 0; j < 4; ++j) {
        store_bytes<16>(dst + 2 * j * stride, _mm_unpacklo_epi64(quads[0][j], quads[1][j]));
        store_bytes<16>(dst + (2 * j + 1) * stride, _mm_unpackhi_epi64(quads[0][j], quads[1][j]));
    }
}

template <class Sample> SIMD_INLINE void store_columns(Sample* dst, int stride, const __m128i (&column)[4]) {
    const __m128i a = interleave_low(column[0], column[1]), b = interleave_low(column[2], column[3]);
    const __m128i rows[2] = {interleave_low32(a, b), interleave_high32(a, b)};
    for (int j = 0; j < 2; ++j) {
        store<4>(dst + 2 * j * stride, rows[j]);
        store<4>(dst + (2 * j + 1) * stride, _mm_unpackhi_epi64(rows[j], rows[j]));
    }
}

template <class Sample, int N, bool Vertical>
void angular(void* dst, const void* ref, uint8_t mode, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const auto* in = static_cast<const Sample*>(ref);
    const int angle = intra_pred_angle_table[mode];
    if constexpr (Vertical) {
        for (int y = 0; y < N; ++y) predict_row<N>(out + y * stride, in, (y + 1) * angle);
    } else {
        constexpr int side = N < 8 ? 4 : 8;
        for (int x = 0; x < N; x += side)
            for (int y = 0; y < N; y += side) {
                __m128i column[side];
                for (int i = 0; i < side; ++i) column[i] = interpolate<side>(in + y, (x + i + 1) * angle);
                store_columns(out + y * stride + x, stride, column);
            }
    }
}

// ---- Planar

// N - 1 to 0 and 1 to N
template <int N> struct ramp {
    alignas(32) int16_t down[N], up[N];
    consteval ramp() : down{}, up{} {
        for (int i = 0; i < N; ++i) down[i] = int16_t(N - 1 - i), up[i] = int16_t(i + 1);
    }
};
template <int N> inline constexpr ramp<N> weights;

// Up to 10 bits every sum fits 16 unsigned bits.
template <class Sample, int N> void planar_16(void* dst, const void* top, const void* left, uint16_t stride) {
    constexpr int width = N < widest ? N : widest, shift = N == 4 ? 3 : N == 8 ? 4 : N == 16 ? 5 : 6;
    auto* out = static_cast<Sample*>(dst);
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    const auto right = all<width>(t[N]), below = all<width>(l[N]);
    for (int x = 0; x < N; x += width) {
        const auto above = load<width>(t + x), down = load<width>(weights<N>.down + x);
        // the parts of the sum that don't depend on the left sample
        auto rest = add(add(multiply(above, all<width>(N)), multiply(right, load<width>(weights<N>.up + x))),
                        all<width>(N));
        const auto step = subtract(below, above);
        for (int y = 0; y < N; ++y) {
            rest = add(rest, step);
            store<width>(out + y * stride + x,
                         shift_right_unsigned(add(rest, multiply(down, all<width>(l[y]))), shift));
        }
    }
}

// The same in 32 bits.
template <int N> void planar_32(void* dst, const void* top, const void* left, uint16_t stride) {
    constexpr int width = N < widest ? N : widest, shift = N == 4 ? 3 : N == 8 ? 4 : N == 16 ? 5 : 6;
    auto* out = static_cast<uint16_t*>(dst);
    const auto *t = static_cast<const uint16_t*>(top), *l = static_cast<const uint16_t*>(left);
    for (int x = 0; x < N; x += width) {
        const auto above = load<width>(t + x), below = all<width>(l[N]);
        const auto down = load<width>(weights<N>.down + x), up = load<width>(weights<N>.up + x);
        const auto across_low = interleave_low(down, up), across_high = interleave_high(down, up);
        const auto sides_low = interleave_low(above, below), sides_high = interleave_high(above, below);
        const auto offset = all32<width>(N);
        for (int y = 0; y < N; ++y) {
            const auto ends = all32<width>(l[y] | t[N] << 16),
                       rows = all32<width>((N - 1 - y) | (y + 1) << 16);
            auto half = [&](auto across, auto sides) SIMD_INLINE_LAMBDA {
                return shift_right32(
                    add32(add32(multiply_pairs(across, ends), multiply_pairs(sides, rows)), offset), shift);
            };
            store<width>(out + y * stride + x,
                         pack(half(across_low, sides_low), half(across_high, sides_high)));
        }
    }
}

// ---- Table slots

inline constexpr intra_kernel_tables intra_kernels = {
    .intra_planar_table = slots([](auto row, auto size) -> intra_two_ref_fn {
        if constexpr (8 + row <= 10)
            return &planar_16<sample_of<8 + row>, 4 << size>;
        else
            return &planar_32<4 << size>;
    }),
    .intra_angular_table = slots([](auto row, auto size, auto vertical) {
        return &angular<sample_of<8 + row>, 4 << size, vertical == 1>;
    }),
};

} // namespace dec_hevc_core::SIMD_SET
