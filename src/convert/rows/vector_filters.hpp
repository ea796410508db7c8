// Filters and range maps, a register full of samples at a time. Above 8 bits, compilers miss the instructions
// that sum two products or give the upper halves of products; up to 8 bits, the one that packs and clips.
#pragma once

#include "convert/range_map.hpp"
#include "convert/resampling.hpp"
#include "convert/rows/registers.hpp"
#include "convert/rows/vector_lane.hpp"

#include <array>

namespace hevc::convert {
inline namespace SIMD_SET {

SIMD_INLINE any_bits all(int value) { return SIMD(set1_epi16)(int16_t(value)); }

// Samples of 16 bits count from the middle of their range, as numbers with a sign.
template <int Bits> class four_taps {
public:
    four_taps(const resampling_filter::coefficients& taps, const resampling_filter& filter)
        : ab_(pair(taps[0], taps[1])),
          cd_(pair(taps[2], taps[3])),
          rounding_(SIMD(set1_epi32)(1 << (filter.shift - 1))),
          black_(all(filter.levels.black - middle)),
          white_(all(filter.levels.white - middle)),
          shift_(_mm_cvtsi32_si128(filter.shift)) {}

    static SIMD_INLINE any_bits from_middle(any_bits samples) {
        return Bits == 16 ? samples ^ all(middle) : samples;
    }
    // Results of 32 bits, out of pairs of samples for the first two and the last two taps.
    SIMD_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        const any_bits products = add32(multiply_pairs(ab, ab_), multiply_pairs(cd, cd_));
        return shift_right32(add32(products, rounding_), shift_);
    }
    SIMD_INLINE any_bits clip(any_bits low, any_bits high) const {
        return from_middle(lower(higher(pack(low, high), black_), white_));
    }
    // Out of samples for each tap.
    SIMD_INLINE any_bits filter(any_bits a, any_bits b, any_bits c, any_bits d) const {
        return clip(sum(interleave_low(a, b), interleave_low(c, d)),
                    sum(interleave_high(a, b), interleave_high(c, d)));
    }

private:
    static constexpr int middle = Bits == 16 ? 1 << 15 : 0;
    static any_bits pair(int first, int second) { return SIMD(set1_epi32)(uint16_t(first) | second * 65536); }
    const any_bits ab_, cd_, rounding_, black_, white_;
    const __m128i shift_;
};

// The same for samples of 8 bits, in words. Their taps have 7, so that no sum needs more than 16.
template <> class four_taps<8> {
public:
    four_taps(const resampling_filter::coefficients& taps, const resampling_filter& filter)
        : taps_(prepare(taps)),
          black_(SIMD(set1_epi8)(char(filter.levels.black))),
          white_(SIMD(set1_epi8)(char(filter.levels.white))),
          shift_(filter.shift) {}

    static SIMD_INLINE any_bits from_middle(any_bits samples) { return samples; }
    SIMD_INLINE any_bits clip(any_bits low, any_bits high) const {
        return lower8(higher8(pack8(low, high), black_), white_);
    }

#ifdef __AVX2__
    SIMD_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        return round(multiply_pairs8(ab, taps_[0]), multiply_pairs8(cd, taps_[1]));
    }
    SIMD_INLINE any_bits filter(any_bits a, any_bits b, any_bits c, any_bits d) const {
        return clip(sum(interleave_low8(a, b), interleave_low8(c, d)),
                    sum(interleave_high8(a, b), interleave_high8(c, d)));
    }

private:
    using taps_t = std::array<any_bits, 2>;
    static taps_t prepare(const resampling_filter::coefficients& taps) {
        return {all((taps[0] & 255) | taps[1] * 256), all((taps[2] & 255) | taps[3] * 256)};
    }
#else
    SIMD_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        const any_bits even = all(255);
        return sum(ab & even, shift_right_unsigned(ab, 8), cd & even, shift_right_unsigned(cd, 8));
    }
    SIMD_INLINE any_bits filter(any_bits a, any_bits b, any_bits c, any_bits d) const {
        return clip(sum(low(a), low(b), low(c), low(d)), sum(high(a), high(b), high(c), high(d)));
    }

private:
    using taps_t = std::array<any_bits, 4>;
    static taps_t prepare(const resampling_filter::coefficients& taps) {
        return {all(taps[0]), all(taps[1]), all(taps[2]), all(taps[3])};
    }
    SIMD_INLINE any_bits sum(any_bits a, any_bits b, any_bits c, any_bits d) const {
        const auto product = [&](any_bits words, int tap)
                                 SIMD_INLINE_LAMBDA -> any_bits { return multiply(words, taps_[tap]); };
        return round(add(product(a, 0), product(b, 1)), add(product(c, 2), product(d, 3)));
    }
    static SIMD_INLINE any_bits low(any_bits bytes) { return interleave_low8(bytes, any_bits{}); }
    static SIMD_INLINE any_bits high(any_bits bytes) { return interleave_high8(bytes, any_bits{}); }
#endif
    SIMD_INLINE any_bits round(any_bits ab, any_bits cd) const {
        return any_bits(word_lane::shift_rounded(i16s(add(ab, cd)), shift_));
    }

    const taps_t taps_;
    const any_bits black_, white_;
    const int shift_;
};

// Calls make(x) for every `Block` samples from x on. The last block ends with the row, and may make samples
// of the one before it again. False for a shorter row, which is left to others.
template <int Block, class Action> SIMD_INLINE bool make_blocks(int count, Action make) {
    if (count < Block) return false;
    for (int x = 0; x <= count - Block; x += Block) make(x);
    if (count % Block) make(count - Block);
    return true;
}

template <int Bits>
bool filter_row_blocks(uint8_t* out, const std::array<const uint8_t*, 4>& in, int count,
                       const resampling_filter::coefficients& taps, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const four_taps<Bits> with(taps, filter);
    return make_blocks<register_bytes / size>(count, [&](int x) SIMD_INLINE_LAMBDA {
        const auto row = [&](int tap)
                             SIMD_INLINE_LAMBDA { return with.from_middle(load(in[tap] + x * size)); };
        store(out + x * size, with.filter(row(0), row(1), row(2), row(3)));
    });
}

// Two samples for each.
template <int Bits>
bool double_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const four_taps<Bits> first(filter.phases[0].taps, filter), second(filter.phases[1].taps, filter);
    return make_blocks<2 * register_bytes / size>(count, [&](int x) SIMD_INLINE_LAMBDA {
        const uint8_t* const middle = in + x * size / 2;
        const auto from = [&](int sample)
                              SIMD_INLINE_LAMBDA { return first.from_middle(load(middle + sample * size)); };
        // Each holds pairs from there on, so that every second sample has its sum at hand.
        const any_bits l2 = from(-2), l1 = from(-1), m = from(0), r1 = from(1), r2 = from(2);
        const any_bits a = first.clip(first.sum(l2, m), first.sum(l1, r1));
        const any_bits b = second.clip(second.sum(l1, r1), second.sum(m, r2));
        const any_bits even = interleave<size>(a, b, false), odd = interleave<size>(a, b, true);
        store_parts<32>(out + x * size, interleave<2 * size>(even, odd, false));
        store_parts<32>(out + x * size + 16, interleave<2 * size>(even, odd, true));
    });
}

// One sample for two.
template <int Bits>
bool halve_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const four_taps<Bits> with(filter.phases[0].taps, filter);
    const auto half = [&](const uint8_t* p) SIMD_INLINE_LAMBDA {
        return with.sum(with.from_middle(load_parts<32>(p - size)),
                        with.from_middle(load_parts<32>(p + size)));
    };
    return make_blocks<register_bytes / size>(count, [&](int x) SIMD_INLINE_LAMBDA {
        const uint8_t* const samples = in + 2 * x * size;
        store(out + x * size, with.clip(half(samples), half(samples + 16)));
    });
}

// Any ratio, and samples of 8 bits as well, four at a time. Leaves up to three samples at the end.
template <int Bits>
int filter_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const __m128i middle = _mm_set1_epi16(Bits == 16 ? -32768 : 0);
    const auto all_four = [&](int level) { return subtract(_mm_set1_epi16(int16_t(level)), middle); };
    const __m128i black = all_four(filter.levels.black), white = all_four(filter.levels.white);
    const __m128i rounding = _mm_set1_epi32(1 << (filter.shift - 1)), shift = _mm_cvtsi32_si128(filter.shift);
    // The samples for two results, four each.
    const auto load_pair = [&](const uint8_t* a, const uint8_t* b) SIMD_INLINE_LAMBDA {
        if constexpr (Bits > 8)
            return _mm_xor_si128(_mm_unpacklo_epi64(load_bytes<8>(a), load_bytes<8>(b)), middle);
        else
            return interleave_low8(interleave_low32(load_bytes<4>(a), load_bytes<4>(b)), _mm_setzero_si128());
    };
    const int samples_of_quads = 4 * int(filter.quads.size()) / filter.out * filter.in;
    for (int x = 0;; in += samples_of_quads * size)
        for (const resampling_filter::quad& quad : filter.quads) {
            if (x + 4 > count) return x;
            const auto at = [&](int i) SIMD_INLINE_LAMBDA { return in + quad.first_taps[i] * size; };
            const __m128i ab = multiply_pairs(load_pair(at(0), at(1)), load_bytes<16>(&quad.taps[0]));
            const __m128i cd = multiply_pairs(load_pair(at(2), at(3)), load_bytes<16>(&quad.taps[2]));
            const __m128 a = _mm_castsi128_ps(ab), c = _mm_castsi128_ps(cd);
            const __m128i products = add32(_mm_castps_si128(_mm_shuffle_ps(a, c, 0x88)),
                                           _mm_castps_si128(_mm_shuffle_ps(a, c, 0xDD)));
            const __m128i sums = shift_right32(add32(products, rounding), shift);
            const __m128i clipped = lower(higher(pack(sums, sums), black), white);
            const __m128i four = _mm_xor_si128(clipped, middle);
            if constexpr (Bits > 8)
                store_bytes<8>(out + x * 2, four);
            else
                store_bytes<4>(out + x, pack8(four, four));
            x += 4;
        }
}

// To 8 bits, or to others above 8: by a product and a shift of 16, or by a shift alone.
template <class Out, bool Scales>
bool map_range(uint8_t* out, const uint8_t* in, int count, const range_map& map) {
    const any_bits first = all(map.in_first), span = all(map.in_last - map.in_first), scale = all(map.scale);
    const any_bits black = all(map.out_black), range = all(map.out_range);
    const any_bits first_sum = all(map.in_first + int(map.offset));
    const __m128i shift = _mm_cvtsi32_si128(map.shift);
    // The lower half of the sum only matters for what it carries over. Counting that is counting what it
    // doesn't, and one more for each.
    const any_bits low_offset = all(int(map.offset & 0xFFFF));
    const any_bits high_offset = all(int(map.offset >> 16) + 1);
    const auto scaled = [&](any_bits above) SIMD_INLINE_LAMBDA -> any_bits {
        if (!Scales) return shift_right_unsigned(add_unsigned(above, first_sum), shift);
        const any_bits sample = add(above, first);
        const any_bits low = multiply(sample, scale);
        const any_bits no_carry = equal(add_unsigned(low, low_offset), add(low, low_offset));
        return add(add(multiply_high_unsigned(sample, scale), high_offset), no_carry);
    };
    const auto map_words = [&](any_bits samples) SIMD_INLINE_LAMBDA -> any_bits {
        // Words without a sign have no minimum and maximum, but subtraction that ends at 0.
        const any_bits above = subtract_unsigned(samples, first);
        const any_bits result = scaled(subtract(above, subtract_unsigned(above, span)));
        return add(subtract(result, subtract_unsigned(result, range)), black);
    };
    if constexpr (sizeof(Out) == 1)
        return make_blocks<register_bytes>(count, [&](int x) SIMD_INLINE_LAMBDA {
            const uint8_t* const samples = in + 2 * x;
            store(out + x,
                  pack8(map_words(load_parts<32>(samples)), map_words(load_parts<32>(samples + 16))));
        });
    else
        return make_blocks<register_bytes / 2>(
            count, [&](int x) SIMD_INLINE_LAMBDA { store(out + 2 * x, map_words(load(in + 2 * x))); });
}

} // namespace SIMD_SET
} // namespace hevc::convert
