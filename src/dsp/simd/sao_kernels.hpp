#pragma once

#include "dsp/simd/lanes.hpp"
#include "filter/sao/kernels.hpp"

namespace dec_hevc_core::SIMD_SET {

using hevc::decoder::Filter::sao_area;
using hevc::decoder::Filter::sao_kernel;
using hevc::decoder::Filter::sao_kernel_table;

// Samples and deltas in lanes of their own size. A table holds up to 8 deltas of 16 bits; `lookup` takes
// indices below 8, and 16 of them in bytes.
template <class Sample> struct sao_lanes;

template <> struct sao_lanes<uint8_t> {
    static constexpr int widest = 16;

    static SIMD_INLINE __m128i all(int value) { return _mm_set1_epi8(char(value)); }
    static SIMD_INLINE __m128i sum(__m128i a, __m128i b) { return _mm_add_epi8(a, b); }
    static SIMD_INLINE __m128i difference(__m128i a, __m128i b) { return _mm_sub_epi8(a, b); }
    static SIMD_INLINE __m128i lower(__m128i a, __m128i b) { return _mm_min_epu8(a, b); }
    // 1, 0 or -1
    static SIMD_INLINE __m128i sign_of_difference(__m128i a, __m128i b) {
        const __m128i larger = _mm_max_epu8(a, b);
        return _mm_sub_epi8(_mm_cmpeq_epi8(larger, b), _mm_cmpeq_epi8(larger, a));
    }
    static SIMD_INLINE __m128i table(__m128i words) { return _mm_packs_epi16(words, words); }
    static SIMD_INLINE __m128i lookup(__m128i table, __m128i index) { return _mm_shuffle_epi8(table, index); }

    // Less 128, samples saturate like signed numbers.
    static SIMD_INLINE __m128i add_clipped(__m128i samples, __m128i deltas, int) {
        const __m128i middle = all(0x80);
        return _mm_xor_si128(_mm_adds_epi8(_mm_xor_si128(samples, middle), deltas), middle);
    }
};

template <> struct sao_lanes<uint16_t> {
    static constexpr int widest = 8;

    static SIMD_INLINE __m128i all(int value) { return _mm_set1_epi16(short(value)); }
    static SIMD_INLINE __m128i sum(__m128i a, __m128i b) { return _mm_add_epi16(a, b); }
    static SIMD_INLINE __m128i difference(__m128i a, __m128i b) { return _mm_sub_epi16(a, b); }
    static SIMD_INLINE __m128i lower(__m128i a, __m128i b) { return _mm_min_epi16(a, b); }
    static SIMD_INLINE __m128i sign_of_difference(__m128i a, __m128i b) {
        return _mm_sub_epi16(_mm_cmpgt_epi16(b, a), _mm_cmpgt_epi16(a, b));
    }
    static SIMD_INLINE __m128i table(__m128i words) { return words; }
    static SIMD_INLINE __m128i lookup(__m128i table, __m128i index) {
        // bytes 2 * index and 2 * index + 1
        return _mm_shuffle_epi8(table, _mm_add_epi16(_mm_mullo_epi16(index, all(0x0202)), all(0x0100)));
    }
    static SIMD_INLINE __m128i add_clipped(__m128i samples, __m128i deltas, int depth) {
        return clip(_mm_add_epi16(samples, deltas), all((1 << depth) - 1));
    }
};

// SaoOffsetVal[0] to [4]; the record may end behind them.
SIMD_INLINE __m128i load_offsets(const sao_params& params) {
    return _mm_insert_epi16(load_bytes<8>(params.offset), params.offset[4], 4);
}

// Strips of columns, each from top to bottom. find_deltas(samples, pointer to the first of them) sees every
// sample as it was: a strip changes nothing right of the last column but one.
template <class Sample, bool Fused, class FindDeltas>
SIMD_INLINE void write_deltas(const sao_area<Sample>& area, int width, int height, int depth,
                              FindDeltas&& find_deltas) {
    for_strips<sao_lanes<Sample>::widest>(width, [&](auto columns, int x) SIMD_INLINE_LAMBDA {
        constexpr int bytes = columns * int(sizeof(Sample));
        Sample* s = area.samples + x;
        auto* d = area.deltas + x;
        for (int y = 0; y < height; y++, s += area.stride, d += area.delta_stride) {
            const __m128i deltas = find_deltas(constant<bytes>{}, s);
            if constexpr (Fused) {
                Sample* up_left = s - area.stride - 1;
                store_bytes<bytes>(up_left, sao_lanes<Sample>::add_clipped(
                                                load_bytes<bytes>(up_left),
                                                load_bytes<bytes>(d - area.delta_stride - 1), depth));
            }
            store_bytes<bytes>(d, deltas);
        }
    });
}

template <class Sample, bool Fused>
[[gnu::noinline]] void edge_rows(const sao_area<Sample>& area, const sao_params& params, int width,
                                 int height, int depth) {
    using lanes = sao_lanes<Sample>;
    // in the order of the sum of both signs, -2 to 2 (9-1: edgeIdx)
    const __m128i table = lanes::table(_mm_shuffle_epi8(
        load_offsets(params), _mm_setr_epi8(2, 3, 4, 5, 0, 1, 6, 7, 8, 9, -1, -1, -1, -1, -1, -1)));
    const __m128i middle = lanes::all(2);
    const int edge_class = params.edge_class;
    const ptrdiff_t neighbour = edge_class == 0 ? 1
                                                : area.stride + (edge_class == 1   ? 0
                                                                 : edge_class == 2 ? 1
                                                                                   : -1);

    write_deltas<Sample, Fused>(
        area, width, height, depth, [&](auto bytes, const Sample* s) SIMD_INLINE_LAMBDA {
            const __m128i samples = load_bytes<bytes>(s);
            const __m128i before = lanes::sign_of_difference(samples, load_bytes<bytes>(s - neighbour)),
                          after = lanes::sign_of_difference(samples, load_bytes<bytes>(s + neighbour));
            return lanes::lookup(table, lanes::sum(lanes::sum(before, after), middle));
        });
}

template <class Sample, bool Fused>
[[gnu::noinline]] void band_rows(const sao_area<Sample>& area, const sao_params& params, int width,
                                 int height, int depth) {
    using lanes = sao_lanes<Sample>;
    // four bands with an offset, and one for all others
    const __m128i table = lanes::table(_mm_srli_si128(load_offsets(params), 2));
    const __m128i first = lanes::all(params.band_position), bands = lanes::all(31), others = lanes::all(4);
    const __m128i shift = _mm_cvtsi32_si128(depth - 5);

    write_deltas<Sample, Fused>(
        area, width, height, depth, [&](auto bytes, const Sample* s) SIMD_INLINE_LAMBDA {
            // Bytes get bits of their neighbours, above the five that count.
            const __m128i band = _mm_srl_epi16(load_bytes<bytes>(s), shift);
            const __m128i index = _mm_and_si128(lanes::difference(band, first), bands);
            return lanes::lookup(table, lanes::lower(index, others));
        });
}

// ---- Table slots: a body serves all depths of its sample type.

template <class Sample, int Depth, bool Band, bool Fused>
void sao_rows(const sao_area<Sample>& area, const sao_params& params, int width, int height) {
    if constexpr (Band)
        band_rows<Sample, Fused>(area, params, width, height, Depth);
    else
        edge_rows<Sample, Fused>(area, params, width, height, Depth);
}

template <class Sample>
inline constexpr auto sao_rows_table =
    make_table<sao_kernel_table<Sample>>([](auto type, auto row, auto kind) -> sao_kernel<Sample> {
        if constexpr (sizeof(Sample) == 2 && row == 0)
            return nullptr;
        else
            return &sao_rows<Sample, 8 + row, type == 0, kind == hevc::decoder::Filter::sao_fused>;
    });

} // namespace dec_hevc_core::SIMD_SET
