#include "pipeline/picture_regions.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

void picture_regions::begin(picture_c& picture, bool side_by_side) {
    picture_ = &picture;
    side_by_side_ = side_by_side;
    coding_tree_c& tree = *picture.tree;
    tree.tiles = &Tiles::of(*picture.pps);
    tree.segments.prepare(*tree.tiles);

    uint32_t count = 0;
    const uint16_t* map = nullptr;
    switch (division) {
    case picture_division::plain:
        count = tree.segments.by_slice.count();
        map = tree.segments.by_slice.region_of.data();
        break;
    case picture_division::tiles:
        count = tree.tiles->count();
        map = tree.tiles->regions.region_of.data();
        break;
    case picture_division::wavefront:
        count = picture.sps->PicHeightInCtbsY;
        saved_contexts_.assign(count, std::nullopt);
        break;
    }
    const bool parallel = side_by_side && count > 1;
    // In raster order, nobody looks further back than the in-loop filter: two rows and two CTBs.
    const bool raster_order = !parallel && tree.tiles->count() == 1;
    tree.place_records(records_, raster_order ? 2 * picture.sps->PicWidthInCtbsY + 2 : picture.ctu_count());
    // The rows of a wavefront follow each other so closely that each finds its upper border filtered.
    filter_.describe(picture, parallel ? map : nullptr);
    count_ = count;
}

picture_region picture_regions::operator[](uint32_t index) const {
    const coding_tree_c& tree = *picture_->tree;
    const auto part_of = [&](const Breakdown& parts) -> picture_region {
        return {index, tree.tiles->to_tile_scan(parts.starts[index]),
                tree.tiles->to_tile_scan(parts.ends[index])};
    };
    const uint32_t width = picture_->sps->PicWidthInCtbsY;
    switch (division) {
    case picture_division::tiles:
        return part_of(tree.tiles->regions);
    case picture_division::wavefront:
        return {index, index * width, (index + 1) * width};
    case picture_division::plain:
        break;
    }
    return part_of(tree.segments.by_slice);
}

segment_position picture_regions::start_of(const picture_region& region) const {
    const coding_tree_c& tree = *picture_->tree;
    const Breakdown& segments = tree.segments.by_segment;
    const uint32_t ctu = tree.tiles->to_raster(region.first);
    segment_position at;
    at.segment = segments.region_of[ctu];
    at.segment_ended = segments.starts[at.segment] == ctu;
    return at;
}

} // namespace hevc::decoder::pipeline
