// Writes down many cells at once: all ways between lists of packings.
#pragma once

#include "convert/conversion_cells.hpp"
#include "convert/rows/colour_changes.hpp"
#include "convert/rows/packing_rows.hpp"
#include "convert/rows/vector_lane.hpp"

#include <span>

namespace hevc::convert {
inline namespace SIMD_SET {

template <class Change> constexpr bool is_real = false;
template <class... Kinds> constexpr bool is_real<real_change<Kinds...>> = true;
template <> inline constexpr bool is_real<rgb_bytes_of_deep_yuv> = true;

// By measurement, compilers make as good a row where groups of at most 4 bytes become one number in memory,
// of less than 4. Pixels of three bytes they take apart better, but cannot do more with.
template <class From, class Change, class To> consteval bool is_left_to_compilers() {
    constexpr bool same = std::is_same_v<Change, same_colours>;
    constexpr auto has_three_bytes = [](auto end) { return end.turns == 3 && end.element_size == 1; };
    constexpr auto is_unusual = [](auto end) { return end.is_big_endian || end.has_floats; };
    if (is_unusual(From()) || is_unusual(To())) return false;
    if (std::is_same_v<From, To>) return true;
    if (has_three_bytes(From())) return same;
    if (has_three_bytes(To())) return same && From::turns > 1;
    if (is_real<Change>) return false;
    return From::turns * From::element_size <= 4 && To::turns == 1 && To::element_size < 4;
}

template <class Lane, class From, class To> consteval bool goes_through() {
    return From::template can_read<Lane>() && To::template can_write<Lane>();
}

template <class From, class Change, class To> consteval row_forms row_from() {
    constexpr conversion_row plain = convert_row<one_sample, From, Change, To>;
    if constexpr (is_left_to_compilers<From, Change, To>())
        return {plain};
    else if constexpr (std::is_same_v<Change, same_colours> && goes_through<byte_lane, From, To>())
        return {plain, convert_row<byte_lane, From, Change, To>};
    else if constexpr (goes_through<word_lane, From, To>())
        return {plain, convert_row<word_lane, From, Change, To>};
    else
        return {plain};
}

// What lies in memory like this, under its name.
template <colour_model Model, packing_t Name, class Packing> struct packed {
    using sample = typename Packing::sample;
    using rows = interleaved<Packing>;
    static constexpr cell_end end{Model, Name};
    static constexpr uint8_t bits = sizeof(sample) == 2 ? 16 : 8;
    static constexpr bool luma_passes = Packing::order.count(0) == 0;
    static constexpr auto order = Packing::order;
};
// Planes with the samples of one packing.
template <class Packed, colour_model Model = Packed::end.model> struct planes_of : Packed {
    using rows = planes<typename Packed::sample, Packed::order>;
    static constexpr cell_end end{Model, packing_t::planar};
};

template <class... Ends> struct list {};

template <size_t... Count> consteval auto join(const std::array<conversion_cell, Count>&... parts) {
    std::array<conversion_cell, (0 + ... + Count)> all{};
    auto* next = all.data();
    ((next = std::copy(parts.begin(), parts.end(), next)), ...);
    return all;
}

template <class From, class To> consteval auto repack() {
    if constexpr (std::is_same_v<From, To>)
        return std::array<conversion_cell, 0>{};
    else
        return std::array{conversion_cell{From::end,
                                          To::end,
                                          From::bits,
                                          row_from<typename From::rows, same_colours, typename To::rows>(),
                                          {},
                                          From::luma_passes}};
}
// From each to all others.
template <class... Ends> consteval auto repack_all(list<Ends...>) {
    const auto from = []<class From>(list<From>) { return join(repack<From, Ends>()...); };
    return join(from(list<Ends>())...);
}
// To planes and back.
template <class... Ends> consteval auto repack_planes(list<Ends...>) {
    return join(repack<Ends, planes_of<Ends>>()..., repack<planes_of<Ends>, Ends>()...);
}

// What real colours become between two ends.
template <class From, class To>
using colours_between =
    std::conditional_t<From::end == To::end, other_real_colours,
                       std::conditional_t<From::end.model == To::end.model, same_real_colours,
                                          std::conditional_t<To::end.model == colour_model::rgb,
                                                             real_rgb_of_yuv, real_yuv_of_rgb>>>;

// Between YUV and RGB of 8 bits, by fixed-point and by real numbers.
template <class From, class To> consteval conversion_cell change_model() {
    using fixed = std::conditional_t<To::end.model == colour_model::rgb, fixed_rgb_of_yuv, fixed_yuv_of_rgb>;
    using real = real_change<colours_between<From, To>, as_samples<uint8_t>, as_samples<uint8_t>>;
    return {From::end, To::end, 8, row_from<typename From::rows, fixed, typename To::rows>(),
            row_from<typename From::rows, real, typename To::rows>()};
}
template <class... Ends, class Other> consteval auto change_model_to_and_from(list<Ends...>, Other) {
    return std::array{change_model<Ends, Other>()..., change_model<Other, Ends>()...};
}

using argb_pixels = packed<colour_model::rgb, packing_t::argb, whole_samples<uint8_t, "ARGB">>;
using bgra_pixels = packed<colour_model::rgb, packing_t::bgra, whole_samples<uint8_t, "BGRA">>;
using all_rgb_pixels =
    list<argb_pixels, bgra_pixels,                                                                         //
         packed<colour_model::rgb, packing_t::rgba, whole_samples<uint8_t, "RGB0">>,                       //
         packed<colour_model::rgb, packing_t::bgr4, whole_samples<uint8_t, "BGR0">>,                       //
         packed<colour_model::rgb, packing_t::bgr3, whole_samples<uint8_t, "BGR">>,                        //
         packed<colour_model::rgb, packing_t::rgb24, whole_samples<uint8_t, "RGB">>,                       //
         packed<colour_model::rgb, packing_t::r555, bit_fields<uint8_t, uint16_t, bits<5, 5, 5>, "BGR0">>, //
         packed<colour_model::rgb, packing_t::r565, bit_fields<uint8_t, uint16_t, bits<5, 6, 5>, "BGR">>>;

using b32f_pixels = packed<colour_model::rgb, packing_t::b32f, whole_samples<float, "BGR1">>;

using ayuv_pixels = packed<colour_model::yuv, packing_t::ayuv, whole_samples<uint8_t, "AYUV">>;
using vuya_pixels = packed<colour_model::yuv, packing_t::vuya, whole_samples<uint8_t, "VUYA">>;

// The parts of the table.
std::span<const conversion_cell> rgb_cells();
std::span<const conversion_cell> yuv_cells();
std::span<const conversion_cell> colour_cells();
std::span<const conversion_cell> xyz_cells();

} // namespace SIMD_SET
} // namespace hevc::convert
