// Between X'Y'Z' and RGB, and X'Y'Z' layouts into each other.
#include "convert/cell_lists.hpp"
#include "convert/colour_rows.hpp"

namespace {

using enum colour_model;
using enum packing_t;

using pixels_of_bytes = packed<xyz, xyz8, whole_samples<uint8_t, "RGB">>;
using pixels_of_words = packed<xyz, xyz12, whole_samples<uint16_t, "RGB">>;
constexpr cell_end xyz_planes{xyz, planar}, rgb_planes{rgb, planar}, rgb_floats{rgb, b32f};

constexpr auto cells =
    join(std::array<conversion_cell, 6>{{{rgb_planes, xyz_planes, 8, {light_row<uint8_t>}},
                                         {rgb_planes, xyz_planes, 16, {light_row<uint16_t>}},
                                         {rgb_floats, xyz_planes, 8, {light_row_of_real}},
                                         {xyz_planes, rgb_planes, 8, {light_row<uint8_t>}},
                                         {xyz_planes, rgb_planes, 16, {light_row<uint16_t>}},
                                         {xyz_planes, rgb_floats, 8, {real_row_of_light}}}},
         repack_planes(list<pixels_of_bytes, pixels_of_words>()));

} // namespace

std::span<const conversion_cell> xyz_cells() { return cells; }
