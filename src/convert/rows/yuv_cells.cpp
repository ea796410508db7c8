// YUV layouts into each other.
#include "convert/rows/cell_lists.hpp"

namespace hevc::convert {
inline namespace SIMD_SET {

namespace {

using enum packing_t;
using u8 = uint8_t;
using u16 = uint16_t;

template <packing_t Name, class Sample, sample_order Order, int Shift = 0>
using samples = packed<colour_model::yuv, Name, whole_samples<Sample, Order, Shift>>;
template <packing_t Name, class Sample, std::array<int, 3> Bits, sample_order Order>
using fields = packed<colour_model::yuv, Name, bit_fields<Sample, uint32_t, Bits, Order>>;

using pairs_of_pixels = list<samples<uyvy, u8, "UYVY">, samples<yuyv, u8, "YUYV">, samples<yvyu, u8, "YVYU">,
                             samples<vyuy, u8, "VYUY">>;
using y41p_pixels = samples<y41p, u8, "UYVYUYVYYYYY">;

// As many pixels as a group of "Y41P" has.
struct two_cljr_words : bit_fields<u8, uint32_t, bits<5, 6, 6>, "VUYYYYVUYYYY"> {
    static constexpr size_t size_of(int columns) { return columns > 4 ? 8 : 4; }
};
using cljr_pairs = packed<colour_model::yuv, cljr, two_cljr_words>;

constexpr auto cells = join(
    repack_all(list<ayuv_pixels, vuya_pixels>()), repack_all(pairs_of_pixels()),
    repack_all(list<y41p_pixels, cljr_pairs>()),
    repack<samples<y216, u16, "YUYV">, samples<y210, u16, "YUYV">>(), repack_planes(pairs_of_pixels()),
    repack_planes(list<samples<cbcr8, u8, "UV">, samples<crcb8, u8, "VU">, samples<cbcr16, u16, "UV">,
                       ayuv_pixels, vuya_pixels, fields<y410, u16, bits<10, 10, 10>, "UYVA">,
                       samples<y416, u16, "UYVA">, samples<y210, u16, "YUYV", 6>, samples<y216, u16, "YUYV">,
                       fields<v210, u16, bits<10, 10, 10>, "UYVYUYVYUYVY">, samples<v216, u16, "UYVY">,
                       y41p_pixels, fields<cljr, u8, bits<5, 6, 6>, "VUYYYY">>()));

} // namespace

std::span<const conversion_cell> yuv_cells() { return cells; }

} // namespace SIMD_SET
} // namespace hevc::convert
