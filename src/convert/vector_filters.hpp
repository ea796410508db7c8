// Filters and range maps, a register full of samples at a time. Above 8 bits, compilers miss the instructions
// that sum two products or give the upper halves of products; up to 8 bits, the one that packs and clips.
#pragma once

#include "convert/range_map.hpp"
#include "convert/registers.hpp"
#include "convert/resampling.hpp"

#include <array>
#include <cstring>

namespace hevc::convert {
inline namespace ROW_SET {

LANE_INLINE any_bits all(int value) { return SIMD(set1_epi16)(static_cast<int16_t>(value)); }

// Samples of 16 bits count from the middle of their range, as numbers with a sign.
template <int Bits> class four_taps {
public:
    explicit four_taps(const resampling_filter& filter)
        : rounding_(SIMD(set1_epi32)(1 << (filter.shift - 1))),
          black_(all(filter.levels.black - middle)),
          white_(all(filter.levels.white - middle)),
          shift_(_mm_cvtsi32_si128(filter.shift)) {}

    static LANE_INLINE any_bits from_middle(any_bits samples) {
        return Bits == 16 ? samples ^ all(middle) : samples;
    }
    static LANE_INLINE any_bits load(const uint8_t* p) { return from_middle(ROW_SET::load(p)); }
    // Two neighbouring taps, for pairs of samples.
    static LANE_INLINE any_bits pair(const resampling_filter::coefficients& taps, int first) {
        return SIMD(set1_epi32)(static_cast<uint16_t>(taps[first]) | taps[first + 1] * 65536);
    }

    // Results of 32 bits, out of pairs of samples for the first two and the last two taps.
    LANE_INLINE any_bits sum(any_bits ab, any_bits cd, any_bits taps_ab, any_bits taps_cd) const {
        const any_bits products =
            SIMD(add_epi32)(SIMD(madd_epi16)(ab, taps_ab), SIMD(madd_epi16)(cd, taps_cd));
        return SIMD(sra_epi32)(SIMD(add_epi32)(products, rounding_), shift_);
    }
    LANE_INLINE any_bits clip(any_bits low, any_bits high) const {
        return from_middle(SIMD(min_epi16)(SIMD(max_epi16)(SIMD(packs_epi32)(low, high), black_), white_));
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
          black_(SIMD(set1_epi8)(static_cast<char>(filter.levels.black))),
          white_(SIMD(set1_epi8)(static_cast<char>(filter.levels.white))),
          shift_(_mm_cvtsi32_si128(filter.shift)) {}

    LANE_INLINE any_bits clip(any_bits low, any_bits high) const {
        return SIMD(min_epu8)(SIMD(max_epu8)(SIMD(packus_epi16)(low, high), black_), white_);
    }

#ifdef __AVX2__
    // Out of pairs of bytes for the first two and the last two taps.
    LANE_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        return round(SIMD(maddubs_epi16)(ab, taps_[0]), SIMD(maddubs_epi16)(cd, taps_[1]));
    }
    // Out of bytes.
    LANE_INLINE any_bits filter(any_bits a, any_bits b, any_bits c, any_bits d) const {
        return clip(sum(SIMD(unpacklo_epi8)(a, b), SIMD(unpacklo_epi8)(c, d)),
                    sum(SIMD(unpackhi_epi8)(a, b), SIMD(unpackhi_epi8)(c, d)));
    }

private:
    using taps_t = std::array<any_bits, 2>;
    static taps_t prepare(const resampling_filter::coefficients& taps) {
        return {all((taps[0] & 255) | taps[1] * 256), all((taps[2] & 255) | taps[3] * 256)};
    }
#else
    LANE_INLINE any_bits sum(any_bits ab, any_bits cd) const {
        const any_bits even = all(255);
        return sum(ab & even, SIMD(srli_epi16)(ab, 8), cd & even, SIMD(srli_epi16)(cd, 8));
    }
    LANE_INLINE any_bits filter(any_bits a, any_bits b, any_bits c, any_bits d) const {
        return clip(sum(low(a), low(b), low(c), low(d)), sum(high(a), high(b), high(c), high(d)));
    }

private:
    using taps_t = std::array<any_bits, 4>;
    static taps_t prepare(const resampling_filter::coefficients& taps) {
        return {all(taps[0]), all(taps[1]), all(taps[2]), all(taps[3])};
    }
    LANE_INLINE any_bits sum(any_bits a, any_bits b, any_bits c, any_bits d) const {
        const auto product = [&](any_bits words, int tap) LANE_INLINE_LAMBDA -> any_bits {
            return SIMD(mullo_epi16)(words, taps_[tap]);
        };
        return round(SIMD(add_epi16)(product(a, 0), product(b, 1)),
                     SIMD(add_epi16)(product(c, 2), product(d, 3)));
    }
    static LANE_INLINE any_bits low(any_bits bytes) { return SIMD(unpacklo_epi8)(bytes, any_bits{}); }
    static LANE_INLINE any_bits high(any_bits bytes) { return SIMD(unpackhi_epi8)(bytes, any_bits{}); }
#endif
    LANE_INLINE any_bits round(any_bits ab, any_bits cd) const {
        return SIMD(sra_epi16)(SIMD(add_epi16)(SIMD(add_epi16)(ab, cd), rounding_), shift_);
    }

    const taps_t taps_;
    const any_bits rounding_, black_, white_;
    const __m128i shift_;
};

// Calls make(x) for every `Block` samples from x on. The last block ends with the row, and may make samples
// of the one before it again. The return value is how many samples are done: all, or none of a shorter row.
template <int Block, class Action> LANE_INLINE int make_blocks(int count, Action make) {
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
        return make_blocks<register_bytes>(count, [&](int x) LANE_INLINE_LAMBDA {
            store(out + x, with.filter(load(in[0] + x), load(in[1] + x), load(in[2] + x), load(in[3] + x)));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
        return make_blocks<register_bytes / 2>(count, [&](int x) LANE_INLINE_LAMBDA {
            const any_bits a = filter_t::load(in[0] + 2 * x), b = filter_t::load(in[1] + 2 * x);
            const any_bits c = filter_t::load(in[2] + 2 * x), d = filter_t::load(in[3] + 2 * x);
            store(out + 2 * x,
                  with.clip(with.sum(SIMD(unpacklo_epi16)(a, b), SIMD(unpacklo_epi16)(c, d), ab, cd),
                            with.sum(SIMD(unpackhi_epi16)(a, b), SIMD(unpackhi_epi16)(c, d), ab, cd)));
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
        return make_blocks<2 * register_bytes>(count, [&](int x) LANE_INLINE_LAMBDA {
            const uint8_t* const middle = in + x / 2;
            const any_bits l1 = load(middle - 1), m = load(middle), r1 = load(middle + 1);
            const any_bits a = with_first.filter(load(middle - 2), l1, m, r1);
            const any_bits b = with_second.filter(l1, m, r1, load(middle + 2));
            store_parts<32>(out + x, SIMD(unpacklo_epi8)(a, b));
            store_parts<32>(out + x + 16, SIMD(unpackhi_epi8)(a, b));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits first_ab = filter_t::pair(first, 0), first_cd = filter_t::pair(first, 2);
        const any_bits second_ab = filter_t::pair(second, 0), second_cd = filter_t::pair(second, 2);
        return make_blocks<register_bytes>(count, [&](int x) LANE_INLINE_LAMBDA {
            const uint8_t* const middle = in + x;
            // Each holds pairs from there on, so that every second sample has its sum at hand.
            const any_bits l2 = filter_t::load(middle - 4), l1 = filter_t::load(middle - 2),
                           m = filter_t::load(middle), r1 = filter_t::load(middle + 2),
                           r2 = filter_t::load(middle + 4);
            const any_bits a =
                with.clip(with.sum(l2, m, first_ab, first_cd), with.sum(l1, r1, first_ab, first_cd));
            const any_bits b =
                with.clip(with.sum(l1, r1, second_ab, second_cd), with.sum(m, r2, second_ab, second_cd));
            const any_bits even = SIMD(unpacklo_epi16)(a, b), odd = SIMD(unpackhi_epi16)(a, b);
            store_parts<32>(out + 2 * x, SIMD(unpacklo_epi32)(even, odd));
            store_parts<32>(out + 2 * x + 16, SIMD(unpackhi_epi32)(even, odd));
        });
    }
}

// One sample for two.
template <int Bits>
int halve_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    const auto& taps = filter.phases[0].taps;
    if constexpr (Bits == 8) {
        const four_byte_taps with(taps, filter);
        const auto half = [&](const uint8_t* p) LANE_INLINE_LAMBDA {
            return with.sum(load_parts<32>(p - 1), load_parts<32>(p + 1));
        };
        return make_blocks<register_bytes>(count, [&](int x) LANE_INLINE_LAMBDA {
            store(out + x, with.clip(half(in + 2 * x), half(in + 2 * x + 16)));
        });
    } else {
        using filter_t = four_taps<Bits>;
        const filter_t with(filter);
        const any_bits ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
        const auto half = [&](const uint8_t* p) LANE_INLINE_LAMBDA {
            return with.sum(filter_t::from_middle(load_parts<32>(p - 2)),
                            filter_t::from_middle(load_parts<32>(p + 2)), ab, cd);
        };
        return make_blocks<register_bytes / 2>(count, [&](int x) LANE_INLINE_LAMBDA {
            store(out + 2 * x, with.clip(half(in + 4 * x), half(in + 4 * x + 16)));
        });
    }
}

// Any ratio, and samples of 8 bits as well, four at a time. Leaves up to three samples at the end.
template <int Bits>
int filter_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const __m128i middle = _mm_set1_epi16(Bits == 16 ? -32768 : 0);
    const auto all_four = [&](int level) {
        return _mm_sub_epi16(_mm_set1_epi16(static_cast<int16_t>(level)), middle);
    };
    const __m128i black = all_four(filter.levels.black), white = all_four(filter.levels.white);
    const __m128i rounding = _mm_set1_epi32(1 << (filter.shift - 1)), shift = _mm_cvtsi32_si128(filter.shift);
    // The samples for two results, four each.
    const auto load_pair = [&](const uint8_t* a, const uint8_t* b) LANE_INLINE_LAMBDA {
        if constexpr (Bits > 8) {
            const __m128i both = _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(a)),
                                                    _mm_loadl_epi64(reinterpret_cast<const __m128i*>(b)));
            return _mm_xor_si128(both, middle);
        } else {
            int four[2];
            std::memcpy(four, a, 4);
            std::memcpy(four + 1, b, 4);
            return _mm_unpacklo_epi8(_mm_set_epi32(0, 0, four[1], four[0]), _mm_setzero_si128());
        }
    };
    const int samples_of_quads = 4 * static_cast<int>(filter.quads.size()) / filter.out * filter.in;
    for (int x = 0;; in += samples_of_quads * size)
        for (const resampling_filter::quad& quad : filter.quads) {
            if (x + 4 > count) return x;
            const auto at = [&](int i) LANE_INLINE_LAMBDA { return in + quad.first_taps[i] * size; };
            const auto* taps = reinterpret_cast<const __m128i*>(quad.taps.data());
            const __m128i ab = _mm_madd_epi16(load_pair(at(0), at(1)), _mm_loadu_si128(taps));
            const __m128i cd = _mm_madd_epi16(load_pair(at(2), at(3)), _mm_loadu_si128(taps + 1));
            const __m128 a = _mm_castsi128_ps(ab), c = _mm_castsi128_ps(cd);
            const __m128i products = _mm_add_epi32(_mm_castps_si128(_mm_shuffle_ps(a, c, 0x88)),
                                                   _mm_castps_si128(_mm_shuffle_ps(a, c, 0xDD)));
            const __m128i sums = _mm_sra_epi32(_mm_add_epi32(products, rounding), shift);
            const __m128i clipped = _mm_min_epi16(_mm_max_epi16(_mm_packs_epi32(sums, sums), black), white);
            const __m128i four = _mm_xor_si128(clipped, middle);
            if constexpr (Bits > 8) {
                _mm_storel_epi64(reinterpret_cast<__m128i*>(out + x * 2), four);
            } else {
                const int bytes = _mm_cvtsi128_si32(_mm_packus_epi16(four, four));
                std::memcpy(out + x, &bytes, 4);
            }
            x += 4;
        }
}

// To 8 bits, or to others above 8: by a product and a shift of 16, or by a shift alone.
template <class Out, bool Scales>
int map_range(uint8_t* out, const uint8_t* in, int count, const range_map& map) {
    const any_bits first = all(map.in_first), span = all(map.in_last - map.in_first), scale = all(map.scale);
    const any_bits black = all(map.out_black), range = all(map.out_range);
    const any_bits first_sum = all(map.in_first + static_cast<int>(map.offset));
    const __m128i shift = _mm_cvtsi32_si128(map.shift);
    // The lower half of the sum only matters for what it carries over. Counting that is counting what it
    // doesn't, and one more for each.
    const any_bits low_offset = all(static_cast<int>(map.offset & 0xFFFF));
    const any_bits high_offset = all(static_cast<int>(map.offset >> 16) + 1);
    const auto scaled = [&](any_bits above) LANE_INLINE_LAMBDA -> any_bits {
        if (!Scales) return SIMD(srl_epi16)(SIMD(adds_epu16)(above, first_sum), shift);
        const any_bits sample = SIMD(add_epi16)(above, first);
        const any_bits low = SIMD(mullo_epi16)(sample, scale);
        const any_bits no_carry =
            SIMD(cmpeq_epi16)(SIMD(adds_epu16)(low, low_offset), SIMD(add_epi16)(low, low_offset));
        return SIMD(add_epi16)(SIMD(add_epi16)(SIMD(mulhi_epu16)(sample, scale), high_offset), no_carry);
    };
    const auto map_words = [&](any_bits samples) LANE_INLINE_LAMBDA -> any_bits {
        // Words without a sign have no minimum and maximum, but subtraction that ends at 0.
        const any_bits above = SIMD(subs_epu16)(samples, first);
        const any_bits result = scaled(SIMD(sub_epi16)(above, SIMD(subs_epu16)(above, span)));
        return SIMD(add_epi16)(SIMD(sub_epi16)(result, SIMD(subs_epu16)(result, range)), black);
    };
    if constexpr (sizeof(Out) == 1)
        return make_blocks<register_bytes>(count, [&](int x) LANE_INLINE_LAMBDA {
            const uint8_t* const samples = in + 2 * x;
            store(out + x, SIMD(packus_epi16)(map_words(load_parts<32>(samples)),
                                              map_words(load_parts<32>(samples + 16))));
        });
    else
        return make_blocks<register_bytes / 2>(
            count, [&](int x) LANE_INLINE_LAMBDA { store(out + 2 * x, map_words(load(in + 2 * x))); });
}

} // namespace ROW_SET
} // namespace hevc::convert
