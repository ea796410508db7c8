// Eight groups of samples side by side, in the vector registers that every x86-64 processor has.
#pragma once

#include "convert/sample_lane.hpp"

#include <emmintrin.h>

#include <array>
#include <bit>

// Arithmetic is that of the language: u16x8 + u16x8, f32x4 * 2.0f. Intrinsics take any128.
template <class Number> struct register_of { typedef Number type __attribute__((vector_size(16))); };
using u16x8 = register_of<uint16_t>::type;
using i16x8 = register_of<int16_t>::type;
using u32x4 = register_of<uint32_t>::type;
using f32x4 = register_of<float>::type;
using any128 = register_of<long long>::type;

// Eight numbers of 32 bits.
template <class Register> struct register_pair {
    using number = std::remove_cvref_t<decltype(Register{}[0])>;
    Register low, high;

    template <class Action> LANE_INLINE register_pair each(Action action) const {
        return {action(low), action(high)};
    }
    friend LANE_INLINE register_pair operator+(register_pair a, register_pair b) {
        return {a.low + b.low, a.high + b.high};
    }
    friend LANE_INLINE register_pair operator-(register_pair a, register_pair b) {
        return {a.low - b.low, a.high - b.high};
    }
    friend LANE_INLINE register_pair operator|(register_pair a, register_pair b) {
        return {a.low | b.low, a.high | b.high};
    }
    friend LANE_INLINE register_pair operator+(register_pair a, number b) { return {a.low + b, a.high + b}; }
    friend LANE_INLINE register_pair operator-(register_pair a, number b) { return {a.low - b, a.high - b}; }
    friend LANE_INLINE register_pair operator*(register_pair a, number b) { return {a.low * b, a.high * b}; }
    friend LANE_INLINE register_pair operator/(register_pair a, number b) { return {a.low / b, a.high / b}; }
    friend LANE_INLINE register_pair operator&(register_pair a, number b) { return {a.low & b, a.high & b}; }
    friend LANE_INLINE register_pair operator<<(register_pair a, int n) { return {a.low << n, a.high << n}; }
    friend LANE_INLINE register_pair operator>>(register_pair a, int n) { return {a.low >> n, a.high >> n}; }
};

struct eight_samples {
    static constexpr int width = 8;
    using small = i16x8;
    using real = register_pair<f32x4>;
    using word = register_pair<u32x4>;
    template <class Sample>
    using of = std::conditional_t<std::is_same_v<Sample, float>, real,
                                  std::conditional_t<sizeof(Sample) == 4, word, u16x8>>;

    // Whether so many numbers in turn can be loaded or stored.
    template <class Sample> static constexpr bool loads(size_t turns) {
        return turns <= 4 || (turns == 6 && sizeof(Sample) == 2);
    }
    template <class Sample> static constexpr bool stores(size_t turns) {
        return turns == 6 ? sizeof(Sample) == 2 : turns <= 4 && (turns != 3 || sizeof(Sample) < 4);
    }

    template <class Sample, size_t Turns>
    static LANE_INLINE std::array<of<Sample>, Turns> load(const uint8_t* in) {
        std::array<of<Sample>, Turns> numbers;
        if constexpr (sizeof(Sample) == 4) {
            const auto r = take_apart<4, Turns>(read<2 * Turns>(in));
            using half = decltype(numbers[0].low);
            for (size_t i = 0; i < Turns; ++i) numbers[i] = {half(r[2 * i]), half(r[2 * i + 1])};
        } else if constexpr (sizeof(Sample) == 2) {
            const auto r = take_apart<2, Turns>(read<Turns>(in));
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16x8(r[i]);
        } else if constexpr (Turns == 2) {
            const auto pairs = u16x8(read<1>(in)[0]);
            numbers = {pairs & uint16_t{255}, pairs >> 8};
        } else if constexpr (Turns == 4) {
            const auto r = take_apart<1, Turns>(read<2>(in));
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16x8(interleave<1>(r[i / 2], any128{}, i % 2));
        } else {
            std::array<any128, Turns> r;
            for (size_t i = 0; i < Turns; ++i)
                r[i] = interleave<1>(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(in + 8 * i)), any128{},
                                     false);
            r = take_apart<2, Turns>(r);
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16x8(r[i]);
        }
        return numbers;
    }

    // Writes the numbers in turn. None may be beyond what its sample holds.
    template <class Sample, class... Numbers>
    static LANE_INLINE void store(uint8_t* out, Numbers... numbers) {
        constexpr size_t turns = sizeof...(Numbers);
        if constexpr (sizeof(Sample) == 4) {
            std::array<any128, 2 * turns> r;
            size_t i = 0;
            ((r[i++] = any128(numbers.low), r[i++] = any128(numbers.high)), ...);
            write(out, put_together<4, turns>(r));
        } else if constexpr (turns == 3) {
            store_three<Sample>(out, numbers...);
        } else if constexpr (turns == 6) {
            store_six(out, numbers...);
        } else if constexpr (sizeof(Sample) == 2) {
            write(out, put_together<2, turns>(std::array{any128(numbers)...}));
        } else if constexpr (turns == 1) {
            _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(any128(numbers)..., any128{}));
        } else {
            write(out, put_together<2, turns / 2>(pairs_of_bytes(numbers...)));
        }
    }

    // The same numbers for another kind of sample.
    template <class To> static LANE_INLINE of<To> as(u16x8 value) {
        if constexpr (sizeof(To) < 4)
            return value;
        else
            return {u32x4(interleave<2>(any128(value), any128{}, false)),
                    u32x4(interleave<2>(any128(value), any128{}, true))};
    }
    template <class To> static LANE_INLINE of<To> as(word value) {
        // With the sign of their lower halves, they get through the saturation.
        const auto half = [](u32x4 words) LANE_INLINE_LAMBDA {
            return _mm_srai_epi32(_mm_slli_epi32(any128(words), 16), 16);
        };
        if constexpr (sizeof(To) < 4)
            return u16x8(_mm_packs_epi32(half(value.low), half(value.high)));
        else
            return value;
    }
    template <class Sample> static LANE_INLINE of<Sample> all(Sample value) {
        if constexpr (sizeof(Sample) == 4)
            return of<Sample>{} + value;
        else
            return u16x8{} + uint16_t{value};
    }

    // Colours of 8 bits.
    static LANE_INLINE i16x8 to_small(u16x8 sample) { return i16x8(sample); }
    static LANE_INLINE u16x8 to_sample(i16x8 value) { return u16x8(value); }
    static LANE_INLINE i16x8 clip(i16x8 value, int16_t black, int16_t white) {
        return i16x8(
            _mm_min_epi16(_mm_max_epi16(any128(value), _mm_set1_epi16(black)), _mm_set1_epi16(white)));
    }
    static LANE_INLINE i16x8 shift_right(i16x8 sum, int shift) { return sum >> shift; }
    static LANE_INLINE i16x8 high_product(i16x8 value, int16_t factor, int shift) {
        return i16x8(_mm_mulhi_epi16(any128(value << shift), _mm_set1_epi16(factor)));
    }

    // Colours as real numbers.
    static LANE_INLINE real to_real(u16x8 sample) {
        const word words = as<uint32_t>(sample);
        return {f32x4(_mm_cvtepi32_ps(any128(words.low))), f32x4(_mm_cvtepi32_ps(any128(words.high)))};
    }
    static LANE_INLINE real clip(real value, float black, float white) {
        return value.each([=](f32x4 v) LANE_INLINE_LAMBDA {
            return f32x4(_mm_min_ps(_mm_max_ps(v, _mm_set1_ps(black)), _mm_set1_ps(white)));
        });
    }
    // To the nearest number, halves to even. The value has to be in the sample's range.
    template <class Sample> static LANE_INLINE u16x8 nearest(real value) {
        const __m128i low = _mm_cvtps_epi32(value.low), high = _mm_cvtps_epi32(value.high);
        if constexpr (sizeof(Sample) == 1) return u16x8(_mm_packs_epi32(low, high));
        return as<Sample>(word{u32x4(low), u32x4(high)});
    }

private:
    template <size_t Count> static LANE_INLINE std::array<any128, Count> read(const uint8_t* in) {
        std::array<any128, Count> r;
        std::memcpy(r.data(), in, sizeof r);
        return r;
    }
    template <size_t Count> static LANE_INLINE void write(uint8_t* out, const std::array<any128, Count>& r) {
        std::memcpy(out, r.data(), sizeof r);
    }

    // a0 b0 a1 b1 ... of elements of so many bytes, out of the lower or the upper halves.
    template <int Bytes> static LANE_INLINE any128 interleave(any128 a, any128 b, bool upper) {
        if constexpr (Bytes == 1) return upper ? _mm_unpackhi_epi8(a, b) : _mm_unpacklo_epi8(a, b);
        if constexpr (Bytes == 2) return upper ? _mm_unpackhi_epi16(a, b) : _mm_unpacklo_epi16(a, b);
        if constexpr (Bytes == 4) return upper ? _mm_unpackhi_epi32(a, b) : _mm_unpacklo_epi32(a, b);
    }

    // Interleaves the first half of everything with the second. Each time, element i gets to 2 * i: three
    // times sort eight groups by their elements, and once for each doubling of their length puts them
    // together.
    template <int Bytes, size_t Count>
    static LANE_INLINE std::array<any128, Count> interleave_halves(const std::array<any128, Count>& r) {
        std::array<any128, Count> result;
        for (size_t i = 0; i < Count; ++i) {
            const size_t a = i / 2, b = a + Count / 2;
            any128 second = r[b];
            if constexpr (Count % 2) second = any128{r[b][1], r[std::min(b + 1, Count - 1)][0]};
            result[i] = interleave<Bytes>(r[a], second, i % 2);
        }
        return result;
    }
    template <int Bytes, size_t Turns, size_t Count>
    static LANE_INLINE std::array<any128, Count> take_apart(std::array<any128, Count> r) {
        if constexpr (Turns > 1)
            for (int i = 0; i < 3; ++i) r = interleave_halves<Bytes>(r);
        return r;
    }
    template <int Bytes, size_t Turns, size_t Count>
    static LANE_INLINE std::array<any128, Count> put_together(std::array<any128, Count> r) {
        for (size_t i = 1; i < Turns; i *= 2) r = interleave_halves<Bytes>(r);
        return r;
    }

    template <class... More>
    static LANE_INLINE std::array<any128, 1 + sizeof...(More) / 2> pairs_of_bytes(u16x8 a, u16x8 b,
                                                                                  More... more) {
        if constexpr (sizeof...(More) == 0)
            return {any128(a | b << 8)};
        else
            return {any128(a | b << 8), pairs_of_bytes(more...)[0]};
    }

    // As four, the last of which is left out again.
    template <class Sample> static LANE_INLINE void store_three(uint8_t* out, u16x8 a, u16x8 b, u16x8 c) {
        if constexpr (sizeof(Sample) == 1) {
            auto r = put_together<2, 2>(pairs_of_bytes(a, b, c, u16x8{}));
            for (any128& pixels : r) pixels = (pixels & 0xFFFFFF) | (pixels >> 8 & 0xFFFFFF000000);
            store_twelve_each(out, r[0], r[1]);
        } else {
            const auto r = put_together<2, 4>(std::array{any128(a), any128(b), any128(c), any128{}});
            store_twelve_each(out, r[0], r[1]);
            store_twelve_each(out + 24, r[2], r[3]);
        }
    }
    // As eight, the last two of which the next store covers.
    template <class... Numbers> static LANE_INLINE void store_six(uint8_t* out, Numbers... numbers) {
        const auto r = put_together<2, 8>(std::array{any128(numbers)..., any128{}, any128{}});
        for (int i = 0; i < 7; ++i) std::memcpy(out + 12 * i, &r[i], sizeof r[i]);
        std::memcpy(out + 12 * 7, &r[7], 12);
    }
    // Six bytes of each half.
    static LANE_INLINE void store_twelve_each(uint8_t* out, any128 a, any128 b) {
        const auto close = [](any128 r) LANE_INLINE_LAMBDA {
            const any128 upper{0, r[1]};
            return any128(_mm_move_epi64(r)) | any128(_mm_srli_si128(upper, 2));
        };
        const any128 first = close(a), second = close(b);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), first | any128(_mm_slli_si128(second, 12)));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out + 16), _mm_srli_si128(second, 4));
    }
};

// Sixteen groups of bytes, for rows that only put them into another order.
struct sixteen_bytes {
    static constexpr int width = 16;
    template <class Sample> using of = any128;

    template <class Sample> static constexpr bool loads(size_t turns) {
        return std::is_same_v<Sample, uint8_t> && std::has_single_bit(turns) && turns <= 4;
    }
    template <class Sample> static constexpr bool stores(size_t turns) { return loads<Sample>(turns); }

    template <class Sample, size_t Turns>
    static LANE_INLINE std::array<any128, Turns> load(const uint8_t* in) {
        std::array<any128, Turns> r;
        std::memcpy(r.data(), in, sizeof r);
        // The bytes at even places come first, then those at odd ones.
        for (size_t turns = Turns; turns > 1; turns /= 2) {
            std::array<any128, Turns> sorted;
            for (size_t i = 0; i < Turns / 2; ++i) {
                const any128 a = r[2 * i], b = r[2 * i + 1], even = _mm_set1_epi16(255);
                sorted[i] = _mm_packus_epi16(a & even, b & even);
                sorted[i + Turns / 2] = _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8));
            }
            r = sorted;
        }
        return r;
    }

    template <class Sample, class... Bytes> static LANE_INLINE void store(uint8_t* out, Bytes... bytes) {
        constexpr size_t turns = sizeof...(Bytes);
        std::array<any128, turns> r{bytes...};
        for (size_t n = turns; n > 1; n /= 2) {
            std::array<any128, turns> mixed;
            for (size_t i = 0; i < turns / 2; ++i) {
                mixed[2 * i] = _mm_unpacklo_epi8(r[i], r[i + turns / 2]);
                mixed[2 * i + 1] = _mm_unpackhi_epi8(r[i], r[i + turns / 2]);
            }
            r = mixed;
        }
        for (size_t i = 0; i < turns; ++i) _mm_storeu_si128(reinterpret_cast<__m128i*>(out) + i, r[i]);
    }

    template <class Sample> static LANE_INLINE any128 all(Sample value) {
        return _mm_set1_epi8(static_cast<char>(value));
    }
};
