#include "interface/stream_use.hpp"

thread_local const stream_use* stream_use::innermost_ = nullptr;

bool stream_use::is_going_on(const hevc_dec_wrapper& stream) {
    const stream_use* use = innermost_;
    while (use && &use->stream_ != &stream) use = use->outer_;
    return use;
}

bool stream_use::is_on_worker(const hevc_dec_wrapper& stream) {
    bool found = false;
    for (const stream_use* use = innermost_; use; use = use->outer_)
        if (&use->stream_ == &stream) found = use->on_worker_; // the outermost tells
    return found;
}
