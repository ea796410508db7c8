// Between X'Y'Z' and RGB, and X'Y'Z' layouts into each other.
#include "convert/cell_lists.hpp"
#include "convert/colour_rows.hpp"

namespace {

using enum packing_t;
constexpr auto xyz = colour_model::xyz, rgb = colour_model::rgb;

// By way of linear light. Tables leave nothing for vector instructions.
template <class Sample> class by_light {
public:
    explicit by_light(const colour_parameters& colours) : tables_(colours.transfer->view_of<Sample>()) {}

    template <class Lane, class Group> LANE_INLINE auto change(const Group& in) const {
        return sample_group<"RGB", Sample>{
            tables_.convert(in.template get<0>(), in.template get<1>(), in.template get<2>())};
    }

private:
    const transfer_tables::view<Sample> tables_;
};

template <class From, class To> consteval conversion_cell change_light() {
    using change = by_light<typename To::sample>;
    return {From::end,
            To::end,
            To::bits,
            {convert_row<one_sample, typename From::rows, change, typename To::rows>}};
}

// Packed X'Y'Z' has no other name than that of its samples.
template <packing_t Name, class Sample> consteval auto with_samples() {
    using pixels = packed<xyz, Name, whole_samples<Sample, "RGB">>;
    using xyz_planes = planes_of<pixels>;
    using rgb_planes = planes_of<pixels, rgb>;
    return join(repack_planes(list<pixels>()),
                std::array{change_light<rgb_planes, xyz_planes>(), change_light<xyz_planes, rgb_planes>(),
                           change_light<rgb_planes, pixels>(), change_light<pixels, rgb_planes>()});
}

constexpr cell_end xyz_planes{xyz, planar}, rgb_floats{rgb, b32f};

constexpr auto cells =
    join(with_samples<xyz8, uint8_t>(), with_samples<xyz12, uint16_t>(),
         std::array<conversion_cell, 2>{{{rgb_floats, xyz_planes, 8, {light_row_of_real}},
                                         {xyz_planes, rgb_floats, 8, {real_row_of_light}}}});

} // namespace

std::span<const conversion_cell> xyz_cells() { return cells; }
