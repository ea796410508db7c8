// Between X'Y'Z' and RGB, and X'Y'Z' layouts into each other.
#include "convert/rows/cell_lists.hpp"

namespace hevc::convert {
inline namespace SIMD_SET {

namespace {

using enum packing_t;
constexpr auto xyz = colour_model::xyz, rgb = colour_model::rgb;

// By way of linear light. Tables leave nothing for vector instructions.
template <class Sample> class by_light {
public:
    explicit by_light(const colour_parameters& colours) : tables_(colours.transfer->view_of<Sample>()) {}

    template <class Lane, class Group> SIMD_INLINE auto change(const Group& in) const {
        return sample_group<"RGB", Sample>{tables_.convert(
            code_of(in.template get<0>()), code_of(in.template get<1>()), code_of(in.template get<2>()))};
    }

private:
    template <class Number> static SIMD_INLINE Number code_of(Number sample) { return sample; }
    static SIMD_INLINE uint16_t code_of(float value) {
        return one_sample::nearest<uint16_t>(one_sample::clip(value, 0, 1) * transfer_tables::steps);
    }

    const transfer_tables::view<Sample> tables_;
};

template <class From, class To> consteval conversion_cell change_light() {
    using change = by_light<typename To::sample>;
    return {From::end,
            To::end,
            To::bits,
            {convert_row<one_sample, typename From::rows, change, typename To::rows>}};
}

// To each kind of RGB and back.
template <class Xyz, class... Rgb> consteval auto change_light_of() {
    return std::array{change_light<Xyz, Rgb>()..., change_light<Rgb, Xyz>()...};
}

// Packed X'Y'Z' has no other name than that of its samples.
template <packing_t Name, class Sample, class... Rgb> consteval auto with_samples() {
    using pixels = packed<xyz, Name, whole_samples<Sample, "RGB">>;
    using rgb_planes = planes_of<pixels, rgb>;
    return join(repack_planes(list<pixels>()), change_light_of<pixels, rgb_planes, Rgb...>(),
                change_light_of<planes_of<pixels>, rgb_planes, Rgb...>());
}

constexpr auto cells = join(with_samples<xyz8, uint8_t, b32f_pixels>(), with_samples<xyz12, uint16_t>());

} // namespace

std::span<const conversion_cell> xyz_cells() { return cells; }

} // namespace SIMD_SET
} // namespace hevc::convert
