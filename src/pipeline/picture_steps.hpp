// What every pipeline does with a picture before and after its CTUs.
#pragma once

#include "core/picture.hpp"
#include "core/pipeline_queue.hpp"
#include "pipeline/picture_regions.hpp"

namespace hevc::decoder::pipeline {

// On the decoder's thread: reports the picture, enters it in the picture buffer and cuts it into regions. One
// that is skipped, or finds no memory, has none, but has to be finished like all others. True when it is the
// last picture of this pipeline. `next` is null at the end of the stream.
bool begin_picture(const queue& pipeline, picture_regions& regions, bool side_by_side,
                   dec_hevc_core::picture_c& picture, dec_hevc_core::picture_c* next);

// Reports the picture, and its damage, and lets the picture buffer put out what is due. In decoding order, on
// any thread.
void finish_picture(dec_hevc_core::picture_ref picture, const dec_hevc_core::picture_c* next);

} // namespace hevc::decoder::pipeline
