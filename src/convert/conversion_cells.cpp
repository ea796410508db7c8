#include "convert/conversion_cells.hpp"

#include "convert/packing_rows.hpp"

#include <algorithm>
#include <iterator>

namespace {

using enum colour_model;
using u8 = uint8_t;
using u16 = uint16_t;

template <class Sample> using planes_of = samples_of_planes<one_sample, Sample>;
template <int Bits> using rgb_from = rgb_of_yuv<one_sample, Bits>;

using rows = std::array<conversion_row, 3>;
template <int... Count> constexpr std::array bits{Count...};

template <class Sample, sample_order Order, int Shift = 0>
constexpr rows samples{packed_row<planes_of<Sample>, whole_samples<Sample, Order, Shift>>};

template <class Sample, sample_order Order>
constexpr rows second_plane{nullptr, packed_row<planes_of<Sample>, whole_samples<Sample, Order>>};

template <class Sample, class Word, int Depth, std::array<int, 3> Bits, sample_order Order>
constexpr rows fields{packed_row<planes_of<Sample>, bit_fields<Word, Depth, Bits, Order>>};

template <class Source, class Sample>
constexpr rows components{component_row<Source, Sample, 0>, component_row<Source, Sample, 1>,
                          component_row<Source, Sample, 2>};

// An RGB format of 8 bits is reached from RGB planes and straight from YUV.
template <class Group> constexpr rows from_rgb{packed_row<planes_of<u8>, Group>};
template <class Group> constexpr rows from_yuv{packed_row<rgb_from<8>, Group>};

using argb = whole_samples<u8, "ARGB">;
using bgra = whole_samples<u8, "BGRA">;
using rgba = whole_samples<u8, "RGB0">;
using bgr4 = whole_samples<u8, "BGR0">;
using bgr3 = whole_samples<u8, "BGR">;
using r555 = bit_fields<u16, 8, bits<5, 5, 5>, "BGR">;
using r565 = bit_fields<u16, 8, bits<5, 6, 5>, "BGR">;
using b32f = whole_samples<float, "BGRA">;
using y32f = whole_samples<float, "VUYA">;

constexpr conversion_cell conversion_cell_table[] = {
    {yuv, 8, yuv, packing_t::cbcr8, second_plane<u8, "UV">},
    {yuv, 8, yuv, packing_t::crcb8, second_plane<u8, "VU">},
    {yuv, 16, yuv, packing_t::cbcr16, second_plane<u16, "UV">},
    {yuv, 8, yuv, packing_t::ayuv, samples<u8, "AYUV">},
    {yuv, 8, yuv, packing_t::vuya, samples<u8, "VUYA">},
    {yuv, 16, yuv, packing_t::y410, fields<u16, uint32_t, 10, bits<10, 10, 10>, "UYVA">},
    {yuv, 16, yuv, packing_t::y416, samples<u16, "UYVA">},
    {yuv, 8, yuv, packing_t::uyvy, samples<u8, "UYVY">},
    {yuv, 8, yuv, packing_t::yuyv, samples<u8, "YUYV">},
    {yuv, 8, yuv, packing_t::yvyu, samples<u8, "YVYU">},
    {yuv, 8, yuv, packing_t::vyuy, samples<u8, "VYUY">},
    {yuv, 16, yuv, packing_t::y210, samples<u16, "YUYV", 6>},
    {yuv, 16, yuv, packing_t::y216, samples<u16, "YUYV">},
    {yuv, 16, yuv, packing_t::v210, fields<u16, uint32_t, 10, bits<10, 10, 10>, "UYVYUYVYUYVY">},
    {yuv, 16, yuv, packing_t::v216, samples<u16, "UYVY">},
    {yuv, 8, yuv, packing_t::y41p, samples<u8, "UYVYUYVYYYYY">},
    {yuv, 8, yuv, packing_t::cljr, fields<u8, uint32_t, 8, bits<5, 6, 6>, "VUYYYY">},
    {yuv, 8, yuv, packing_t::y32f, {packed_row<unit_yuv<one_sample>, y32f>}},

    {yuv, 8, rgb, packing_t::planar, components<rgb_from<8>, u8>},
    {yuv, 14, rgb, packing_t::planar, components<rgb_from<14>, u16>}, // the first that fits is taken
    {yuv, 16, rgb, packing_t::planar, components<rgb_from<16>, u16>},

    {yuv, 8, rgb, packing_t::argb, from_yuv<argb>},
    {yuv, 8, rgb, packing_t::bgra, from_yuv<bgra>},
    {yuv, 8, rgb, packing_t::rgba, from_yuv<rgba>},
    {yuv, 8, rgb, packing_t::bgr4, from_yuv<bgr4>},
    {yuv, 8, rgb, packing_t::bgr3, {packed_row_by_planes<rgb_from<8>, bgr3>}},
    {yuv, 8, rgb, packing_t::r555, from_yuv<r555>},
    {yuv, 8, rgb, packing_t::r565, from_yuv<r565>},
    {yuv, 8, rgb, packing_t::b32f, {packed_row<unit_rgb_of_yuv<one_sample>, b32f>}},

    {rgb, 8, rgb, packing_t::argb, from_rgb<argb>},
    {rgb, 8, rgb, packing_t::bgra, from_rgb<bgra>},
    {rgb, 8, rgb, packing_t::rgba, from_rgb<rgba>},
    {rgb, 8, rgb, packing_t::bgr4, from_rgb<bgr4>},
    {rgb, 8, rgb, packing_t::bgr3, from_rgb<bgr3>},
    {rgb, 8, rgb, packing_t::r555, from_rgb<r555>},
    {rgb, 8, rgb, packing_t::r565, from_rgb<r565>},
    {rgb, 8, rgb, packing_t::b32f, {packed_row<unit_rgb<one_sample>, b32f>}},
    {rgb, 16, rgb, packing_t::b64a, samples<u16, "BGRA">},
};

} // namespace

const conversion_cell* find_conversion(colour_model from, int depth, const format_layout& to) {
    const auto found = std::find_if(
        std::begin(conversion_cell_table), std::end(conversion_cell_table), [&](const conversion_cell& cell) {
            return cell.from == from && cell.bits >= depth && (cell.bits > 8) == (depth > 8) &&
                   cell.to == to.model && cell.packing == to.packing;
        });
    return found == std::end(conversion_cell_table) ? nullptr : found;
}
