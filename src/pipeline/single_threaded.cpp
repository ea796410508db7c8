#include "pipeline/single_threaded.hpp"

#include "core/decoder.hpp"
#include "pipeline/picture_steps.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

stp::stp(const allocator_pair& memory, type asked_for, const param_set_refs& refs)
    : queue(memory), type_(asked_for), regions_(memory, division_of(asked_for)), decoder_(refs) {}

bool stp::decode_picture(picture_ref picture, const param_set_refs& following) {
    if ((type_ & type::variant) == type::leave_undecoded) return false;
    const bool last = begin_picture(*this, regions_, false, *picture, following);
    for (uint32_t i = 0; i < regions_.count(); i++) decoder_.decode(regions_, i);
    finish_picture(std::move(picture), following);
    return last;
}

bool stp::config_differs(const param_set_refs& refs) const {
    return refs.complete() && choose_type(refs) != type_;
}

} // namespace hevc::decoder::pipeline
