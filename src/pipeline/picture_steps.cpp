#include "pipeline/picture_steps.hpp"

#include "core/decoder.hpp"

#include <algorithm>

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

namespace {

// A reference picture set can name pictures that no slice predicts from: in intra pictures it often does.
bool predicts_from_lost(const picture_c& picture) {
    if (!picture.is(picture_state::lacks_reference)) return false;
    const Segments& segments = picture.tree->segments;
    for (uint32_t i = 0; i < segments.count(); ++i)
        for (const reference_list& list : segments[i].references)
            if (std::ranges::any_of(list, &reference_picture::lost)) return true;
    return false;
}

// False when even the memory of free pictures is not enough for it.
bool begin_regions(picture_regions& regions, picture_c& picture, bool side_by_side) {
    do {
        try {
            regions.begin(picture, side_by_side);
            return true;
        } catch (const std::bad_alloc&) {
        }
    } while (picture.decoder.dpb().save_memory());
    return false;
}

} // namespace

bool begin_picture(const queue& pipeline, picture_regions& regions, bool side_by_side, picture_c& picture,
                   picture_c* next) {
    if (picture.tree) picture.decoder.callbacks().on_picture(picture);
    picture.decoder.dpb().enter(picture, next);

    regions.clear();
    if (!picture.is(picture_state::skipped)) {
        const bool has_memory = begin_regions(regions, picture, side_by_side);
        if (!has_memory || predicts_from_lost(picture)) picture.mark(picture_state::damaged);
    }

    return next && (!picture.has_format_of(*next) || pipeline.config_differs(*next));
}

void finish_picture(picture_ref picture, const picture_c* next) {
    decoder_c& decoder = picture->decoder;
    if (picture->is(picture_state::damaged)) {
        picture->frame_info.damaged = 1;
        decoder.callbacks().on_error(HEVCIN_ERROR_PICTURE_DATA);
    }
    picture->end_decoding();
    if (picture->tree) decoder.callbacks().on_picture_decoded(*picture);
    decoder.dpb().take_decoded(std::move(picture), next);
}

} // namespace hevc::decoder::pipeline
