// Filters and range maps, a register full of samples at a time. Above 8 bits, compilers miss the instructions
// that sum two products or give the upper halves of products; up to 8 bits, the one that packs and clips.
#pragma once

#include "convert/range_map.hpp"
#include "convert/resampling.hpp"
#include "convert/rows/registers.hpp"

#include <array>
#include <cstring>

namespace hevc::convert {
inline namespace SIMD_SET {

SIMD_INLINE any_bits all(int value) { return SIMD(set1_epi16)(int16_t(value)); }

// Samples of 16 bits count from the middle of their range, as numbers with a sign.
template <int Bits> class four_taps {
public:
    explicit four_taps(const resampling_filter& filter)
        : rounding_(SIMD(set1_epi32)(1 << (filter.shift - 1))),
          black_(all(filter.levels.black - middle)),
          white_(all(filter.levels.white - middle)),
          shift_(_mm_cvtsi32_si128(filter.shift)) {}

    static SIMD_INLINE any_bits from_middle(any_bits samples) {
        return Bits == 16 ? samples ^ all(middle) : samples;
    }
    static SIMD_INLINE any_bits load(const uint8_t* p) { return from_middle(SIMD_SET::load(p)); }
    // Two neighbouring taps, for pairs of samples.
    static SIMD_INLINE any_bits pair(const resampling_filter::coefficients& taps, int first) {
        return SIMD(set1_epi32)(uint16_t(taps[first]) | taps[first + 1] * 65536);
    }

    // Results of 32 bits, out of pairs of samples for the first two and the last two taps.
    SIMD_INLINE any_bits sum(any_bits ab, any_bits cd, any_bits taps_ab, any_bits taps_cd) const {
        const any_bits products = add32(multiply_pairs(ab, taps_ab), multiply_pairs(cd, taps_cd));
        return shift_right32(add32(products, rounding_), shift_);
    }
    SIMD_INLINE any_bits clip(any_bits low, any_bits high) const {
        return from_middle(lower(higher(pack(low, high), black_), white_));
    }

private:
    static constexpr int middle = Bits == 16 ? 1 << 15 : 0;
    const any_bits rounding_, black_, white_;
    const __m128i shift_;
};

// The same for samples of 8 bits, in words. Their taps have 7, so that no sum needs more than 16.
class four_byte_taps {
public:
    four_byte_taps(const resampling_filter::coefficients& taps, const resampling_filter& filter)
        : taps_(prepare(taps)),
          rounding_(all(1 << (filter.shift - 1))),
          black_(SIMD(set1_epi8)(char(filter.levels.black))),
          white_(SIMD(set1_epi8)(char(filter.levels.white))),
          shift_(_mm_cvtsi32_si128(filter.shift)) {}

    SIMD_INLINE any_bits clip(any_bits low, any_bits high) const {
        return lower8(higher8(pack8(low, high), black_), white_);
    }

#ifdef __AVX2__
    // Out of pairs of bytes for the first two and the last two taps.
    SIMD_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        return round(multiply_pairs8(ab, taps_[0]), multiply_pairs8(cd, taps_[1]));
    }
    // Out of bytes.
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
        return shift_right(add(add(ab, cd), rounding_), shift_);
    }

    const taps_t taps_;
    const any_bits rounding_, black_, white_;
    const __m128i shift_;
};

// Calls make(x) for every `Block` samples from x on. The last block ends with the row, and may make samples
// of the one before it again. The return value is how many samples are done: all, or none of a shorter row.
template <int Block, class Action> SIMD_INLINE int make_blocks(int count, Action make) {
    if (count < Block) return 0;
    for (int x = 0; x <= count - Block; x += Block) make(x);
    if (count % Block) make(count - Block);
    return count;
}

template <int Bits>
int filter_row_blocks(uint8_t* out, const std::array<const uint8_t*, 4>& in, int count,
                      const resampling_filter::coefficients& taps, const resampling_filter& filter) {
    if constexpr (Bits == 8) {
        const four_byte_taps with(taps, filter);
        return make_blocks<register_bytes>(count, [&](int x) SIMD_INLINE_LAMBDA {
            store(out + x, with.filter(load(in[0] + x), load(in[1] + x), load(in[2] + x), load(in[3] + x)));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
        return make_blocks<register_bytes / 2>(count, [&](int x) SIMD_INLINE_LAMBDA {
            const any_bits a = filter_t::load(in[0] + 2 * x), b = filter_t::load(in[1] + 2 * x);
            const any_bits c = filter_t::load(in[2] + 2 * x), d = filter_t::load(in[3] + 2 * x);
            store(out + 2 * x, with.clip(with.sum(interleave_low(a, b), interleave_low(c, d), ab, cd),
                                         with.sum(interleave_high(a, b), interleave_high(c, d), ab, cd)));
        });
    }
}

// Two samples for each.
template <int Bits>
int double_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    const auto& first = filter.phases[0].taps;
    const auto& second = filter.phases[1].taps;
    if constexpr (Bits == 8) {
        const four_byte_taps with_first(first, filter), with_second(second, filter);
        return make_blocks<2 * register_bytes>(count, [&](int x) SIMD_INLINE_LAMBDA {
            const uint8_t* const middle = in + x / 2;
            const any_bits l1 = load(middle - 1), m = load(middle), r1 = load(middle + 1);
            const any_bits a = with_first.filter(load(middle - 2), l1, m, r1);
            const any_bits b = with_second.filter(l1, m, r1, load(middle + 2));
            store_parts<32>(out + x, interleave_low8(a, b));
            store_parts<32>(out + x + 16, interleave_high8(a, b));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits first_ab = filter_t::pair(first, 0), first_cd = filter_t::pair(first, 2);
        const any_bits second_ab = filter_t::pair(second, 0), second_cd = filter_t::pair(second, 2);
        return make_blocks<register_bytes>(count, [&](int x) SIMD_INLINE_LAMBDA {
            const uint8_t* const middle = in + x;
            // Each holds pairs from there on, so that every second sample has its sum at hand.
            const any_bits l2 = filter_t::load(middle - 4), l1 = filter_t::load(middle - 2),
                           m = filter_t::load(middle), r1 = filter_t::load(middle + 2),
                           r2 = filter_t::load(middle + 4);
            const any_bits a =
                with.clip(with.sum(l2, m, first_ab, first_cd), with.sum(l1, r1, first_ab, first_cd));
            const any_bits b =
                with.clip(with.sum(l1, r1, second_ab, second_cd), with.sum(m, r2, second_ab, second_cd));
            const any_bits even = interleave_low(a, b), odd = interleave_high(a, b);
            store_parts<32>(out + 2 * x, interleave_low32(even, odd));
            store_parts<32>(out + 2 * x + 16, interleave_high32(even, odd));
        });
    }
}

// One sample for two.
template <int Bits>
int halve_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    const auto& taps = filter.phases[0].taps;
    if constexpr (Bits == 8) {
        const four_byte_taps with(taps, filter);
        const auto half = [&](const uint8_t* p) SIMD_INLINE_LAMBDA {
            return with.sum(load_parts<32>(p - 1), load_parts<32>(p + 1));
        };
        return make_blocks<register_bytes>(count, [&](int x) SIMD_INLINE_LAMBDA {
            store(out + x, with.clip(half(in + 2 * x), half(in + 2 * x + 16)));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
        const auto half = [&](const uint8_t* p) SIMD_INLINE_LAMBDA {
            return with.sum(filter_t::from_middle(load_parts<32>(p - 2)),
                            filter_t::from_middle(load_parts<32>(p + 2)), ab, cd);
        };
        return make_blocks<register_bytes / 2>(count, [&](int x) SIMD_INLINE_LAMBDA {
            store(out + 2 * x, with.clip(half(in + 4 * x), half(in + 4 * x + 16)));
        });
    }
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
int map_range(uint8_t* out, const uint8_t* in, int count, const range_map& map) {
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
