#include "pipeline/picture_steps.hpp"

#include "core/decoder.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

picture_division division_of(type type) {
    switch (type & type::division) {
    case type::tiles:
        return picture_division::tiles;
    case type::wavefront:
        return picture_division::wavefront;
    default:
        return picture_division::plain;
    }
}

bool begin_picture(const queue& pipeline, picture_c& picture, const param_set_refs& following) {
    // Whoever runs out of memory behind these still ends the picture, and later ones refer to it.
    if (picture.tree) {
        picture.decoder.callbacks().on_picture(picture);
        picture.tree->tiles = &Tiles::of(*picture.pps);
    }
    picture.decoder.dpb().begin_picture(picture, following);
    if (picture.tree) picture.tree->segments.prepare(*picture.tree->tiles);

    if (picture.format_changed(following) || pipeline.config_differs(following))
        picture.mark(picture_state::last_of_pipeline);
    return picture.is(picture_state::last_of_pipeline);
}

void begin_regions(picture_regions& regions, picture_c& picture, bool side_by_side) {
    for (;;) {
        try {
            return regions.begin(picture, side_by_side);
        } catch (const std::bad_alloc&) {
            if (!picture.decoder.dpb().save_memory()) throw;
        }
    }
}

void report_damage(picture_c& picture) {
    picture.frame_info.damaged = 1;
    picture.decoder.callbacks().on_error(HEVCIN_ERROR_PICTURE_DATA);
}

void finish_picture(picture_ref picture, const param_set_refs& following) {
    decoder_c& decoder = picture->decoder;
    picture->end_decoding();
    if (picture->tree) decoder.callbacks().on_picture_decoded(*picture);
    decoder.dpb().bump(std::move(picture), following);
}

} // namespace hevc::decoder::pipeline
