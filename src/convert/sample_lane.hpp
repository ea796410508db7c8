// What the row templates work on at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

// One row of each component. Those that a row template does not use may be null.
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
    // out any address. One word for all of them is what lets compilers turn a row into vector instructions.
    template <class Sample, class... Numbers> static void store(uint8_t* out, Numbers... numbers) {
        constexpr size_t size = sizeof(Sample) * sizeof...(Numbers);
        if constexpr (std::is_integral_v<Sample> && (size == 2 || size == 4 || size == 8)) {
            using word_t =
                std::conditional_t<size == 2, uint16_t, std::conditional_t<size == 4, uint32_t, uint64_t>>;
            word_t word = 0;
            int place = 0;
            ((word |= static_cast<word_t>(static_cast<word_t>(static_cast<Sample>(numbers)) << place),
              place += 8 * sizeof(Sample)),
             ...);
            std::memcpy(out, &word, size);
        } else {
            const Sample samples[]{static_cast<Sample>(numbers)...};
            std::memcpy(out, samples, size);
        }
    }

    template <class Number> static Number clip(Number value, Number black, Number white) {
        return std::min(std::max(value, black), white);
    }

    // For samples of up to 16 bits.
    static number scale(number value, uint32_t factor, uint32_t rounding, int shift) {
        return static_cast<number>((static_cast<uint32_t>(value) * factor + rounding) >> shift);
    }

    // (value << shift) * factor, of which the upper half is kept: the factors are twice as wide as the
    // samples, and their product is twice as wide again. The shift is below 16.
    template <class Sample> static number high_product(number value, number factor, int shift) {
        if constexpr (sizeof(Sample) == 1) {
            return (static_cast<int16_t>(value << shift) * static_cast<int16_t>(factor)) >> 16;
        } else {
            // The same in 32 bits, which vector instructions have.
            const number low = (value * (factor & 0xFFFF)) >> 16;
            return (value * (factor >> 16) + low) >> (16 - shift);
        }
    }
};
