// 2 to 16 columns side by side, in lanes of 16 bits.
//
// A source file that includes this shares no inline function with the rest of the library: see
// platform/simd.hpp.
#pragma once

#include "platform/simd.hpp"

#include <cstdint>

namespace dec_hevc_core::SIMD_SET {

using namespace simd;

// Between 0 and max.
SIMD_INLINE auto clip(auto a, auto max) { return higher(lower(a, max), decltype(a){}); }

// Columns 0, 2, 4 ... and columns 1, 3, 5 ..., each in 32 bits, back in their order.
SIMD_INLINE __m128i merge(__m128i even, __m128i odd) {
    return _mm_or_si128(both(even, _mm_set1_epi32(0xFFFF)), shift_left32(odd, 16));
}

// The register for N columns: 2, 4 and 8 of them share one kind. Templates take N and not the type of the
// register, which would lose its alignment as a template argument.
template <int N> struct columns {
    using lanes = __m128i;

    static SIMD_INLINE lanes all(int value) { return _mm_set1_epi16(short(value)); }
    static SIMD_INLINE lanes all32(int value) { return _mm_set1_epi32(value); }

    static SIMD_INLINE lanes load(const uint8_t* p) {
        return interleave_low8(load_bytes<N>(p), _mm_setzero_si128());
    }
    static SIMD_INLINE lanes load(const void* p) { return load_bytes<2 * N>(p); }
    static SIMD_INLINE void store(uint8_t* p, lanes value) { store_bytes<N>(p, pack8(value, value)); }
    static SIMD_INLINE void store(void* p, lanes value) { store_bytes<2 * N>(p, value); }
};

#ifdef __AVX2__
SIMD_INLINE __m256i merge(__m256i even, __m256i odd) {
    return _mm256_blend_epi16(even, shift_left32(odd, 16), 0xAA);
}

template <> struct columns<16> {
    using lanes = __m256i;

    static SIMD_INLINE lanes all(int value) { return _mm256_set1_epi16(short(value)); }
    static SIMD_INLINE lanes all32(int value) { return _mm256_set1_epi32(value); }

    static SIMD_INLINE lanes load(const uint8_t* p) { return _mm256_cvtepu8_epi16(load_bytes<16>(p)); }
    static SIMD_INLINE lanes load(const void* p) {
        return _mm256_loadu_si256(static_cast<const __m256i*>(p));
    }
    static SIMD_INLINE void store(uint8_t* p, lanes value) {
        const __m128i low = _mm256_castsi256_si128(value), high = _mm256_extracti128_si256(value, 1);
        store_bytes<16>(p, pack8(low, high));
    }
    static SIMD_INLINE void store(void* p, lanes value) {
        _mm256_storeu_si256(static_cast<__m256i*>(p), value);
    }
};

constexpr int widest = 16; // columns in the largest register
#else
constexpr int widest = 8;
#endif

template <int N> using lanes = typename columns<N>::lanes;

template <int N> SIMD_INLINE lanes<N> all(int value) { return columns<N>::all(value); }
template <int N> SIMD_INLINE lanes<N> all32(int value) { return columns<N>::all32(value); }

// N samples of 8 bits, widened, or N values of 16 bits. A store clips to samples of 8 bits.
template <int N, class Sample> SIMD_INLINE lanes<N> load(const Sample* p) { return columns<N>::load(p); }
template <int N, class Sample> SIMD_INLINE void store(Sample* p, lanes<N> value) {
    columns<N>::store(p, value);
}

// So many bytes, whatever they are.
template <int Bytes> SIMD_INLINE auto load_row(const void* p) {
    if constexpr (Bytes == 32)
        return load<16>(p);
    else
        return load_bytes<Bytes>(p);
}
template <int Bytes> SIMD_INLINE void store_row(void* p, auto value) {
    if constexpr (Bytes == 32)
        store<16>(p, value);
    else
        store_bytes<Bytes>(p, value);
}

// A number as a constant. std::integral_constant would add a function that files share.
template <int Value> struct constant {
    consteval operator int() const { return Value; }
};

// Calls f(number of columns, first column) for strips that cover a row of even width: 24 = 16 + 8.
template <int Widest = widest, class F> SIMD_INLINE void for_strips(int width, F&& f) {
    int x = 0;
    for (; width - x >= Widest; x += Widest) f(constant<Widest>{}, x);
    if constexpr (Widest > 16)
        if (width & 16) f(constant<16>{}, x), x += 16;
    if constexpr (Widest > 8)
        if (width & 8) f(constant<8>{}, x), x += 8;
    if (width & 4) f(constant<4>{}, x), x += 4;
    if (width & 2) f(constant<2>{}, x);
}

} // namespace dec_hevc_core::SIMD_SET
