#include "pipeline/single_threaded.hpp"

#include "core/decoder.hpp"
#include "pipeline/picture_steps.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

stp::stp(const allocator_pair& memory, type asked_for, const param_set_refs& refs)
    : queue(memory), type_(asked_for), regions_(memory, division_of(asked_for)), decoder_(refs) {}

bool stp::decode_picture(picture_ref picture, const param_set_refs& following) {
    if ((type_ & type::variant) == type::leave_undecoded) return false;
    bool last = true, sound = true;
    try {
        last = begin_picture(*this, *picture, following);
        if (!picture->is(picture_state::skipped)) {
            sound = !picture->is(picture_state::lacks_reference);
            begin_regions(regions_, *picture, false);
            for (uint32_t i = 0; i < regions_.count(); i++) sound &= decoder_.decode(regions_, i);
        }
    } catch (const std::bad_alloc&) {
        sound = false; // it ends undecoded, since others may refer to it already
    }
    if (!sound) report_damage(*picture);
    finish_picture(std::move(picture), following);
    return last;
}

bool stp::config_differs(const param_set_refs& refs) const {
    return refs.complete() && choose_type(refs) != type_;
}

} // namespace hevc::decoder::pipeline
