#include "pipeline/single_threaded.hpp"

#include "core/decoder.hpp"
#include "pipeline/picture_steps.hpp"
#include "platform/recovery.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

stp::stp(const allocator_pair& memory, type asked_for, const param_set_refs& refs)
    : queue(memory), type_(asked_for), regions_(memory, division_of(asked_for), false), decoder_(refs) {}

bool stp::decode_picture(picture_ref picture, const param_set_refs& following) {
    if ((type_ & type::variant) == type::leave_undecoded) return false;
    const bool last = begin_picture(*this, *picture, following);
    if (!picture->is(picture_state::skipped)) {
        regions_.begin(*picture);
        const bool sound = run_guarded([this] {
            for (uint32_t region = 0; region < regions_.count(); region++) decoder_.decode(regions_, region);
        });
        if (!sound) report_damage(*picture);
    }
    finish_picture(std::move(picture), following);
    return last;
}

bool stp::config_differs(const param_set_refs& refs) const {
    return refs.complete() && choose_type(refs) != type_;
}

} // namespace hevc::decoder::pipeline
