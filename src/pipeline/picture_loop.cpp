#include "core/decoder.hpp"
#include "pipeline/ctu_engine.hpp"
#include "pipeline/filter_view.hpp"
#include "pipeline/picture_engine.hpp"
#include "platform/bitstream_error.hpp"

#include <algorithm>

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

namespace {

picture_division division_of(type division) {
    return division == type::tiles       ? picture_division::tiles
           : division == type::wavefront ? picture_division::wavefront
                                         : picture_division::plain;
}

// All CTUs of a picture in decoding order, that is in tile scan.
class picture_loop final : public picture_engine {
public:
    picture_loop(const param_set_refs& refs, picture_division division)
        : division_(division), engine_(refs), filter_view_(refs.decoder->memory()) {}

    void decode(picture_c& picture) override;

private:
    // The tile or CTB row that begins at or holds a CTU, and the CTU after it, both in tile scan.
    struct region {
        uint32_t index, end;
    };
    region region_of(const coding_tree_c& tree, uint32_t ctu) const;

    const picture_division division_;
    ctu_engine engine_;
    filter_view filter_view_;
    decltype(cabac_decoder::contexts) saved_contexts_{}; // after the second CTU of a wavefront row (9.3.2.4)
};

picture_loop::region picture_loop::region_of(const coding_tree_c& tree, uint32_t ctu) const {
    const uint32_t width = tree.picture.sps->PicWidthInCtbsY;
    switch (division_) {
    case picture_division::plain:
        return {0, tree.picture.ctu_count()};
    case picture_division::wavefront:
        return {ctu / width, (ctu / width + 1) * width};
    case picture_division::tiles:
        break;
    }
    const Breakdown& tiles = tree.tiles->regions;
    const uint32_t tile = tiles.region_of[tree.tiles->to_raster(ctu)];
    return {tile, tree.tiles->to_tile_scan(tiles.ends[tile])};
}

void picture_loop::decode(picture_c& picture) {
    coding_tree_c& tree = *picture.tree;
    const uint32_t width = picture.sps->PicWidthInCtbsY, count = picture.ctu_count();
    const bool wavefront = division_ == picture_division::wavefront;
    cabac_decoder& cabac = engine_.entropy.cabac;

    filter_view_.describe(picture, nullptr);
    engine_.begin_picture(filter_view_.picture());

    // One turn for each part of a slice segment that lies in one region.
    segment_position at;
    for (uint32_t ctu = 0; ctu < count;) {
        const region region = region_of(tree, ctu);
        const bool region_begins = at.substream_ended;
        const bool fresh = begin_segment(engine_.entropy, tree, at, division_, region.index);
        if (wavefront && region_begins && !fresh) cabac.contexts = saved_contexts_;

        const uint32_t segment_end = tree.tiles->to_tile_scan(tree.segments.by_segment.ends[at.segment]);
        const uint32_t end = std::min(segment_end, region.end);
        while (ctu < end && !at.segment_ended) {
            at.segment_ended = engine_.decode_ctu(tree, tree.tiles->to_raster(ctu));
            if (wavefront && ctu % width == 1) saved_contexts_ = cabac.contexts;
            ctu++;
        }
        // A segment has to end where the next one begins.
        if (at.segment_ended != (ctu == segment_end)) throw_bitstream_error();
        if (division_ != picture_division::plain && ctu == region.end) {
            at.substream_ended = true;
            if (!at.segment_ended && !cabac.decode_terminate())
                throw_bitstream_error(); // end_of_subset_one_bit
        }
        at.segment += at.segment_ended;
    }
}

} // namespace

std::unique_ptr<picture_engine> make_picture_engine(const param_set_refs& refs, type division) {
    return std::make_unique<picture_loop>(refs, division_of(division));
}

} // namespace hevc::decoder::pipeline
