// Decodes each picture at once, on the thread that pushes the stream.
#pragma once

#include "core/pipeline_queue.hpp"
#include "pipeline/pipeline_type.hpp"
#include "pipeline/region_decoder.hpp"

namespace hevc::decoder::pipeline {

class stp final : public queue {
public:
    stp(const allocator_pair& memory, type asked_for, const dec_hevc_core::picture_c& first);

    bool decode_picture(dec_hevc_core::picture_ref picture, dec_hevc_core::picture_c* next) override;
    bool config_differs(const dec_hevc_core::picture_c& picture) const override;

private:
    const type type_;
    picture_regions regions_;
    region_decoder decoder_;
};

} // namespace hevc::decoder::pipeline
