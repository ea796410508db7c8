// What every pipeline does with a picture before and after its CTUs.
#pragma once

#include "core/picture.hpp"
#include "core/pipeline_queue.hpp"
#include "ctu/segment_start.hpp"
#include "pipeline/picture_regions.hpp"
#include "pipeline/pipeline_type.hpp"

namespace hevc::decoder::pipeline {

dec_hevc_core::picture_division division_of(type type);

// On the decoder's thread: reports the picture, enters it in the picture buffer and prepares its segments and
// tiles. True when it is the last picture of this pipeline.
bool begin_picture(const queue& pipeline, dec_hevc_core::picture_c& picture,
                   const dec_hevc_core::param_set_refs& following);

// Cuts the picture into regions; see picture_regions::begin(). Throws std::bad_alloc when even the memory of
// free pictures is not enough for that.
void begin_regions(picture_regions& regions, dec_hevc_core::picture_c& picture, bool side_by_side);

// Slice data turned out to be damaged; once for each picture.
void report_damage(dec_hevc_core::picture_c& picture);

// Reports the picture and lets the picture buffer put out what is due. In decoding order, on any thread.
void finish_picture(dec_hevc_core::picture_ref picture, const dec_hevc_core::param_set_refs& following);

} // namespace hevc::decoder::pipeline
