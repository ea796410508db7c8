// The vector registers that rows work in. Every x86-64 processor has those of 16 bytes. Files with rows are
// compiled a second time for AVX2, whose registers are two of these side by side: instructions treat both
// parts alike, and only what goes to memory has to tell them apart.
#pragma once

#include "platform/simd.hpp"

#include <cstddef>
#include <cstdint>
#include <cstring>

// Intrinsics that have no short name.
#ifdef __AVX2__
#define SIMD(name) _mm256_##name
#else
#define SIMD(name) _mm_##name
#endif

namespace hevc::convert {
inline namespace SIMD_SET {

using namespace simd;

#ifdef __AVX2__
inline constexpr int register_bytes = 32;
#else
inline constexpr int register_bytes = 16;
#endif

// Arithmetic is that of the language: u16s + u16s, f32s * 2.0f. The short names and intrinsics take any_bits.
template <class Number> struct register_of {
    typedef Number type __attribute__((vector_size(register_bytes)));
};
using u16s = register_of<uint16_t>::type;
using i16s = register_of<int16_t>::type;
using u32s = register_of<uint32_t>::type;
using f32s = register_of<float>::type;
using any_bits = register_of<long long>::type;

SIMD_INLINE any_bits load(const uint8_t* p) {
    any_bits r;
    std::memcpy(&r, p, sizeof r);
    return r;
}
SIMD_INLINE void store(uint8_t* p, any_bits r) { std::memcpy(p, &r, sizeof r); }

// 16 bytes for each part of a register, the second of which lies so many bytes behind the first.
template <size_t Apart> SIMD_INLINE any_bits load_parts(const uint8_t* p) {
#ifdef __AVX2__
    if constexpr (Apart != 16)
        return _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(p + Apart),
                                   reinterpret_cast<const __m128i*>(p));
#endif
    return load(p);
}
template <size_t Apart> SIMD_INLINE void store_parts(uint8_t* p, any_bits r) {
#ifdef __AVX2__
    if constexpr (Apart != 16)
        return _mm256_storeu2_m128i(reinterpret_cast<__m128i*>(p + Apart), reinterpret_cast<__m128i*>(p), r);
#endif
    store(p, r);
}
// Their first 8 bytes only.
template <size_t Apart> SIMD_INLINE void store_half_parts(uint8_t* p, any_bits r) {
    for (size_t part = 0; part < register_bytes / 16; ++part) {
        const long long half = r[2 * part];
        std::memcpy(p + part * Apart, &half, sizeof half);
    }
}
// 8 bytes for each part, as words.
template <size_t Apart> SIMD_INLINE u16s load_words_of_bytes(const uint8_t* p) {
#ifdef __AVX2__
    if constexpr (Apart == 8) return u16s(_mm256_cvtepu8_epi16(load_bytes<16>(p)));
    return u16s(_mm256_cvtepu8_epi16(_mm_unpacklo_epi64(load_bytes<8>(p), load_bytes<8>(p + Apart))));
#else
    return u16s(interleave_low8(load_bytes<8>(p), any_bits{}));
#endif
}

// a0 b0 a1 b1 ... of elements of so many bytes, out of the lower or the upper halves.
template <int Bytes> SIMD_INLINE any_bits interleave(any_bits a, any_bits b, bool upper) {
    if constexpr (Bytes == 1) return upper ? interleave_high8(a, b) : interleave_low8(a, b);
    if constexpr (Bytes == 2) return upper ? interleave_high(a, b) : interleave_low(a, b);
    if constexpr (Bytes == 4) return upper ? interleave_high32(a, b) : interleave_low32(a, b);
}

// Bytes within each part.
template <int Bytes> SIMD_INLINE any_bits shift_down(any_bits r) {
#ifdef __AVX2__
    return any_bits(_mm256_srli_si256(r, Bytes));
#else
    return any_bits(_mm_srli_si128(r, Bytes));
#endif
}
template <int Bytes> SIMD_INLINE any_bits shift_up(any_bits r) {
#ifdef __AVX2__
    return any_bits(_mm256_slli_si256(r, Bytes));
#else
    return any_bits(_mm_slli_si128(r, Bytes));
#endif
}

} // namespace SIMD_SET
} // namespace hevc::convert
