// What the row templates work on at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

// Makes a row, or a part of one, out of rows of up to three planes.
using row_inputs = const uint8_t* const*;

// `width` neighbouring samples, computed as numbers of 32 bits. A lane type for a wider instruction set
// offers the same and finishes its rows with this one.
struct one_sample {
    static constexpr int width = 1;
    using number = int32_t;
    using real = float;

    // Every Step-th sample from p on.
    template <int Step = 1, class Sample> static number load(const Sample* p) { return *p; }

    // Writes the numbers in turn: the first ones of all, the second ones of all and so on. Hosts may hand
    // out any address.
    template <class Sample, class... Numbers> static void store(uint8_t* out, Numbers... numbers) {
        const Sample samples[]{static_cast<Sample>(numbers)...};
        std::memcpy(out, samples, sizeof samples);
    }

    template <class Number> static Number clip(Number value, Number black, Number white) {
        return std::min(std::max(value, black), white);
    }

    // For samples of up to 16 bits.
    static number scale(number value, uint32_t factor, uint32_t rounding, int shift) {
        return static_cast<number>((static_cast<uint32_t>(value) * factor + rounding) >> shift);
    }

    // The upper half of a product whose factors are twice as wide as the samples.
    template <class Sample> static number high_product(number a, number b) {
        if constexpr (sizeof(Sample) == 1)
            return (static_cast<int16_t>(a) * static_cast<int16_t>(b)) >> 16;
        else
            return static_cast<number>((static_cast<int64_t>(a) * b) >> 32);
    }
};
