// RGB layouts into each other.
#include "convert/rows/cell_lists.hpp"

namespace hevc::convert {
inline namespace SIMD_SET {

namespace {

using enum packing_t;

template <packing_t Name, class Packing> using deep = packed<colour_model::rgb, Name, Packing>;
template <sample_order Order, bool BigEndian = false>
using ten_bits = bit_fields<uint16_t, uint32_t, bits<10, 10, 10>, Order, BigEndian>;

constexpr auto cells =
    join(repack_all(all_rgb_pixels()), repack_planes(all_rgb_pixels()),
         repack_planes(list<deep<b64a, whole_samples<uint16_t, "BGRA">>,              //
                            deep<argb64be, whole_samples<uint16_t, "ARGB", 0, true>>, //
                            deep<rgb30le, ten_bits<"ARGB">>, deep<bgr30le, ten_bits<"ABGR">>,
                            deep<rgb30be, ten_bits<"0RGB", true>>>()));

} // namespace

std::span<const conversion_cell> rgb_cells() { return cells; }

} // namespace SIMD_SET
} // namespace hevc::convert
