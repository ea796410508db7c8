#include "pipeline/filter_view.hpp"

#include <algorithm>

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

namespace {

Filter::filter_slice describe_slice(const Segment& first) {
    const slice_header_t& h = first.header;
    Filter::filter_slice slice{!h.slice_deblocking_filter_disabled_flag,
                               h.slice_loop_filter_across_slices_enabled_flag != 0,
                               h.slice_beta_offset,
                               h.slice_tc_offset,
                               {}};
    for (unsigned x = 0; x < 2; ++x)
        std::ranges::transform(first.references[x].entry, slice.references[x].begin(),
                               &reference_picture::identity);
    return slice;
}

} // namespace

void filter_view::describe(const picture_c& picture, const uint16_t* regions) {
    const sps_t& sps = *picture.sps;
    const pps_t& pps = *picture.pps;
    coding_tree_c& tree = *picture.tree;
    const Segments& segments = tree.segments;

    Filter::filter_picture& p = picture_;
    p = {};
    p.planes = picture.planes;
    p.ctb_log2 = sps.CtbLog2SizeY;
    p.min_cb_log2 = sps.MinCbLog2SizeY;
    p.min_tb_log2 = sps.MinTbLog2SizeY;
    p.columns = uint16_t(sps.PicWidthInCtbsY);
    p.rows = uint16_t(sps.PicHeightInCtbsY);
    p.cb_qp_offset = pps.pps_cb_qp_offset;
    p.cr_qp_offset = pps.pps_cr_qp_offset;
    p.exempt_blocks =
        (sps.pcm_enabled_flag && sps.pcm_loop_filter_disabled_flag) || pps.transquant_bypass_enabled_flag;
    p.open_tiles = tree.tiles->count() == 1 || pps.loop_filter_across_tiles_enabled_flag;
    p.parallel = regions != nullptr;
    p.padding = picture.padding;

    slices_.clear();
    for (uint32_t slice = 0; slice < segments.by_slice.count(); ++slice) {
        const Segment& first = segments[segments.first_segment_of_slice[slice]];
        slices_.push_back(describe_slice(first));
        p.deblocking |= slices_.back().deblocking;
        p.sao_luma |= first.header.slice_sao_luma_flag != 0;
        p.sao_chroma |= first.header.slice_sao_chroma_flag != 0;
    }
    p.several_slices = slices_.size() > 1;
    p.slices = slices_.data();
    p.slice_of = segments.by_slice.region_of.data();
    p.tile_of = tree.tiles->regions.region_of.data();
    p.region_of = regions;
    p.decoding_order =
        tree.tiles->raster_to_tile_scan.empty() ? nullptr : tree.tiles->raster_to_tile_scan.data();
    p.layout = &tree.layout;
    p.storage = tree.records();
}

} // namespace hevc::decoder::pipeline
