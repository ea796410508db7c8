// Decodes the CTUs of whole pictures on the calling thread.
#pragma once

#include "core/picture.hpp"
#include "core/pipeline_queue.hpp"

#include <memory>

namespace hevc::decoder::pipeline {

class picture_engine {
public:
    virtual ~picture_engine() = default;

    // Parses, reconstructs and filters every CTU. The picture has its segments and tiles prepared. Throws a
    // bitstream_error when the slice data are damaged; what was decoded until then stays.
    virtual void decode(dec_hevc_core::picture_c& picture) = 0;
};

// For pictures with these parameter sets, in their division: plain, tiles or wavefront. Lives as long as its
// pipeline: until the picture format or the division changes.
std::unique_ptr<picture_engine> make_picture_engine(const dec_hevc_core::param_set_refs& refs, type division);

} // namespace hevc::decoder::pipeline
