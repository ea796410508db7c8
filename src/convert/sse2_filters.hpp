// Filters and range maps, eight or sixteen samples at a time. Above 8 bits, compilers miss the instructions
// that sum two products or give the upper halves of products; up to 8 bits, the one that packs and clips.
#pragma once

#include "convert/range_map.hpp"
#include "convert/resampling.hpp"

#include <cstring>
#include <emmintrin.h>

namespace sse2 {

inline __m128i load(const uint8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
inline void store(uint8_t* p, __m128i value) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), value); }
inline __m128i all(int value) { return _mm_set1_epi16(static_cast<int16_t>(value)); }

// Samples of 16 bits count from the middle of their range, as numbers with a sign.
template <int Bits> class four_taps {
public:
    explicit four_taps(const resampling_filter& filter)
        : rounding_(_mm_set1_epi32(1 << (filter.shift - 1))),
          shift_(_mm_cvtsi32_si128(filter.shift)),
          black_(all(filter.levels.black - middle)),
          white_(all(filter.levels.white - middle)) {}

    static __m128i load(const uint8_t* p) {
        return Bits == 16 ? _mm_xor_si128(sse2::load(p), all(middle)) : sse2::load(p);
    }
    // Two neighbouring taps, for pairs of samples.
    static __m128i pair(const resampling_filter::coefficients& taps, int first) {
        return _mm_set1_epi32(static_cast<uint16_t>(taps[first]) | taps[first + 1] * 65536);
    }

    // Four results each, out of pairs of samples for the first two and the last two taps.
    __m128i sum(__m128i ab, __m128i cd, __m128i taps_ab, __m128i taps_cd) const {
        return round(_mm_add_epi32(_mm_madd_epi16(ab, taps_ab), _mm_madd_epi16(cd, taps_cd)));
    }
    __m128i round(__m128i products) const {
        return _mm_sra_epi32(_mm_add_epi32(products, rounding_), shift_);
    }
    __m128i clip(__m128i low, __m128i high) const {
        const __m128i result = _mm_min_epi16(_mm_max_epi16(_mm_packs_epi32(low, high), black_), white_);
        return Bits == 16 ? _mm_xor_si128(result, all(middle)) : result;
    }

private:
    static constexpr int middle = Bits == 16 ? 1 << 15 : 0;
    const __m128i rounding_, shift_, black_, white_;
};

// The same for samples of 8 bits, in words. Their taps have 7, so that no sum needs more than 16.
class four_byte_taps {
public:
    four_byte_taps(const resampling_filter::coefficients& taps, const resampling_filter& filter)
        : taps_{all(taps[0]), all(taps[1]), all(taps[2]), all(taps[3])},
          rounding_(all(1 << (filter.shift - 1))),
          shift_(_mm_cvtsi32_si128(filter.shift)),
          black_(_mm_set1_epi8(static_cast<char>(filter.levels.black))),
          white_(_mm_set1_epi8(static_cast<char>(filter.levels.white))) {}

    __m128i sum(__m128i a, __m128i b, __m128i c, __m128i d) const {
        const __m128i ab = _mm_add_epi16(_mm_mullo_epi16(a, taps_[0]), _mm_mullo_epi16(b, taps_[1]));
        const __m128i cd = _mm_add_epi16(_mm_mullo_epi16(c, taps_[2]), _mm_mullo_epi16(d, taps_[3]));
        return _mm_sra_epi16(_mm_add_epi16(_mm_add_epi16(ab, cd), rounding_), shift_);
    }
    // Sixteen results out of bytes.
    __m128i filter(__m128i a, __m128i b, __m128i c, __m128i d) const {
        return clip(sum(low(a), low(b), low(c), low(d)), sum(high(a), high(b), high(c), high(d)));
    }
    __m128i clip(__m128i low, __m128i high) const {
        return _mm_min_epu8(_mm_max_epu8(_mm_packus_epi16(low, high), black_), white_);
    }

private:
    static __m128i low(__m128i bytes) { return _mm_unpacklo_epi8(bytes, _mm_setzero_si128()); }
    static __m128i high(__m128i bytes) { return _mm_unpackhi_epi8(bytes, _mm_setzero_si128()); }

    const __m128i taps_[4], rounding_, shift_, black_, white_;
};

// Calls make(x) for every `Block` samples from x on. The last block ends with the row, and may make samples
// of the one before it again. The return value is how many samples are done: all, or none of a shorter row.
template <int Block, class Action> int make_blocks(int count, Action make) {
    if (count < Block) return 0;
    for (int x = 0; x <= count - Block; x += Block) make(x);
    if (count % Block) make(count - Block);
    return count;
}

template <int Bits>
int filter_rows(uint8_t* out, const std::array<const uint8_t*, 4>& in, int count,
                const resampling_filter::coefficients& taps, const resampling_filter& filter) {
    using filter_t = four_taps<Bits>;
    const filter_t with(filter);
    const __m128i ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
    return make_blocks<8>(count, [&](int x) {
        const __m128i a = filter_t::load(in[0] + 2 * x), b = filter_t::load(in[1] + 2 * x);
        const __m128i c = filter_t::load(in[2] + 2 * x), d = filter_t::load(in[3] + 2 * x);
        store(out + 2 * x, with.clip(with.sum(_mm_unpacklo_epi16(a, b), _mm_unpacklo_epi16(c, d), ab, cd),
                                     with.sum(_mm_unpackhi_epi16(a, b), _mm_unpackhi_epi16(c, d), ab, cd)));
    });
}

template <>
inline int filter_rows<8>(uint8_t* out, const std::array<const uint8_t*, 4>& in, int count,
                          const resampling_filter::coefficients& taps, const resampling_filter& filter) {
    const four_byte_taps with(taps, filter);
    return make_blocks<16>(count, [&](int x) {
        store(out + x, with.filter(load(in[0] + x), load(in[1] + x), load(in[2] + x), load(in[3] + x)));
    });
}

// Two samples for each.
template <int Bits>
int double_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    using filter_t = four_taps<Bits>;
    const filter_t with(filter);
    const auto& first = filter.phases[0].taps;
    const auto& second = filter.phases[1].taps;
    const __m128i first_ab = filter_t::pair(first, 0), first_cd = filter_t::pair(first, 2);
    const __m128i second_ab = filter_t::pair(second, 0), second_cd = filter_t::pair(second, 2);
    return make_blocks<16>(count, [&](int x) {
        const uint8_t* const middle = in + x;
        // Each holds pairs from there on, so that every second sample has its sum at hand.
        const __m128i l2 = filter_t::load(middle - 4), l1 = filter_t::load(middle - 2),
                      m = filter_t::load(middle), r1 = filter_t::load(middle + 2),
                      r2 = filter_t::load(middle + 4);
        const __m128i a =
            with.clip(with.sum(l2, m, first_ab, first_cd), with.sum(l1, r1, first_ab, first_cd));
        const __m128i b =
            with.clip(with.sum(l1, r1, second_ab, second_cd), with.sum(m, r2, second_ab, second_cd));
        const __m128i even = _mm_unpacklo_epi16(a, b), odd = _mm_unpackhi_epi16(a, b);
        store(out + 2 * x, _mm_unpacklo_epi32(even, odd));
        store(out + 2 * x + 16, _mm_unpackhi_epi32(even, odd));
    });
}

template <>
inline int double_columns<8>(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    const four_byte_taps first(filter.phases[0].taps, filter), second(filter.phases[1].taps, filter);
    return make_blocks<32>(count, [&](int x) {
        const uint8_t* const middle = in + x / 2;
        const __m128i l1 = load(middle - 1), m = load(middle), r1 = load(middle + 1);
        const __m128i a = first.filter(load(middle - 2), l1, m, r1);
        const __m128i b = second.filter(l1, m, r1, load(middle + 2));
        store(out + x, _mm_unpacklo_epi8(a, b));
        store(out + x + 16, _mm_unpackhi_epi8(a, b));
    });
}

// One sample for two.
template <int Bits>
int halve_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    using filter_t = four_taps<Bits>;
    const filter_t with(filter);
    const auto& taps = filter.phases[0].taps;
    const __m128i ab = filter_t::pair(taps, 0), cd = filter_t::pair(taps, 2);
    const auto four = [&](const uint8_t* p) {
        return with.sum(filter_t::load(p - 2), filter_t::load(p + 2), ab, cd);
    };
    return make_blocks<8>(
        count, [&](int x) { store(out + 2 * x, with.clip(four(in + 4 * x), four(in + 4 * x + 16))); });
}

template <>
inline int halve_columns<8>(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    const four_byte_taps with(filter.phases[0].taps, filter);
    const auto eight = [&](const uint8_t* p) {
        const __m128i ab = load(p - 1), cd = load(p + 1), even = all(255);
        return with.sum(_mm_and_si128(ab, even), _mm_srli_epi16(ab, 8), _mm_and_si128(cd, even),
                        _mm_srli_epi16(cd, 8));
    };
    return make_blocks<16>(
        count, [&](int x) { store(out + x, with.clip(eight(in + 2 * x), eight(in + 2 * x + 16))); });
}

// Any ratio, and samples of 8 bits as well. Leaves up to three samples at the end.
template <int Bits>
int filter_columns(uint8_t* out, const uint8_t* in, int count, const resampling_filter& filter) {
    constexpr int size = Bits > 8 ? 2 : 1;
    const four_taps<Bits> with(filter);
    // The samples for two results, four each.
    const auto load_pair = [](const uint8_t* a, const uint8_t* b) {
        if constexpr (Bits > 8) {
            const __m128i both = _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(a)),
                                                    _mm_loadl_epi64(reinterpret_cast<const __m128i*>(b)));
            return Bits == 16 ? _mm_xor_si128(both, all(1 << 15)) : both;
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
            const auto at = [&](int i) { return in + quad.first_taps[i] * size; };
            const auto* taps = reinterpret_cast<const uint8_t*>(quad.taps.data());
            const __m128i ab = _mm_madd_epi16(load_pair(at(0), at(1)), load(taps));
            const __m128i cd = _mm_madd_epi16(load_pair(at(2), at(3)), load(taps + 16));
            const __m128 a = _mm_castsi128_ps(ab), c = _mm_castsi128_ps(cd);
            const __m128i sums = with.round(_mm_add_epi32(_mm_castps_si128(_mm_shuffle_ps(a, c, 0x88)),
                                                          _mm_castps_si128(_mm_shuffle_ps(a, c, 0xDD))));
            const __m128i four = with.clip(sums, sums);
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
    const __m128i first = all(map.in_first), span = all(map.in_last - map.in_first), scale = all(map.scale);
    const __m128i black = all(map.out_black), range = all(map.out_range);
    const __m128i shift = _mm_cvtsi32_si128(map.shift), first_sum = all(map.in_first + map.offset);
    // The lower half of the sum only matters for what it carries over. Counting that is counting what it
    // doesn't, and one more for each.
    const __m128i low_offset = all(static_cast<int>(map.offset & 0xFFFF));
    const __m128i high_offset = all(static_cast<int>(map.offset >> 16) + 1);
    const auto scaled = [&](__m128i above) {
        if (!Scales) return _mm_srl_epi16(_mm_adds_epu16(above, first_sum), shift);
        const __m128i sample = _mm_add_epi16(above, first);
        const __m128i low = _mm_mullo_epi16(sample, scale);
        const __m128i no_carry =
            _mm_cmpeq_epi16(_mm_adds_epu16(low, low_offset), _mm_add_epi16(low, low_offset));
        return _mm_add_epi16(_mm_add_epi16(_mm_mulhi_epu16(sample, scale), high_offset), no_carry);
    };
    const auto eight = [&](const uint8_t* p) {
        // Words without a sign have no minimum and maximum, but subtraction that ends at 0.
        const __m128i above = _mm_subs_epu16(load(p), first);
        const __m128i result = scaled(_mm_sub_epi16(above, _mm_subs_epu16(above, span)));
        return _mm_add_epi16(_mm_sub_epi16(result, _mm_subs_epu16(result, range)), black);
    };
    if constexpr (sizeof(Out) == 1)
        return make_blocks<16>(count, [&](int x) {
            store(out + x, _mm_packus_epi16(eight(in + 2 * x), eight(in + 2 * x + 16)));
        });
    else
        return make_blocks<8>(count, [&](int x) { store(out + 2 * x, eight(in + 2 * x)); });
}

} // namespace sse2
