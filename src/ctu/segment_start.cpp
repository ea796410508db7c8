#include "ctu/segment_start.hpp"

#include "core/picture.hpp"
#include "platform/bitstream_error.hpp"

namespace dec_hevc_core {

bool begin_segment(entropy_c& entropy, const coding_tree_c& tree, segment_position& at,
                   picture_division division, uint32_t region) {
    const Segments& segments = tree.segments;
    if (at.segment >= segments.count()) throw_bitstream_error();
    const Segment& segment = segments[at.segment];
    const uint32_t address = segment.header.slice_segment_address, width = tree.picture.sps->PicWidthInCtbsY;

    std::span<const uint8_t> data = segment.data();
    if (division != picture_division::plain) {
        const uint32_t first =
            division == picture_division::tiles ? tree.tiles->regions.region_of[address] : address / width;
        if (first > region) throw_bitstream_error();
        data = segment.substream(region - first);
    }
    if (data.empty()) throw_bitstream_error();

    // 9.3.1: where the context variables start anew.
    bool fresh = !segment.header.dependent_slice_segment_flag;
    if (division == picture_division::tiles)
        fresh |= at.substream_ended;
    else if (division == picture_division::wavefront)
        fresh = (fresh && at.segment_ended) || width == 1; // one column has no CTB above right to go on from

    entropy.cabac.start(data);
    entropy.set_segment(segment);
    if (fresh) entropy.cabac.init_contexts(segment.cabac_init_type, segment.header.SliceQpY);
    if (fresh || at.substream_ended) entropy.reset_qp_predictor();
    at.segment_ended = at.substream_ended = false;
    return fresh;
}

} // namespace dec_hevc_core
