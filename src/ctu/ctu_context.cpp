#include "ctu/ctu_context.hpp"

#include "core/picture.hpp"

#include <algorithm>

namespace dec_hevc_core {

ctu_context make_ctu_context(coding_tree_c& tree, uint32_t address) {
    const picture_c& picture = tree.picture;
    const sps_t& sps = *picture.sps;
    const Tiles& tiles = *tree.tiles;
    const Segments& segments = tree.segments;
    const uint32_t width = sps.PicWidthInCtbsY;

    ctu_context ctu{};
    ctu.tree = &tree;
    ctu.sps = &sps;
    ctu.pps = picture.pps;
    ctu.column = uint16_t(address % width);
    ctu.row = uint16_t(address / width);
    ctu.address = address;
    ctu.luma_x = uint16_t(ctu.column << sps.CtbLog2SizeY);
    ctu.luma_y = uint16_t(ctu.row << sps.CtbLog2SizeY);
    ctu.segment = segments.by_segment.region_of[address];

    const unsigned tile = tiles.regions.region_of[address], slice = segments.by_slice.region_of[address];
    const unsigned tile_column = tile % tiles.columns(), tile_row = tile / tiles.columns();
    ctu.tile_right = uint16_t(std::min<uint32_t>(
        sps.pic_width_in_luma_samples, tiles.column_boundaries[tile_column + 1] << sps.CtbLog2SizeY));
    ctu.tile_bottom = uint16_t(std::min<uint32_t>(sps.pic_height_in_luma_samples,
                                                  tiles.row_boundaries[tile_row + 1] << sps.CtbLog2SizeY));

    ctu.data = tree.record(address);
    const auto neighbour = [&](bool exists, uint32_t distance) -> ctu_data_record {
        const uint32_t at = address - distance;
        const bool usable =
            exists && segments.by_slice.region_of[at] == slice && tiles.regions.region_of[at] == tile;
        return usable ? tree.record(at) : ctu_data_record{};
    };
    ctu.left = neighbour(ctu.column, 1);
    ctu.above_left = neighbour(ctu.row && ctu.column, width + 1);
    ctu.above = neighbour(ctu.row, width);
    ctu.above_right = neighbour(ctu.row && ctu.column + 1u < width, width - 1);
    return ctu;
}

} // namespace dec_hevc_core
