// Between YUV and RGB, from and to floats, and between two descriptions of colours.
#include "convert/rows/cell_lists.hpp"

namespace hevc::convert {
inline namespace SIMD_SET {

namespace {

using enum colour_model;
using enum packing_t;
using u16 = uint16_t;

using yuv_planes = planes_of<vuya_pixels>;
using rgb_planes = planes_of<bgra_pixels>;
using deep_yuv = planes_of<packed<yuv, y416, whole_samples<u16, "UYVA">>>;
using deep_rgb = planes_of<packed<rgb, b64a, whole_samples<u16, "BGRA">>>;

using rgb30be_pixels = packed<rgb, rgb30be, bit_fields<u16, uint32_t, bits<10, 10, 10>, "0RGB", true>>;
using y32f_pixels = packed<yuv, y32f, whole_samples<float, "VUY1">>;

// Floats that become samples are rounded before their colours change.
template <class End, class Other>
using real_end = std::conditional_t<std::is_same_v<typename End::sample, float>,
                                    as_floats<End::end.model, !std::is_same_v<typename Other::sample, float>>,
                                    as_samples<typename End::sample>>;

template <class From, class To> consteval conversion_cell real() {
    using change = real_change<colours_between<From, To>, real_end<From, To>, real_end<To, From>>;
    return {From::end, To::end, std::max(From::bits, To::bits),
            row_from<typename From::rows, change, typename To::rows>()};
}
template <class... Ends, class Other> consteval auto real_to_and_from(list<Ends...>, Other) {
    return std::array{real<Ends, Other>()..., real<Other, Ends>()...};
}

template <class... Pixels> consteval auto bytes_of_deep_yuv(list<Pixels...>) {
    return std::array{conversion_cell{
        .from = deep_yuv::end,
        .to = Pixels::end,
        .bits = deep_yuv::bits,
        .row = row_from<typename deep_yuv::rows, rgb_bytes_of_deep_yuv, typename Pixels::rows>(),
        .makes_bytes_of_deep = true}...};
}

constexpr auto cells =
    join(bytes_of_deep_yuv(all_rgb_pixels()), change_model_to_and_from(all_rgb_pixels(), yuv_planes()),
         change_model_to_and_from(list<rgb_planes>(), yuv_planes()),
         change_model_to_and_from(list<argb_pixels, bgra_pixels>(), ayuv_pixels()),
         change_model_to_and_from(list<argb_pixels, bgra_pixels>(), vuya_pixels()),
         real_to_and_from(list<deep_rgb, rgb30be_pixels>(), deep_yuv()),
         real_to_and_from(list<rgb_planes, yuv_planes, y32f_pixels>(), b32f_pixels()),
         real_to_and_from(list<yuv_planes>(), y32f_pixels()),
         std::array{real<yuv_planes, yuv_planes>(), real<rgb_planes, rgb_planes>(),
                    real<deep_yuv, deep_yuv>(), real<deep_rgb, deep_rgb>()});

} // namespace

std::span<const conversion_cell> colour_cells() { return cells; }

} // namespace SIMD_SET
} // namespace hevc::convert
