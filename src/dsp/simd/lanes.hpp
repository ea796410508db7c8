// Short names over the intrinsics, for 2 to 16 columns side by side in lanes of 16 bits.
//
// A source file that includes this is compiled for one instruction set, and everything here gets into the
// namespace of that set: the linker must never hand a wide instruction to a processor that lacks it. For the
// same reason such a file shares no inline function with the rest of the library.
#pragma once

#include <immintrin.h>

#include <cstdint>

#if defined(__AVX2__)
#define SIMD_SET avx2
#elif defined(__SSSE3__)
#define SIMD_SET ssse3
#else
#define SIMD_SET sse2
#endif

// Without these, kernels run up to three times slower: a building block that is not inlined spills its
// registers, and an array of registers needs its loop unrolled. The second form is for lambdas.
#define SIMD_INLINE __attribute__((always_inline)) inline
#define SIMD_INLINE_LAMBDA __attribute__((always_inline))
#ifdef __clang__
#define SIMD_UNROLL _Pragma("clang loop unroll(full)")
#else
#define SIMD_UNROLL _Pragma("GCC unroll 16")
#endif

namespace dec_hevc_core::SIMD_SET {

// Arithmetic. Lanes have 16 bits unless the name says 32; shifts to the right are arithmetic.

SIMD_INLINE __m128i add(__m128i a, __m128i b) { return _mm_add_epi16(a, b); }
SIMD_INLINE __m128i subtract(__m128i a, __m128i b) { return _mm_sub_epi16(a, b); }
SIMD_INLINE __m128i multiply(__m128i a, __m128i b) { return _mm_mullo_epi16(a, b); }
SIMD_INLINE __m128i both(__m128i a, __m128i b) { return _mm_and_si128(a, b); }
SIMD_INLINE __m128i add_saturated(__m128i a, __m128i b) { return _mm_adds_epi16(a, b); }
SIMD_INLINE __m128i shift_left(__m128i a, int n) { return _mm_slli_epi16(a, n); }
SIMD_INLINE __m128i shift_right(__m128i a, int n) { return _mm_srai_epi16(a, n); }
SIMD_INLINE __m128i clip(__m128i a, __m128i max) {
    return _mm_max_epi16(_mm_min_epi16(a, max), _mm_setzero_si128());
}
SIMD_INLINE __m128i add32(__m128i a, __m128i b) { return _mm_add_epi32(a, b); }
SIMD_INLINE __m128i shift_right32(__m128i a, int n) { return _mm_srai_epi32(a, n); }
SIMD_INLINE __m128i shift_right32(__m128i a, __m128i n) { return _mm_sra_epi32(a, n); }

// a0 * b0 + a1 * b1 for every pair of neighbouring lanes, in 32 bits.
SIMD_INLINE __m128i multiply_pairs(__m128i a, __m128i b) { return _mm_madd_epi16(a, b); }

// a0 b0 a1 b1 ... from the low and from the high half, and the way back from 32 bits, with saturation.
SIMD_INLINE __m128i interleave_low(__m128i a, __m128i b) { return _mm_unpacklo_epi16(a, b); }
SIMD_INLINE __m128i interleave_high(__m128i a, __m128i b) { return _mm_unpackhi_epi16(a, b); }
SIMD_INLINE __m128i pack(__m128i low, __m128i high) { return _mm_packs_epi32(low, high); }

// Columns 0, 2, 4 ... and columns 1, 3, 5 ..., each in 32 bits, back in their order.
SIMD_INLINE __m128i merge(__m128i even, __m128i odd) {
    return _mm_or_si128(_mm_and_si128(even, _mm_set1_epi32(0xFFFF)), _mm_slli_epi32(odd, 16));
}

// Memory. No pointer needs to be aligned.

template <class Value> SIMD_INLINE Value read(const void* p) {
    Value value;
    __builtin_memcpy(&value, p, sizeof value);
    return value;
}

template <int Bytes> SIMD_INLINE __m128i load_bytes(const void* p) {
    if constexpr (Bytes == 16) return _mm_loadu_si128(static_cast<const __m128i*>(p));
    if constexpr (Bytes == 8) return _mm_loadl_epi64(static_cast<const __m128i*>(p));
    if constexpr (Bytes == 4) return _mm_cvtsi32_si128(read<int32_t>(p));
    if constexpr (Bytes == 2) return _mm_cvtsi32_si128(read<uint16_t>(p));
}

template <int Bytes> SIMD_INLINE void store_bytes(void* p, __m128i value) {
    if constexpr (Bytes == 16) _mm_storeu_si128(static_cast<__m128i*>(p), value);
    if constexpr (Bytes == 8) _mm_storel_epi64(static_cast<__m128i*>(p), value);
    if constexpr (Bytes <= 4) {
        const int low = _mm_cvtsi128_si32(value);
        __builtin_memcpy(p, &low, Bytes);
    }
}

// The register for N columns: 2, 4 and 8 of them share one kind. Templates take N and not the type of the
// register, which would lose its alignment as a template argument.
template <int N> struct columns {
    using lanes = __m128i;

    static SIMD_INLINE lanes all(int value) { return _mm_set1_epi16(short(value)); }
    static SIMD_INLINE lanes all32(int value) { return _mm_set1_epi32(value); }

    static SIMD_INLINE lanes load(const uint8_t* p) {
        return _mm_unpacklo_epi8(load_bytes<N>(p), _mm_setzero_si128());
    }
    static SIMD_INLINE lanes load(const void* p) { return load_bytes<2 * N>(p); }
    static SIMD_INLINE void store(uint8_t* p, lanes value) {
        store_bytes<N>(p, _mm_packus_epi16(value, value));
    }
    static SIMD_INLINE void store(void* p, lanes value) { store_bytes<2 * N>(p, value); }
};

#ifdef __AVX2__
SIMD_INLINE __m256i add(__m256i a, __m256i b) { return _mm256_add_epi16(a, b); }
SIMD_INLINE __m256i subtract(__m256i a, __m256i b) { return _mm256_sub_epi16(a, b); }
SIMD_INLINE __m256i multiply(__m256i a, __m256i b) { return _mm256_mullo_epi16(a, b); }
SIMD_INLINE __m256i both(__m256i a, __m256i b) { return _mm256_and_si256(a, b); }
SIMD_INLINE __m256i add_saturated(__m256i a, __m256i b) { return _mm256_adds_epi16(a, b); }
SIMD_INLINE __m256i shift_left(__m256i a, int n) { return _mm256_slli_epi16(a, n); }
SIMD_INLINE __m256i shift_right(__m256i a, int n) { return _mm256_srai_epi16(a, n); }
SIMD_INLINE __m256i clip(__m256i a, __m256i max) {
    return _mm256_max_epi16(_mm256_min_epi16(a, max), _mm256_setzero_si256());
}
SIMD_INLINE __m256i add32(__m256i a, __m256i b) { return _mm256_add_epi32(a, b); }
SIMD_INLINE __m256i shift_right32(__m256i a, int n) { return _mm256_srai_epi32(a, n); }
SIMD_INLINE __m256i shift_right32(__m256i a, __m128i n) { return _mm256_sra_epi32(a, n); }
SIMD_INLINE __m256i multiply_pairs(__m256i a, __m256i b) { return _mm256_madd_epi16(a, b); }
SIMD_INLINE __m256i merge(__m256i even, __m256i odd) {
    return _mm256_blend_epi16(even, _mm256_slli_epi32(odd, 16), 0xAA);
}

// These work on each half of the register for itself: interleave and pack undo each other, nothing else may
// depend on the order between them.
SIMD_INLINE __m256i interleave_low(__m256i a, __m256i b) { return _mm256_unpacklo_epi16(a, b); }
SIMD_INLINE __m256i interleave_high(__m256i a, __m256i b) { return _mm256_unpackhi_epi16(a, b); }
SIMD_INLINE __m256i pack(__m256i low, __m256i high) { return _mm256_packs_epi32(low, high); }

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
        store_bytes<16>(p, _mm_packus_epi16(low, high));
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
