// Decodes each picture at once, on the thread that pushes the stream.
#pragma once

#include "core/pipeline_queue.hpp"
#include "pipeline/picture_engine.hpp"

namespace hevc::decoder::pipeline {

class stp final : public queue {
public:
    stp(const allocator_pair& memory, type asked_for, const dec_hevc_core::param_set_refs& refs);

    bool decode_picture(dec_hevc_core::picture_ref picture,
                        const dec_hevc_core::param_set_refs& following) override;
    bool config_differs(const dec_hevc_core::param_set_refs& refs) const override;

private:
    const type type_;
    const std::unique_ptr<picture_engine> engine_;
};

} // namespace hevc::decoder::pipeline
