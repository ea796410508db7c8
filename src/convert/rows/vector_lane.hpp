// As many groups of samples side by side as a vector register has words, or bytes.
#pragma once

#include "convert/rows/registers.hpp"
#include "convert/rows/sample_lane.hpp"

#include <array>
#include <bit>

namespace hevc::convert {
inline namespace SIMD_SET {

// As many numbers of 32 bits as a register has words.
template <class Register> struct register_pair {
    using number = std::remove_cvref_t<decltype(Register{}[0])>;
    Register low, high;

    template <class Action> SIMD_INLINE register_pair each(Action action) const {
        return {action(low), action(high)};
    }
    friend SIMD_INLINE register_pair operator+(register_pair a, register_pair b) {
        return {a.low + b.low, a.high + b.high};
    }
    friend SIMD_INLINE register_pair operator-(register_pair a, register_pair b) {
        return {a.low - b.low, a.high - b.high};
    }
    friend SIMD_INLINE register_pair operator|(register_pair a, register_pair b) {
        return {a.low | b.low, a.high | b.high};
    }
    friend SIMD_INLINE register_pair operator+(register_pair a, number b) { return {a.low + b, a.high + b}; }
    friend SIMD_INLINE register_pair operator-(register_pair a, number b) { return {a.low - b, a.high - b}; }
    friend SIMD_INLINE register_pair operator*(register_pair a, number b) { return {a.low * b, a.high * b}; }
    friend SIMD_INLINE register_pair operator/(register_pair a, number b) { return {a.low / b, a.high / b}; }
    friend SIMD_INLINE register_pair operator&(register_pair a, number b) { return {a.low & b, a.high & b}; }
    friend SIMD_INLINE register_pair operator<<(register_pair a, int n) { return {a.low << n, a.high << n}; }
    friend SIMD_INLINE register_pair operator>>(register_pair a, int n) { return {a.low >> n, a.high >> n}; }
};

struct word_lane {
    static constexpr int width = register_bytes / 2;
    using small = i16s;
    using real = register_pair<f32s>;
    using word = register_pair<u32s>;
    template <class Sample>
    using of = std::conditional_t<std::is_same_v<Sample, float>, real,
                                  std::conditional_t<sizeof(Sample) == 4, word, u16s>>;

    // Whether so many numbers in turn can be loaded or stored.
    template <class Sample> static constexpr bool loads(size_t turns) {
        return turns <= 4 || (turns == 6 && sizeof(Sample) == 2);
    }
    template <class Sample> static constexpr bool stores(size_t turns) {
        if (turns > 4) return (turns == 6 || turns == 8) && sizeof(Sample) == 2;
        return turns != 3 || sizeof(Sample) < 4;
    }

    template <class Sample, size_t Turns>
    static SIMD_INLINE std::array<of<Sample>, Turns> load(const uint8_t* in) {
        std::array<of<Sample>, Turns> numbers;
        if constexpr (sizeof(Sample) == 4) {
            const auto r = take_apart<4, Turns>(read<2 * Turns>(in));
            using half = decltype(numbers[0].low);
            for (size_t i = 0; i < Turns; ++i) numbers[i] = {half(r[2 * i]), half(r[2 * i + 1])};
        } else if constexpr (sizeof(Sample) == 2) {
            const auto r = take_apart<2, Turns>(read<Turns>(in));
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16s(r[i]);
        } else if constexpr (Turns == 2) {
            const auto pairs = u16s(read<1>(in)[0]);
            numbers = {pairs & uint16_t{255}, pairs >> 8};
        } else if constexpr (Turns == 4) {
            const auto r = take_apart<1, Turns>(read<2>(in));
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16s(interleave<1>(r[i / 2], any_bits{}, i % 2));
        } else {
            std::array<any_bits, Turns> r;
            for (size_t i = 0; i < Turns; ++i) r[i] = any_bits(load_words_of_bytes<8 * Turns>(in + 8 * i));
            r = take_apart<2, Turns>(r);
            for (size_t i = 0; i < Turns; ++i) numbers[i] = u16s(r[i]);
        }
        return numbers;
    }

    // Writes the numbers in turn. None may be beyond what its sample holds.
    template <class Sample, class... Numbers>
    static SIMD_INLINE void store(uint8_t* out, Numbers... numbers) {
        constexpr size_t turns = sizeof...(Numbers);
        if constexpr (sizeof(Sample) == 4) {
            std::array<any_bits, 2 * turns> r;
            size_t i = 0;
            ((r[i++] = any_bits(numbers.low), r[i++] = any_bits(numbers.high)), ...);
            write(out, put_together<4, turns>(r));
        } else if constexpr (turns == 3) {
            store_three<Sample>(out, numbers...);
        } else if constexpr (turns == 6) {
            store_six(out, numbers...);
        } else if constexpr (sizeof(Sample) == 2) {
            write(out, put_together<2, turns>(std::array{any_bits(numbers)...}));
        } else if constexpr (turns == 1) {
            store_half_parts<8>(out, pack8(any_bits(numbers)..., any_bits{}));
        } else {
            write(out, put_together<2, turns / 2>(pairs_of_bytes(numbers...)));
        }
    }

    // The same numbers for another kind of sample.
    template <class To> static SIMD_INLINE u16s as(u16s value) { return value; }
    // Those have no more than 16 bits.
    template <class To> static SIMD_INLINE u16s as(word value) {
#ifdef __AVX2__
        return u16s(_mm256_packus_epi32(any_bits(value.low), any_bits(value.high)));
#else
        // Numbers around 0 get through the saturation.
        constexpr uint16_t middle = 1 << 15;
        const word around_0 = value - uint32_t{middle};
        return u16s(pack(any_bits(around_0.low), any_bits(around_0.high))) + middle;
#endif
    }
    template <class Sample> static SIMD_INLINE of<Sample> all(Sample value) {
        if constexpr (sizeof(Sample) == 4)
            return of<Sample>{} + value;
        else
            return u16s{} + uint16_t{value};
    }

    // Colours of 8 bits.
    static SIMD_INLINE i16s to_small(u16s sample) { return i16s(sample); }
    static SIMD_INLINE u16s to_sample(i16s value) { return u16s(value); }
    static SIMD_INLINE i16s clip(i16s value, int16_t black, int16_t white) {
        return i16s(lower(higher(any_bits(value), SIMD(set1_epi16)(black)), SIMD(set1_epi16)(white)));
    }
    static SIMD_INLINE i16s shift_rounded(i16s sum, int shift) {
#ifdef __AVX2__
        return i16s(multiply_rounded(any_bits(sum), SIMD(set1_epi16)(1 << (15 - shift))));
#else
        const auto half = int16_t(1 << (shift - 1));
        return (sum + half) >> shift;
#endif
    }
    static SIMD_INLINE i16s high_product(i16s value, int16_t factor, int shift) {
        return i16s(SIMD(mulhi_epi16)(any_bits(value << shift), SIMD(set1_epi16)(factor)));
    }

    // Colours as real numbers.
    static SIMD_INLINE real to_real(u16s sample, float zero = 0) {
        // The last bits of a number that has none behind the point.
        constexpr float first = 1 << 23;
        const any_bits upper = SIMD(set1_epi16)(std::bit_cast<uint32_t>(first) >> 16);
        return real{f32s(interleave<2>(any_bits(sample), upper, false)),
                    f32s(interleave<2>(any_bits(sample), upper, true))} -
               (first + zero);
    }
    static SIMD_INLINE real clip(real value, float black, float white) {
        return value.each([=](f32s v) SIMD_INLINE_LAMBDA {
            return f32s(SIMD(min_ps)(SIMD(max_ps)(v, SIMD(set1_ps)(black)), SIMD(set1_ps)(white)));
        });
    }
    // To the nearest number, halves to even. The value has to be in the sample's range.
    template <class Sample> static SIMD_INLINE u16s nearest(real value) {
        const any_bits low = any_bits(SIMD(cvtps_epi32)(value.low)),
                       high = any_bits(SIMD(cvtps_epi32)(value.high));
        if constexpr (sizeof(Sample) == 1) return u16s(pack(low, high));
        return as<Sample>(word{u32s(low), u32s(high)});
    }
    static SIMD_INLINE real rounded(real value) {
#ifdef __AVX2__
        constexpr int nearest = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;
        return value.each([](f32s v) SIMD_INLINE_LAMBDA { return f32s(_mm256_round_ps(v, nearest)); });
#else
        return value.each([](f32s v)
                              SIMD_INLINE_LAMBDA { return f32s(_mm_cvtepi32_ps(_mm_cvtps_epi32(v))); });
#endif
    }
    static SIMD_INLINE i16s whole(real value) {
        return i16s(pack(any_bits(SIMD(cvttps_epi32)(value.low)), any_bits(SIMD(cvttps_epi32)(value.high))));
    }

private:
    template <size_t Count> static SIMD_INLINE std::array<any_bits, Count> read(const uint8_t* in) {
        std::array<any_bits, Count> r;
        for (size_t i = 0; i < Count; ++i) r[i] = load_parts<16 * Count>(in + 16 * i);
        return r;
    }
    template <size_t Count>
    static SIMD_INLINE void write(uint8_t* out, const std::array<any_bits, Count>& r) {
        for (size_t i = 0; i < Count; ++i) store_parts<16 * Count>(out + 16 * i, r[i]);
    }

    // The upper halves of one and the lower ones of the other.
    static SIMD_INLINE any_bits between(any_bits a, any_bits b) {
        using halves = register_of<double>::type;
        return any_bits(SIMD(shuffle_pd)(halves(a), halves(b), register_bytes == 16 ? 1 : 5));
    }

    // Interleaves the first half of everything with the second. Each time, element i gets to 2 * i: three
    // times sort eight groups by their elements, and once for each doubling of their length puts them
    // together.
    template <int Bytes, size_t Count>
    static SIMD_INLINE std::array<any_bits, Count> interleave_halves(const std::array<any_bits, Count>& r) {
        std::array<any_bits, Count> result;
        for (size_t i = 0; i < Count; ++i) {
            const size_t a = i / 2, b = a + Count / 2;
            any_bits second = r[b];
            if constexpr (Count % 2) second = between(r[b], r[std::min(b + 1, Count - 1)]);
            result[i] = interleave<Bytes>(r[a], second, i % 2);
        }
        return result;
    }
    template <int Bytes, size_t Turns, size_t Count>
    static SIMD_INLINE std::array<any_bits, Count> take_apart(std::array<any_bits, Count> r) {
        if constexpr (Turns > 1)
            for (int i = 0; i < 3; ++i) r = interleave_halves<Bytes>(r);
        return r;
    }
    template <int Bytes, size_t Turns, size_t Count>
    static SIMD_INLINE std::array<any_bits, Count> put_together(std::array<any_bits, Count> r) {
        for (size_t i = 1; i < Turns; i *= 2) r = interleave_halves<Bytes>(r);
        return r;
    }

    template <class... More>
    static SIMD_INLINE std::array<any_bits, 1 + sizeof...(More) / 2> pairs_of_bytes(u16s a, u16s b,
                                                                                    More... more) {
        if constexpr (sizeof...(More) == 0)
            return {any_bits(a | b << 8)};
        else
            return {any_bits(a | b << 8), pairs_of_bytes(more...)[0]};
    }

    // As four, the last of which is left out again.
    template <class Sample> static SIMD_INLINE void store_three(uint8_t* out, u16s a, u16s b, u16s c) {
        if constexpr (sizeof(Sample) == 1) {
            auto r = put_together<2, 2>(pairs_of_bytes(a, b, c, u16s{}));
            for (any_bits& pixels : r) pixels = (pixels & 0xFFFFFF) | (pixels >> 8 & 0xFFFFFF000000);
            store_twelve_each<24>(out, r[0], r[1]);
        } else {
            const auto r = put_together<2, 4>(std::array{any_bits(a), any_bits(b), any_bits(c), any_bits{}});
            store_twelve_each<48>(out, r[0], r[1]);
            store_twelve_each<48>(out + 24, r[2], r[3]);
        }
    }
    // As eight, the last two of which the next store covers.
    template <class... Numbers> static SIMD_INLINE void store_six(uint8_t* out, Numbers... numbers) {
        constexpr size_t apart = 96;
        const auto r = put_together<2, 8>(std::array{any_bits(numbers)..., any_bits{}, any_bits{}});
        for (int i = 0; i < 7; ++i) store_parts<apart>(out + 12 * i, r[i]);
        store_half_parts<apart>(out + 12 * 7, r[7]);
        store_half_parts<apart>(out + 12 * 7 + 4, shift_down<4>(r[7]));
    }
    // Six bytes of each half.
    template <size_t Apart> static SIMD_INLINE void store_twelve_each(uint8_t* out, any_bits a, any_bits b) {
        const auto close = [](any_bits r) SIMD_INLINE_LAMBDA {
            const any_bits lower = SIMD(unpacklo_epi64)(r, any_bits{});
            return lower | shift_down<2>(r ^ lower);
        };
        const any_bits first = close(a), second = close(b);
        store_parts<Apart>(out, first | shift_up<12>(second));
        store_half_parts<Apart>(out + 16, shift_down<4>(second));
    }
};

// Groups of bytes, for rows that only put them into another order.
struct byte_lane {
    static constexpr int width = register_bytes;
    template <class Sample> using of = any_bits;

    template <class Sample> static constexpr bool loads(size_t turns) {
        return std::is_same_v<Sample, uint8_t> && std::has_single_bit(turns) && turns <= 4;
    }
    template <class Sample> static constexpr bool stores(size_t turns) { return loads<Sample>(turns); }

    template <class Sample, size_t Turns>
    static SIMD_INLINE std::array<any_bits, Turns> load(const uint8_t* in) {
        std::array<any_bits, Turns> r;
        for (size_t i = 0; i < Turns; ++i) r[i] = load_parts<16 * Turns>(in + 16 * i);
        // The bytes at even places come first, then those at odd ones.
        for (size_t turns = Turns; turns > 1; turns /= 2) {
            std::array<any_bits, Turns> sorted;
            for (size_t i = 0; i < Turns / 2; ++i) {
                const any_bits a = r[2 * i], b = r[2 * i + 1], even = SIMD(set1_epi16)(255);
                sorted[i] = pack8(a & even, b & even);
                sorted[i + Turns / 2] = pack8(shift_right_unsigned(a, 8), shift_right_unsigned(b, 8));
            }
            r = sorted;
        }
        return r;
    }

    template <class Sample, class... Bytes> static SIMD_INLINE void store(uint8_t* out, Bytes... bytes) {
        constexpr size_t turns = sizeof...(Bytes);
        std::array<any_bits, turns> r{bytes...};
        for (size_t n = turns; n > 1; n /= 2) {
            std::array<any_bits, turns> mixed;
            for (size_t i = 0; i < turns / 2; ++i) {
                mixed[2 * i] = interleave_low8(r[i], r[i + turns / 2]);
                mixed[2 * i + 1] = interleave_high8(r[i], r[i + turns / 2]);
            }
            r = mixed;
        }
        for (size_t i = 0; i < turns; ++i) store_parts<16 * turns>(out + 16 * i, r[i]);
    }

    template <class Sample> static SIMD_INLINE any_bits all(Sample value) {
        return SIMD(set1_epi8)(char(value));
    }
};

} // namespace SIMD_SET
} // namespace hevc::convert
