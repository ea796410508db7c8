#include "core/output_process.hpp"

#include <algorithm>

namespace dec_hevc_core {

output_process::output_process(const allocator_pair& memory)
    : reorder_(memory), window_(memory), due_(memory) {
    // Room once and for all: worker threads end pictures and must not fail at it.
    reorder_.reserve(max_pictures);
    window_.reserve(max_pictures);
    due_.reserve(max_pictures);
}

void output_process::add(picture_ref picture) {
    const picture_c::output_limits limits = picture->limits;
    by_poc_ = picture->output_by_poc;

    // Only pictures that the host will see take a place in the window.
    if (!picture->is(picture_state::not_output)) {
        // Later POCs have been put out already, so they count anew: the IRAP picture in between is lost.
        if (picture->poc < last_poc_ && picture->is(picture_state::lacks_reference)) bump_all();
        for (waiting_picture& waiting : window_) waiting.latency += waiting.poc > picture->poc;
        window_.push_back({picture->poc, picture->decode_number, 0});
        reorder_.push_back(std::move(picture));
    }
    const auto is_late = [&](const waiting_picture& w) { return w.latency >= limits.max_latency; };
    while (window_.size() > limits.max_num_reorder || std::ranges::any_of(window_, is_late)) bump();
}

void output_process::bump() {
    const auto smallest = std::ranges::min_element(window_, {}, &waiting_picture::poc);
    auto picture = reorder_.begin();
    if (by_poc_) {
        const auto named = std::ranges::find(reorder_, smallest->decode_number,
                                             [](const picture_ref& p) { return p->decode_number; });
        // It has left already when the host took pictures in decoding order until now.
        if (named != reorder_.end()) picture = named;
    }
    due_.push_back(std::move(*picture));
    reorder_.erase(picture);
    last_poc_ = smallest->poc;
    window_.erase(smallest);
}

void output_process::bump_all() {
    while (!window_.empty()) bump();
    std::ranges::move(reorder_, std::back_inserter(due_));
    reorder_.clear();
    last_poc_ = INT32_MIN;
}

void output_process::end_sequence(const picture_c& next) {
    if (next.is(picture_state::drop_prior)) {
        std::erase_if(reorder_, [&](const picture_ref& p) { return is_waiting(p->decode_number); });
        window_.clear();
    }
    bump_all();
}

void output_process::clear() {
    window_.clear();
    reorder_.clear();
    due_.clear();
    last_poc_ = INT32_MIN;
}

bool output_process::is_waiting(uint32_t decode_number) const {
    return std::ranges::find(window_, decode_number, &waiting_picture::decode_number) != window_.end();
}

picture_ref output_process::take() {
    if (due_.empty()) return nullptr;
    picture_ref picture = std::move(due_.front());
    due_.erase(due_.begin());
    return picture;
}

} // namespace dec_hevc_core
