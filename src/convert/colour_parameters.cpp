#include "convert/colour_parameters.hpp"

#include "convert/range_map.hpp"

namespace hevc::convert {

namespace {

std::array<plane_matrix, 3> plane_matrices(const colour_change& change) {
    const bool yuv = change.from == colour_model::yuv;
    const matrix3 matrix = yuv ? yuv_to_yuv_matrix(change.source, change.destination)
                               : rgb_to_rgb_matrix(change.source, change.destination);
    const auto zero = [&](int component) { return yuv && component ? 1 << (change.depth - 1) : 0; };
    std::array<plane_matrix, 3> planes;
    for (int to = 0; to < 3; ++to) {
        const sample_levels levels = levels_of(change.to, to, change.depth, change.full_range);
        double base = zero(to);
        for (int from = 0; from < 3; ++from) {
            base -= matrix[to][from] * zero(from);
            planes[to].factors[from] = float(matrix[to][from]);
        }
        planes[to].base = float(base);
        planes[to].black = float(levels.black);
        planes[to].white = float(levels.white);
    }
    return planes;
}

byte_levels levels_of_bytes(const colour_change& change) {
    const auto range = [](int depth, bool full_range) {
        return range_map::range{levels_of(colour_model::rgb, 0, depth, full_range), depth};
    };
    const range_map map =
        range_map::make(range(change.depth, change.full_range), range(8, change.full_range_of_bytes));
    const auto one = float(1 << map.shift);
    const auto offset = float(int32_t(map.offset));
    return {.factor = float(map.scale) / one,
            .base = map.out_black + offset / one,
            .black = int16_t(map.out_black),
            .white = int16_t(map.out_black + map.out_range)};
}

} // namespace

colour_parameters::colour_parameters(const allocator_pair& memory, const colour_change& change)
    : CExtAllacator(memory),
      to_rgb(yuv_to_rgb::make(yuv_to_rgb_matrix(change.source, change.destination), change.depth,
                              change.full_range)),
      to_yuv(rgb_to_yuv::make(rgb_to_yuv_matrix(change.source, change.destination), change.depth,
                              change.full_range)),
      to_bytes(levels_of_bytes(change)) {
    const bool from_xyz = change.from == colour_model::xyz, to_xyz = change.to == colour_model::xyz;
    if (from_xyz != to_xyz)
        transfer.emplace(memory, transfer_tables::conversion{.to_xyz = to_xyz,
                                                             .depth = change.depth,
                                                             .real_rgb = change.real,
                                                             .pure_power = change.rgb_follows_power});
    else if (change.from == change.to && !to_xyz)
        planes = plane_matrices(change);
}

} // namespace hevc::convert
