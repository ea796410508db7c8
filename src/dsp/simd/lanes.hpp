#pragma once

#include <cstdint>
#include <immintrin.h>

// Short names over the intrinsics, for 2 to 16 columns side by side in 16-bit lanes.
//
// Each instruction set has a namespace of its own. If two of them shared a function, the linker would keep
// one copy for both, and a processor without AVX2 might meet AVX2 instructions. For the same reason the files
// of this folder with an instruction set in their name use nothing from the standard library at run time.
//
// Kernels are up to 3 times slower when one of their building blocks isn't inlined: mark each with
// SIMD_INLINE. Templates take the number of columns, since vector types lose their alignment as template
// arguments.
#if defined(__AVX2__)
#define SIMD_NAMESPACE avx2
#elif defined(__SSE4_1__)
#define SIMD_NAMESPACE sse4
#elif defined(__SSSE3__)
#define SIMD_NAMESPACE ssse3
#else
#define SIMD_NAMESPACE sse2
#endif
#define SIMD_INLINE [[gnu::always_inline]] inline
#define SIMD_INLINE_LAMBDA __attribute__((always_inline))

namespace dec_hevc_core::SIMD_NAMESPACE {

template <int Columns> struct lanes { using type = __m128i; };
#ifdef __AVX2__
constexpr int widest = 16;
template <> struct lanes<16> { using type = __m256i; };
#else
constexpr int widest = 8;
#endif
template <int Columns> using reg = typename lanes<Columns>::type;

// 16-bit lanes
SIMD_INLINE __m128i add16(__m128i a, __m128i b) { return _mm_add_epi16(a, b); }
SIMD_INLINE __m128i sub16(__m128i a, __m128i b) { return _mm_sub_epi16(a, b); }
SIMD_INLINE __m128i mul16(__m128i a, __m128i b) { return _mm_mullo_epi16(a, b); }
SIMD_INLINE __m128i add_saturated(__m128i a, __m128i b) { return _mm_adds_epi16(a, b); }
SIMD_INLINE __m128i left16(__m128i a, int n) { return _mm_slli_epi16(a, n); }
SIMD_INLINE __m128i right16(__m128i a, int n) { return _mm_srai_epi16(a, n); }
SIMD_INLINE __m128i right16_unsigned(__m128i a, int n) { return _mm_srli_epi16(a, n); }
SIMD_INLINE __m128i clamp16(__m128i a, __m128i max) {
    return _mm_max_epi16(_mm_min_epi16(a, max), _mm_setzero_si128());
}
SIMD_INLINE __m128i either(__m128i a, __m128i b) { return _mm_or_si128(a, b); }

// Pairs of 16-bit lanes and 32-bit lanes. low and high put the lanes of a and b side by side, each for one
// half of the columns; pack takes both halves back.
SIMD_INLINE __m128i low(__m128i a, __m128i b) { return _mm_unpacklo_epi16(a, b); }
SIMD_INLINE __m128i high(__m128i a, __m128i b) { return _mm_unpackhi_epi16(a, b); }
SIMD_INLINE __m128i multiply_pairs(__m128i a, __m128i b) { return _mm_madd_epi16(a, b); }
SIMD_INLINE __m128i pack(__m128i a, __m128i b) { return _mm_packs_epi32(a, b); }
SIMD_INLINE __m128i add32(__m128i a, __m128i b) { return _mm_add_epi32(a, b); }
SIMD_INLINE __m128i sub32(__m128i a, __m128i b) { return _mm_sub_epi32(a, b); }
SIMD_INLINE __m128i right32(__m128i a, int n) { return _mm_srai_epi32(a, n); }
SIMD_INLINE __m128i right32(__m128i a, __m128i n) { return _mm_sra_epi32(a, n); }
SIMD_INLINE __m128i left32(__m128i a, __m128i n) { return _mm_sll_epi32(a, n); }

template <int Columns> SIMD_INLINE reg<Columns> all16(int v) { return _mm_set1_epi16(short(v)); }
template <int Columns> SIMD_INLINE reg<Columns> all32(int v) { return _mm_set1_epi32(v); }

// No address needs to be aligned.
template <int Bytes> SIMD_INLINE __m128i load_bytes(const void* p) {
    if constexpr (Bytes == 16) {
        return _mm_loadu_si128(static_cast<const __m128i*>(p));
    } else if constexpr (Bytes == 8) {
        return _mm_loadl_epi64(static_cast<const __m128i*>(p));
    } else {
        int v = 0;
        __builtin_memcpy(&v, p, Bytes);
        return _mm_cvtsi32_si128(v);
    }
}
template <int Bytes> SIMD_INLINE void store_bytes(void* p, __m128i v) {
    if constexpr (Bytes == 16) {
        _mm_storeu_si128(static_cast<__m128i*>(p), v);
    } else if constexpr (Bytes == 8) {
        _mm_storel_epi64(static_cast<__m128i*>(p), v);
    } else {
        const int low_lane = _mm_cvtsi128_si32(v);
        __builtin_memcpy(p, &low_lane, Bytes);
    }
}

#ifdef __AVX2__
SIMD_INLINE __m256i add16(__m256i a, __m256i b) { return _mm256_add_epi16(a, b); }
SIMD_INLINE __m256i sub16(__m256i a, __m256i b) { return _mm256_sub_epi16(a, b); }
SIMD_INLINE __m256i mul16(__m256i a, __m256i b) { return _mm256_mullo_epi16(a, b); }
SIMD_INLINE __m256i add_saturated(__m256i a, __m256i b) { return _mm256_adds_epi16(a, b); }
SIMD_INLINE __m256i left16(__m256i a, int n) { return _mm256_slli_epi16(a, n); }
SIMD_INLINE __m256i right16(__m256i a, int n) { return _mm256_srai_epi16(a, n); }
SIMD_INLINE __m256i right16_unsigned(__m256i a, int n) { return _mm256_srli_epi16(a, n); }
SIMD_INLINE __m256i clamp16(__m256i a, __m256i max) {
    return _mm256_max_epi16(_mm256_min_epi16(a, max), _mm256_setzero_si256());
}
SIMD_INLINE __m256i either(__m256i a, __m256i b) { return _mm256_or_si256(a, b); }
SIMD_INLINE __m256i low(__m256i a, __m256i b) { return _mm256_unpacklo_epi16(a, b); }
SIMD_INLINE __m256i high(__m256i a, __m256i b) { return _mm256_unpackhi_epi16(a, b); }
SIMD_INLINE __m256i multiply_pairs(__m256i a, __m256i b) { return _mm256_madd_epi16(a, b); }
SIMD_INLINE __m256i pack(__m256i a, __m256i b) { return _mm256_packs_epi32(a, b); }
SIMD_INLINE __m256i add32(__m256i a, __m256i b) { return _mm256_add_epi32(a, b); }
SIMD_INLINE __m256i sub32(__m256i a, __m256i b) { return _mm256_sub_epi32(a, b); }
SIMD_INLINE __m256i right32(__m256i a, int n) { return _mm256_srai_epi32(a, n); }
SIMD_INLINE __m256i right32(__m256i a, __m128i n) { return _mm256_sra_epi32(a, n); }
SIMD_INLINE __m256i left32(__m256i a, __m128i n) { return _mm256_sll_epi32(a, n); }
template <> SIMD_INLINE __m256i all16<16>(int v) { return _mm256_set1_epi16(short(v)); }
template <> SIMD_INLINE __m256i all32<16>(int v) { return _mm256_set1_epi32(v); }
SIMD_INLINE __m256i load_16(const uint8_t* p) { return _mm256_cvtepu8_epi16(load_bytes<16>(p)); }
template <class Value> SIMD_INLINE __m256i load_16(const Value* p) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
}
SIMD_INLINE void store_16(uint8_t* p, __m256i v) {
    store_bytes<16>(p, _mm256_castsi256_si128(_mm256_permute4x64_epi64(_mm256_packus_epi16(v, v), 8)));
}
template <class Value> SIMD_INLINE void store_16(Value* p, __m256i v) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v);
}
#endif

// Samples or intermediate values to 16-bit lanes and back. Bytes are saturated when they are stored.
template <int Columns, class Value> SIMD_INLINE reg<Columns> load(const Value* p) {
    if constexpr (Columns == 16)
        return load_16(p);
    else if constexpr (sizeof(Value) == 1)
        return _mm_unpacklo_epi8(load_bytes<Columns>(p), _mm_setzero_si128());
    else
        return load_bytes<2 * Columns>(p);
}
template <int Columns, class Value> SIMD_INLINE void store(Value* p, reg<Columns> v) {
    if constexpr (Columns == 16)
        store_16(p, v);
    else if constexpr (sizeof(Value) == 1)
        store_bytes<Columns>(p, _mm_packus_epi16(v, v));
    else
        store_bytes<2 * Columns>(p, v);
}

} // namespace dec_hevc_core::SIMD_NAMESPACE
