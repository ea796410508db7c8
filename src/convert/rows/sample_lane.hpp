// What the row templates work on at a time.
#pragma once

#include "convert/rows/registers.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

// For a loop whose stores change nothing that it loads: it needs no second form for rows that overlap.
#ifdef __clang__
#define ROWS_LIE_APART // would make it complain of loops that don't get vector instructions
#else
#define ROWS_LIE_APART _Pragma("GCC ivdep")
#endif

namespace hevc::convert {
inline namespace SIMD_SET {

// Samples of at most so many bits (8, 14 or 16) and the numbers that they are computed with. The narrower
// these are, the more of them compilers put into a vector register.
template <int Bits> struct sample_numbers {
    using stored = std::conditional_t<(Bits > 8), uint16_t, uint8_t>;
    using sum = std::conditional_t<(Bits > 8), int32_t, int16_t>; // of samples times factors
};

// Works on one sample at a time. Lanes for more, like word_lane, offer the same for row templates, and
// their rows end with this one.
struct one_sample {
    static constexpr int width = 1;
    using small = int16_t; // does for colours of 8 bits
    using real = float;
    template <class Sample> using of = Sample; // what samples are loaded into

    // Whether it can load and store so many numbers in turn.
    template <class Sample> static constexpr bool loads(size_t) { return true; }
    template <class Sample> static constexpr bool stores(size_t) { return true; }

    // Addresses may be odd.
    template <class Sample> static SIMD_INLINE Sample load(const Sample* p) {
        return load<Sample>(static_cast<const void*>(p));
    }
    template <class Sample> static SIMD_INLINE Sample load(const void* p) {
        Sample sample;
        std::memcpy(&sample, p, sizeof sample);
        return sample;
    }

    // Numbers that come in turn: the first ones of all, the second ones of all and so on.
    template <class Sample, size_t Turns>
    static SIMD_INLINE std::array<Sample, Turns> load(const uint8_t* in) {
        return [&]<size_t... I>(std::index_sequence<I...>) SIMD_INLINE_LAMBDA {
            return std::array{load<Sample>(static_cast<const void*>(in + I * sizeof(Sample)))...};
        }
        (std::make_index_sequence<Turns>());
    }

    // Writes the numbers in turn, to any address. One word for all of them is what lets compilers turn a row
    // into vector instructions.
    template <class Sample, class... Numbers>
    static SIMD_INLINE void store(uint8_t* out, Numbers... numbers) {
        constexpr size_t size = sizeof(Sample) * sizeof...(Numbers);
        if constexpr (std::is_integral_v<Sample> && (size == 2 || size == 4 || size == 8)) {
            using word_t =
                std::conditional_t<size == 2, uint16_t, std::conditional_t<size == 4, uint32_t, uint64_t>>;
            word_t word = 0;
            int place = 0;
            ((word |= word_t(word_t(Sample(numbers)) << place), place += 8 * sizeof(Sample)), ...);
            std::memcpy(out, &word, size);
        } else {
            const Sample samples[]{Sample(numbers)...};
            std::memcpy(out, samples, size);
        }
    }

    template <class Number> static Number clip(Number value, Number black, Number white) {
        return std::min(std::max(value, black), white);
    }

    // By 2 or more. Compilers shift vectors of 16-bit numbers by way of 32 bits, unless the shift is known to
    // them; half a product is faster.
    static int32_t shift_right(int32_t sum, int shift) { return sum >> shift; }
    static int16_t shift_right(int16_t sum, int shift) { return upper_half(sum, int16_t(1 << (16 - shift))); }

    static int16_t shift_rounded(int16_t sum, int shift) {
        return shift_right(int16_t(sum + (1 << (shift - 1))), shift);
    }

    // The upper half of (value << shift) * factor.
    static int16_t high_product(int16_t value, int16_t factor, int shift) {
        return upper_half(int16_t(value * int16_t(1 << shift)), factor);
    }

    // Between kinds of samples, and the numbers that colours are computed with.
    template <class To, class Number> static To as(Number value) { return To(value); }
    template <class Sample> static Sample all(Sample value) { return value; }
    static int16_t to_small(uint8_t sample) { return sample; }
    static uint8_t to_sample(int16_t value) { return uint8_t(value); }

    template <class Sample> static float to_real(Sample sample, float zero = 0) {
        return float(sample) - zero;
    }
    // Of what is no number, the first of two that are compared is lost.
    static float clip(float value, float black, float white) {
        value = value > black ? value : black;
        return value < white ? value : white;
    }
    // To the nearest number, halves to even. The sum has no room for a fraction, so that its last bits are
    // the number.
    static float rounded(float value) { return value + no_fraction - no_fraction; }
    template <class Sample> static Sample nearest(float value) {
        return Sample(std::bit_cast<int32_t>(value + no_fraction) - std::bit_cast<int32_t>(no_fraction));
    }

    // Without the fraction.
    static int16_t whole(float value) { return int16_t(std::clamp<float>(value, INT16_MIN, INT16_MAX)); }

private:
    static constexpr float no_fraction = 3 << 22;
    static int16_t upper_half(int16_t a, int16_t b) { return int16_t((a * b) >> 16); }
};

} // namespace SIMD_SET
} // namespace hevc::convert
