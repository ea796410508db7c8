#include "pipeline/single_threaded.hpp"

#include "pipeline/picture_steps.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

stp::stp(const allocator_pair& memory, type asked_for, const picture_c& first)
    : queue(memory),
      type_(asked_for),
      regions_(memory, division_of(asked_for)),
      decoder_(memory, *first.sps) {}

bool stp::decode_picture(picture_ref picture, picture_c* next) {
    if ((type_ & type::variant) == type::leave_undecoded) return false;
    const bool last = begin_picture(*this, regions_, false, *picture, next);
    for (uint32_t i = 0; i < regions_.count(); ++i) decoder_.decode(regions_, i);
    finish_picture(std::move(picture), next);
    return last;
}

bool stp::config_differs(const picture_c& picture) const { return choose_type(picture) != type_; }

} // namespace hevc::decoder::pipeline
