// Band and edge offset, as many samples at a time as a register holds.
#pragma once

#include "dsp/filter/sao_tables.hpp"
#include "dsp/simd/lanes.hpp"

namespace dec_hevc_core::SIMD_SET {

// ---- Samples and deltas in lanes of their own size, in half or all of the widest register

#ifdef __AVX2__
using widest_register = __m256i;
SIMD_INLINE __m256i repeat(__m128i v) { return _mm256_broadcastsi128_si256(v); }
SIMD_INLINE __m128i first_half(__m256i v) { return _mm256_castsi256_si128(v); }
#else
using widest_register = __m128i;
SIMD_INLINE __m128i repeat(__m128i v) { return v; }
SIMD_INLINE __m128i first_half(__m128i v) { return v; }
#endif
constexpr int widest_bytes = sizeof(widest_register);

// The row, moved right by one cell, behind the cell `first`.
template <class Cell> SIMD_INLINE __m128i put_in_front(Cell first, __m128i row) {
    const __m128i cell = _mm_cvtsi32_si128(std::make_unsigned_t<Cell>(first));
    return _mm_or_si128(_mm_slli_si128(row, sizeof(Cell)), cell);
}
#ifdef __AVX2__
template <class Cell> SIMD_INLINE __m256i put_in_front(Cell first, __m256i row) {
    const __m128i cell = _mm_cvtsi32_si128(std::make_unsigned_t<Cell>(first));
    const __m256i low_half_up = _mm256_permute2x128_si256(row, row, 0x08);
    return _mm256_or_si256(_mm256_alignr_epi8(row, low_half_up, 16 - sizeof(Cell)),
                           _mm256_zextsi128_si256(cell));
}
#endif
// A constant, for rows of so many bytes.
template <int Bytes> SIMD_INLINE auto constant_for(widest_register v) {
    if constexpr (Bytes == 32)
        return v;
    else
        return first_half(v);
}

// sign_of_difference: of a and b, as 1, 0 or -1 in every byte. table: of eight words, by what `index` makes
// of numbers below 8.
template <class Sample> struct sao_lanes;

template <> struct sao_lanes<uint8_t> {
    static SIMD_INLINE __m128i all(int v) { return _mm_set1_epi8(char(v)); }
    static SIMD_INLINE __m128i table(__m128i words) { return _mm_packs_epi16(words, words); }

    static SIMD_INLINE auto index(auto v) { return v; }
    static SIMD_INLINE auto difference(auto a, auto b) { return subtract8(a, b); }
    static SIMD_INLINE auto lower(auto a, auto b) { return lower8(a, b); }
    static SIMD_INLINE auto sign_of_difference(auto a, auto b) {
        const auto larger = higher8(a, b);
        return subtract8(equal8(larger, b), equal8(larger, a));
    }
    // Less 128, samples saturate like signed numbers.
    static SIMD_INLINE auto add_clipped(auto samples, auto deltas, auto) {
        const auto middle = SIMD_SET::all<sizeof samples / 2>(0x8080);
        return add_saturated_signed8(samples ^ middle, deltas) ^ middle;
    }
};

template <> struct sao_lanes<uint16_t> {
    static SIMD_INLINE __m128i all(int v) { return _mm_set1_epi16(short(v)); }
    // Low bytes, then high bytes: an index is spread to both bytes, with 8 more in the high one.
    static SIMD_INLINE __m128i table(__m128i words) {
        return look_up8(words, _mm_setr_epi8(0, 2, 4, 6, 8, 10, 12, 14, 1, 3, 5, 7, 9, 11, 13, 15));
    }

    static SIMD_INLINE auto index(auto v) {
        constexpr int columns = sizeof v / 2;
        return add(multiply(v, SIMD_SET::all<columns>(0x0101)), SIMD_SET::all<columns>(0x0800));
    }
    static SIMD_INLINE auto difference(auto a, auto b) { return subtract(a, b); }
    static SIMD_INLINE auto lower(auto a, auto b) { return simd::lower(a, b); }
    static SIMD_INLINE auto sign_of_difference(auto a, auto b) {
        return subtract8(greater(b, a), greater(a, b));
    }
    static SIMD_INLINE auto add_clipped(auto samples, auto deltas, auto max) {
        return clip(add(samples, deltas), max);
    }
};

// ---- Kernels

// SaoOffsetVal[0] to [4]; the record may end behind them.
SIMD_INLINE __m128i load_offsets(const sao_params& params) {
    return _mm_insert_epi16(load_bytes<8>(params.offset), params.offset[4], 4);
}

// Ones in the first cells of a row, zeros in the others.
template <int Bytes, class Sample> SIMD_INLINE auto first_cells(int count) {
    static constexpr struct { int64_t ones[4] = {-1, -1, -1, -1}, zeros[4] = {}; } cells;
    const int bytes = count * int(sizeof(Sample));
    return load_row<Bytes>(reinterpret_cast<const char*>(cells.zeros) - (bytes < Bytes ? bytes : Bytes));
}

// Strips of columns, each from top to bottom. find_deltas(bytes in a row, first sample) sees every sample as
// it was: a strip changes nothing right of its last column but one. The deltas of the row above stay in a
// register: to load them again, one cell further left, would wait for the store.
template <class Sample, bool Fused, class FindDeltas>
SIMD_INLINE void write_deltas(const sao_area<Sample>& area, int width, int height, int depth,
                              FindDeltas&& find_deltas) {
    using lanes = sao_lanes<Sample>;
    const auto max = repeat(lanes::all((1 << depth) - 1));
    const auto strip = [&](auto columns, int x) SIMD_INLINE_LAMBDA {
        constexpr int bytes = columns * int(sizeof(Sample));
        const auto inside = first_cells<bytes, Sample>(width - x);
        // Copies: the compiler would expect stores of bytes to change the area.
        const ptrdiff_t stride = area.stride, delta_stride = area.delta_stride, to_up_left = -stride - 1;
        Sample* s = area.samples + x;
        auto* d = area.deltas + x;
        auto up_left_deltas = both(load_row<bytes>(d - delta_stride - 1), inside);
        for (int y = 0; y < height; ++y, s += stride, d += delta_stride) {
            const auto deltas = find_deltas(constant<bytes>{}, s);
            if constexpr (Fused) {
                Sample* up_left = s + to_up_left;
                store_row<bytes>(up_left, lanes::add_clipped(load_row<bytes>(up_left), up_left_deltas,
                                                             constant_for<bytes>(max)));
                up_left_deltas = both(put_in_front(d[-1], deltas), inside);
            }
            store_row<bytes>(d, deltas);
        }
    };
    constexpr int widest_strip = widest_bytes / sizeof(Sample);
    int x = 0;
    for (; width - x >= widest_strip; x += widest_strip) strip(constant<widest_strip>{}, x);
    const int rest = width - x;
    if constexpr (!Fused) {
        if (rest > 0)
            for_strips<widest_strip>(rest, [&](auto columns, int more)
                                               SIMD_INLINE_LAMBDA { strip(columns, x + more); });
    } else if (rest > 0) {
        // One strip beats several narrow ones, even if some of its columns lie behind the last one: zeros are
        // added there.
        constexpr int narrowest = widest_strip > 8 ? widest_strip / 4 : 4;
        if (rest > widest_strip / 2)
            strip(constant<widest_strip>{}, x);
        else if (rest > narrowest)
            strip(constant<widest_strip / 2>{}, x);
        else
            strip(constant<narrowest>{}, x);
    }
}

template <class Sample, bool Fused>
[[gnu::noinline]] void edge_rows(const sao_area<Sample>& area, const sao_params& params, int width,
                                 int height, int depth) {
    using lanes = sao_lanes<Sample>;
    // The offsets in the order of sao_edge_index, as bytes.
    const auto table = repeat(lanes::table(
        look_up8(load_offsets(params), _mm_setr_epi8(2, 3, 4, 5, 0, 1, 6, 7, 8, 9, -1, -1, -1, -1, -1, -1))));
    const auto two = repeat(lanes::index(lanes::all(2)));
    const sao_direction direction = sao_directions[params.edge_class];
    const ptrdiff_t neighbour = direction.y * area.stride + direction.x;

    write_deltas<Sample, Fused>(
        area, width, height, depth, [&](auto bytes, const Sample* s) SIMD_INLINE_LAMBDA {
            const auto samples = load_row<bytes>(s);
            const auto before = lanes::sign_of_difference(samples, load_row<bytes>(s - neighbour)),
                       after = lanes::sign_of_difference(samples, load_row<bytes>(s + neighbour));
            return look_up8(constant_for<bytes>(table), add8(add8(before, after), constant_for<bytes>(two)));
        });
}

template <class Sample, bool Fused>
[[gnu::noinline]] void band_rows(const sao_area<Sample>& area, const sao_params& params, int width,
                                 int height, int depth) {
    using lanes = sao_lanes<Sample>;
    // four bands with an offset, and one entry for all others
    const auto table = repeat(lanes::table(_mm_srli_si128(load_offsets(params), 2)));
    const auto first = repeat(lanes::all(params.band_position)), bands = repeat(lanes::all(31)),
               others = repeat(lanes::all(4));
    const __m128i shift = _mm_cvtsi32_si128(depth - 5);

    write_deltas<Sample, Fused>(
        area, width, height, depth, [&](auto bytes, const Sample* s) SIMD_INLINE_LAMBDA {
            // Bytes get bits of their neighbours, above the five that count.
            const auto band = lanes::difference(shift_right_unsigned(load_row<bytes>(s), shift),
                                                constant_for<bytes>(first));
            return look_up8(constant_for<bytes>(table),
                            lanes::index(lanes::lower(both(band, constant_for<bytes>(bands)),
                                                      constant_for<bytes>(others))));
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
inline constexpr auto pick_rows = [](auto place, auto row, auto kind) -> sao_kernel<Sample> {
    if constexpr (sizeof(Sample) == 2 && row == 0)
        return nullptr;
    else
        return &sao_rows<Sample, 8 + row, sao_type(sao_band + place) == sao_band, kind == sao_fused>;
};

inline constexpr sao_kernel_tables sao_kernels = {
    .samples_8 = slots(pick_rows<uint8_t>),
    .samples_16 = slots(pick_rows<uint16_t>),
};

} // namespace dec_hevc_core::SIMD_SET
