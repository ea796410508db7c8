// Short names for vector instructions, the same for registers of 16 bytes and for those of 32 that AVX2 has.
//
// A source file that includes this is compiled for one instruction set, and everything here gets into the
// namespace of that set: the linker must never hand a wide instruction to a processor that lacks it.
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

// name(a, b) for registers of both sizes. Shifts take b as a number, too.
#define SIMD_NAME(name, instruction)                                                                         \
    SIMD_NARROW(name, instruction, __m128i)                                                                  \
    SIMD_WIDE(name, instruction, __m256i)
#define SIMD_SHIFT(name, by_number, by_register)                                                             \
    SIMD_NARROW(name, by_number, int)                                                                        \
    SIMD_WIDE(name, by_number, int)                                                                          \
    SIMD_NARROW(name, by_register, __m128i)                                                                  \
    SIMD_WIDE(name, by_register, __m128i)
#define SIMD_NARROW(name, instruction, second)                                                               \
    SIMD_INLINE __m128i name(__m128i a, second b) { return _mm_##instruction(a, b); }
#ifdef __AVX2__
#define SIMD_WIDE(name, instruction, second)                                                                 \
    SIMD_INLINE __m256i name(__m256i a, second b) { return _mm256_##instruction(a, b); }
#else
#define SIMD_WIDE(name, instruction, second)
#endif

namespace simd {
inline namespace SIMD_SET {

// Lanes have 16 bits and a sign. Names with 8 are for bytes, which have none, those with 32 for 32 bits.
SIMD_NAME(add, add_epi16)
SIMD_NAME(add8, add_epi8)
SIMD_NAME(add32, add_epi32)
SIMD_NAME(subtract, sub_epi16)
SIMD_NAME(subtract8, sub_epi8)
SIMD_NAME(subtract32, sub_epi32)
SIMD_SHIFT(shift_left, slli_epi16, sll_epi16)
SIMD_SHIFT(shift_left32, slli_epi32, sll_epi32)
SIMD_SHIFT(shift_right, srai_epi16, sra_epi16)
SIMD_SHIFT(shift_right32, srai_epi32, sra_epi32)
SIMD_SHIFT(shift_right_unsigned, srli_epi16, srl_epi16)

// Results beyond the range become its end.
SIMD_NAME(add_saturated, adds_epi16)
SIMD_NAME(add_saturated_signed8, adds_epi8)
SIMD_NAME(add_unsigned, adds_epu16)
SIMD_NAME(subtract_unsigned, subs_epu16)

SIMD_NAME(lower, min_epi16)
SIMD_NAME(lower8, min_epu8)
SIMD_NAME(higher, max_epi16)
SIMD_NAME(higher8, max_epu8)
SIMD_NAME(mean_unsigned, avg_epu16)
SIMD_NAME(mean8, avg_epu8)

// All bits of a lane for yes, none for no.
SIMD_NARROW(both, and_si128, __m128i)
SIMD_WIDE(both, and_si256, __m256i)
SIMD_NAME(greater, cmpgt_epi16)
SIMD_NAME(equal, cmpeq_epi16)
SIMD_NAME(equal8, cmpeq_epi8)

// The lower half of products, and the upper one.
SIMD_NAME(multiply, mullo_epi16)
SIMD_NAME(multiply_high_unsigned, mulhi_epu16)
// a0 * b0 + a1 * b1 for every pair of neighbouring lanes, in 32 bits.
SIMD_NAME(multiply_pairs, madd_epi16)
#ifdef __SSSE3__
// The same for bytes, in 16 bits. Those of b have a sign.
SIMD_NAME(multiply_pairs8, maddubs_epi16)
// (a * b + 2^14) >> 15
SIMD_NAME(multiply_rounded, mulhrs_epi16)
// Bytes of a, by their numbers in b.
SIMD_NAME(look_up8, shuffle_epi8)
#endif

// These work on each half of a wide register for itself: interleave and pack undo each other, nothing else
// may depend on the order between them.

// a0 b0 a1 b1 ... from the low and from the high half.
SIMD_NAME(interleave_low, unpacklo_epi16)
SIMD_NAME(interleave_low8, unpacklo_epi8)
SIMD_NAME(interleave_low32, unpacklo_epi32)
SIMD_NAME(interleave_high, unpackhi_epi16)
SIMD_NAME(interleave_high8, unpackhi_epi8)
SIMD_NAME(interleave_high32, unpackhi_epi32)
// Out of lanes of 32 bits, and bytes out of those of 16, with saturation.
SIMD_NAME(pack, packs_epi32)
SIMD_NAME(pack8, packus_epi16)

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

} // namespace SIMD_SET
} // namespace simd
