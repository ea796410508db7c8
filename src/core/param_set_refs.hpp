// The parameter sets of a picture, and the little that the picture buffer and the pipeline need of its first
// slice. A value: it borrows what it points to.
#pragma once

#include "hevcin_records.h"

#include <cstdint>

namespace dec_hevc_core {

class decoder_c;
class picture_c;

struct param_set_refs {
    decoder_c* decoder = nullptr;
    const pps_t* pps = nullptr;
    const sps_t* sps = nullptr;
    const vps_t* vps = nullptr;
    const st_ref_pic_set_t* reference_set = nullptr; // null drops all references
    picture_c* picture = nullptr;                    // that they belong to
    int32_t poc = -1;
    uint32_t decode_number = 0;

    // Without all three sets the record describes no picture: the stream has ended.
    bool complete() const { return pps && sps && vps; }
};

} // namespace dec_hevc_core
