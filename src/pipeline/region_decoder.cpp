#include "pipeline/region_decoder.hpp"

#include "platform/bitstream_error.hpp"
#include "platform/recovery.hpp"

#include <algorithm>

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

namespace {

// A slice segment and its first CTU in tile scan.
struct segment_start {
    uint32_t segment, ctu;
};

// Behind the slice that a segment belongs to.
segment_start next_slice(const coding_tree_c& tree, uint32_t segment) {
    const Segments& segments = tree.segments;
    const uint32_t slice = segments.slice_of_segment[segment];
    return {segments.first_segment_of_slice[slice + 1],
            tree.tiles->to_tile_scan(segments.by_slice.ends[slice])};
}

// Behind a segment whose data reach up to `ctu`. Dependent segments that begin before are of the next
// picture, whose first one is lost.
segment_start next_segment(const coding_tree_c& tree, uint32_t segment, uint32_t ctu) {
    const segment_start end = next_slice(tree, segment);
    while (++segment < end.segment) {
        const uint32_t start = tree.tiles->to_tile_scan(tree.segments.by_segment.starts[segment]);
        if (start >= ctu) return {segment, start};
    }
    return end;
}

} // namespace

region_decoder::region_decoder(const allocator_pair& memory, const sps_t& sps)
    : levels_(memory),
      entropy_(*levels_),
      decoder_(make_ctu_decoder(memory, sps, *levels_)),
      filter_(Filter::make_ctu_filter(memory, sps.BitDepthY, sps.BitDepthC)) {}

void region_decoder::decode(picture_regions& regions, uint32_t index) noexcept {
    const picture_region region = regions[index];
    const coding_tree_c& tree = *regions.picture().tree;
    filter_->begin_picture(regions.filter());

    place next{region.first, regions.start_of(region)};
    while (!run_guarded_noexcept([&] { decode_segments(regions, region, next); })) {
        regions.picture().mark(picture_state::damaged);
        const segment_start sound = next_slice(tree, next.at.segment);
        const uint32_t lost = next.ctu;
        next.ctu = std::min(sound.ctu, region.end);
        next.at = {.segment = sound.segment, .substream_ended = false};
        replace_ctus(regions, lost, next.ctu);
    }
}

void region_decoder::decode_segments(picture_regions& regions, const picture_region& region, place& next) {
    const coding_tree_c& tree = *regions.picture().tree;
    const bool wavefront = regions.division == picture_division::wavefront;

    // One turn for each part of a slice segment that lies in the region.
    auto& [ctu, at] = next;
    while (ctu < region.end) {
        if (wavefront) wait_for_row_above(regions, ctu);
        const bool region_begins = at.substream_ended;
        const bool fresh = begin_segment(entropy_, tree, at, regions.division, region.index);
        if (wavefront && region_begins && !fresh) {
            // A first segment can't depend on another one.
            if (region.index == 0 || !regions.contexts_of_row(region.index - 1)) throw_bitstream_error();
            entropy_.cabac.contexts = *regions.contexts_of_row(region.index - 1);
        }

        const uint32_t end = std::min(next_slice(tree, at.segment).ctu, region.end);
        while (ctu < end && !at.segment_ended) {
            if (wavefront) wait_for_row_above(regions, ctu);
            at.segment_ended = decode_ctu(regions, tree.tiles->to_raster(ctu));
            ++ctu;
        }
        // A segment ends where the next one begins, and nowhere else.
        const segment_start following = next_segment(tree, at.segment, ctu);
        if (at.segment_ended != (ctu == following.ctu)) throw_bitstream_error();
        if (regions.division != picture_division::plain && ctu == region.end) {
            at.substream_ended = true;
            if (!at.segment_ended && !entropy_.cabac.decode_terminate())
                throw_bitstream_error(); // end_of_subset_one_bit
        }
        if (at.segment_ended) at.segment = following.segment;
    }
}

// Others may wait for them, and the filter takes samples from all CTUs around.
void region_decoder::replace_ctus(picture_regions& regions, uint32_t first, uint32_t end) {
    picture_c& picture = regions.picture();
    for (uint32_t ctu = first; ctu < end; ++ctu) {
        const uint32_t address = picture.tree->tiles->to_raster(ctu);
        if (regions.division == picture_division::wavefront) wait_for_row_above(regions, ctu);
        run_guarded_noexcept([&] {
            // What has been parsed may be in use for temporal motion.
            const bool parsed = picture.reached(address, ctu_state::parsed);
            if (!parsed) picture.tree->clear_record(address);
            decoder_->replace_ctu(make_ctu_context(*picture.tree, address));
            if (!parsed && !picture.references.empty())
                picture.tree->borrow_motion(address, *picture.references.front()->tree);
            filter_->filter_ctu(address);
        });
        end_first_pass(picture, address);
    }
}

// A CTU refers to its neighbours up to the one above right.
void region_decoder::wait_for_row_above(const picture_regions& regions, uint32_t ctu) const {
    const uint32_t width = regions.picture().sps->PicWidthInCtbsY;
    if (ctu < width) return;
    const bool last_column = ctu % width == width - 1;
    regions.picture().wait_for_region(ctu - width + !last_column);
}

bool region_decoder::decode_ctu(picture_regions& regions, uint32_t address) {
    picture_c& picture = regions.picture();
    const ctu_context ctu = make_ctu_context(*picture.tree, address);
    decoder_->prefetch_samples(ctu);
    const bool segment_ended = entropy_.decode_coding_tree_unit(ctu);
    if (entropy_.cabac.past_end()) throw_bitstream_error();
    picture.tree->keep_motion(address);
    picture.advance(address, ctu_state::parsed);
    if (regions.division == picture_division::wavefront && ctu.column == 1)
        regions.contexts_of_row(ctu.row) = entropy_.cabac.contexts;
    decoder_->reconstruct_ctu(ctu);
    filter_->filter_ctu(address);
    end_first_pass(picture, address);
    return segment_ended;
}

void region_decoder::end_first_pass(picture_c& picture, uint32_t address) {
    picture.advance(address, filter_->needs_finishing(address) ? ctu_state::filtered : ctu_state::complete);
}

void region_decoder::finish(picture_regions& regions, uint32_t index) noexcept {
    const picture_region region = regions[index];
    filter_->begin_picture(regions.filter());
    if (run_guarded_noexcept([&] { finish_ctus(regions, region, true); })) return;
    regions.picture().mark(picture_state::damaged);
    finish_ctus(regions, region, false); // others wait for them
}

void region_decoder::finish_ctus(picture_regions& regions, const picture_region& region, bool filter) {
    picture_c& picture = regions.picture();
    const Tiles& tiles = *picture.tree->tiles;
    const int width = picture.sps->PicWidthInCtbsY, height = picture.sps->PicHeightInCtbsY;
    for (uint32_t ctu = region.first; ctu < region.end; ++ctu) {
        const uint32_t address = tiles.to_raster(ctu);
        if (!filter_->needs_finishing(address)) continue;
        // All around have had their first pass, and those before this CTU also the finishing one.
        const int x = int(address) % width, y = int(address) / width;
        for (int row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); ++row)
            for (int column = std::max(x - 1, 0); column <= std::min(x + 1, width - 1); ++column) {
                const uint32_t other = uint32_t(row * width + column);
                const bool before = tiles.to_tile_scan(other) < ctu;
                picture.wait_for_region(other, before ? ctu_state::complete : ctu_state::filtered);
            }
        if (filter) filter_->finish_ctu(address);
        picture.advance(address, ctu_state::complete);
    }
}

} // namespace hevc::decoder::pipeline
