// Which samples around a transform block intra prediction may use (6.4.1).
#pragma once

#include "ctu/ctu_context.hpp"
#include "dsp/intra/intra_references.hpp"

namespace dec_hevc_core {

// A square of luma samples in the picture, and what it is to a chroma block: `shift` is 1 for chroma, whose
// blocks are half as wide and high.
struct intra_place {
    int x, y;
    unsigned log2_size;
    unsigned shift;
};

intra_availability find_available(const ctu_context& ctu, const intra_place& place);

// Takes away what constrained intra prediction forbids: samples that inter prediction has made.
void drop_inter_samples(const ctu_context& ctu, const intra_place& place, intra_availability& available);

} // namespace dec_hevc_core
