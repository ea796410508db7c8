// Decodes each picture at once, on the thread that pushes the stream.
#pragma once

#include "core/pipeline_queue.hpp"
#include "pipeline/pipeline_type.hpp"
#include "pipeline/region_decoder.hpp"

namespace hevc::decoder::pipeline {

class stp final : public queue {
public:
    stp(const allocator_pair& memory, type asked_for, const dec_hevc_core::param_set_refs& refs);

    bool decode_picture(dec_hevc_core::picture_ref picture,
                        const dec_hevc_core::param_set_refs& following) override;
    bool config_differs(const dec_hevc_core::param_set_refs& refs) const override;

private:
    const type type_;
    picture_regions regions_;
    region_decoder decoder_;
};

} // namespace hevc::decoder::pipeline
