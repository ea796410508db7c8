#include "convert/conversion_cells.hpp"

#include "convert/colour_rows.hpp"
#include "convert/packing_rows.hpp"

#include <algorithm>
#include <iterator>

namespace {

using enum colour_model;
using enum packing_t;
using u8 = uint8_t;
using u16 = uint16_t;

template <class Sample> using planes_of = samples_of_planes<one_sample, Sample>;
template <int Bits> using rgb_from = rgb_of_yuv<one_sample, Bits>;

template <int... Count> constexpr std::array bits{Count...};

template <class Sample, sample_order Order, int Shift = 0>
constexpr row_forms samples{packed_row<planes_of<Sample>, whole_samples<Sample, Order, Shift>>};

template <class Sample, sample_order Order>
constexpr row_forms second_plane{packed_row<planes_of<Sample>, whole_samples<Sample, Order>, 1>};

template <class Sample, class Word, int Depth, std::array<int, 3> Bits, sample_order Order>
constexpr row_forms fields{packed_row<planes_of<Sample>, bit_fields<Word, Depth, Bits, Order>>};

// An RGB format of 8 bits is reached from RGB planes and straight from YUV.
template <class Group> constexpr row_forms from_rgb{packed_row<planes_of<u8>, Group>};
template <class Group> constexpr row_forms from_yuv{packed_row<rgb_from<8>, Group>};

using argb_pixel = whole_samples<u8, "ARGB">;
using bgra_pixel = whole_samples<u8, "BGRA">;
using rgba_pixel = whole_samples<u8, "RGB0">;
using bgr4_pixel = whole_samples<u8, "BGR0">;
using bgr3_pixel = whole_samples<u8, "BGR">;
using r555_pixel = bit_fields<u16, 8, bits<5, 5, 5>, "BGR">;
using r565_pixel = bit_fields<u16, 8, bits<5, 6, 5>, "BGR">;
using b32f_pixel = whole_samples<float, "BGRA">;
using y32f_pixel = whole_samples<float, "VUYA">;

constexpr cell_end yuv_planes{yuv, planar}, rgb_planes{rgb, planar}, xyz_planes{xyz, planar};

constexpr conversion_cell conversion_cell_table[] = {
    {yuv_planes, {yuv, cbcr8}, 8, second_plane<u8, "UV">, {}, true},
    {yuv_planes, {yuv, crcb8}, 8, second_plane<u8, "VU">, {}, true},
    {yuv_planes, {yuv, cbcr16}, 16, second_plane<u16, "UV">, {}, true},
    {yuv_planes, {yuv, ayuv}, 8, samples<u8, "AYUV">},
    {yuv_planes, {yuv, vuya}, 8, samples<u8, "VUYA">},
    {yuv_planes, {yuv, y410}, 16, fields<u16, uint32_t, 10, bits<10, 10, 10>, "UYVA">},
    {yuv_planes, {yuv, y416}, 16, samples<u16, "UYVA">},
    {yuv_planes, {yuv, uyvy}, 8, samples<u8, "UYVY">},
    {yuv_planes, {yuv, yuyv}, 8, samples<u8, "YUYV">},
    {yuv_planes, {yuv, yvyu}, 8, samples<u8, "YVYU">},
    {yuv_planes, {yuv, vyuy}, 8, samples<u8, "VYUY">},
    {yuv_planes, {yuv, y210}, 16, samples<u16, "YUYV", 6>},
    {yuv_planes, {yuv, y216}, 16, samples<u16, "YUYV">},
    {yuv_planes, {yuv, v210}, 16, fields<u16, uint32_t, 10, bits<10, 10, 10>, "UYVYUYVYUYVY">},
    {yuv_planes, {yuv, v216}, 16, samples<u16, "UYVY">},
    {yuv_planes, {yuv, y41p}, 8, samples<u8, "UYVYUYVYYYYY">},
    {yuv_planes, {yuv, cljr}, 8, fields<u8, uint32_t, 8, bits<5, 6, 6>, "VUYYYY">},
    {yuv_planes, {yuv, y32f}, 8, {packed_row<unit_yuv<one_sample>, y32f_pixel>}},

    {yuv_planes, {rgb, planar}, 8, {planar_row<rgb_from<8>, u8>}},
    {yuv_planes, {rgb, planar}, 14, {planar_row<rgb_from<14>, u16>}}, // the first that fits is taken
    {yuv_planes, {rgb, planar}, 16, {planar_row<rgb_from<16>, u16>}},

    {yuv_planes, {rgb, argb}, 8, from_yuv<argb_pixel>},
    {yuv_planes, {rgb, bgra}, 8, from_yuv<bgra_pixel>},
    {yuv_planes, {rgb, rgba}, 8, from_yuv<rgba_pixel>},
    {yuv_planes, {rgb, bgr4}, 8, from_yuv<bgr4_pixel>},
    {yuv_planes, {rgb, bgr3}, 8, {packed_row_by_planes<rgb_from<8>, bgr3_pixel>}},
    {yuv_planes, {rgb, r555}, 8, from_yuv<r555_pixel>},
    {yuv_planes, {rgb, r565}, 8, from_yuv<r565_pixel>},
    {yuv_planes, {rgb, b32f}, 8, {packed_row<unit_rgb_of_yuv<one_sample>, b32f_pixel>}},

    {rgb_planes, {rgb, argb}, 8, from_rgb<argb_pixel>},
    {rgb_planes, {rgb, bgra}, 8, from_rgb<bgra_pixel>},
    {rgb_planes, {rgb, rgba}, 8, from_rgb<rgba_pixel>},
    {rgb_planes, {rgb, bgr4}, 8, from_rgb<bgr4_pixel>},
    {rgb_planes, {rgb, bgr3}, 8, from_rgb<bgr3_pixel>},
    {rgb_planes, {rgb, r555}, 8, from_rgb<r555_pixel>},
    {rgb_planes, {rgb, r565}, 8, from_rgb<r565_pixel>},
    {rgb_planes, {rgb, b32f}, 8, {packed_row<unit_rgb<one_sample>, b32f_pixel>}},
    {rgb_planes, {rgb, b64a}, 16, samples<u16, "BGRA">},

    {yuv_planes, yuv_planes, 8, {matrix_row<u8>}},
    {yuv_planes, yuv_planes, 16, {matrix_row<u16>}},
    {rgb_planes, rgb_planes, 8, {matrix_row<u8>}},
    {rgb_planes, rgb_planes, 16, {matrix_row<u16>}},

    {rgb_planes, xyz_planes, 8, {light_row<u8>}},
    {rgb_planes, xyz_planes, 16, {light_row<u16>}},
    {{rgb, b32f}, xyz_planes, 8, {light_row_of_real}},
    {xyz_planes, rgb_planes, 8, {light_row<u8>}},
    {xyz_planes, rgb_planes, 16, {light_row<u16>}},
    {xyz_planes, {rgb, b32f}, 8, {real_row_of_light}},
    {xyz_planes, {xyz, xyz8}, 8, samples<u8, "RGB">},
    {xyz_planes, {xyz, xyz12}, 16, samples<u16, "RGB">},
};

} // namespace

const conversion_cell* find_conversion(cell_end from, int depth, cell_end to) {
    const auto found = std::find_if(
        std::begin(conversion_cell_table), std::end(conversion_cell_table), [&](const conversion_cell& cell) {
            return cell.from == from && cell.to == to && cell.bits >= depth && (cell.bits > 8) == (depth > 8);
        });
    return found == std::end(conversion_cell_table) ? nullptr : found;
}
