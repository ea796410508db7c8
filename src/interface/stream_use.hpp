// Which threads are at work inside of a stream object: hosts call it from their callbacks, too.
#pragma once

class hevc_dec_wrapper;

// While one is alive, its thread works for a stream: in an operation of the host's, or in one of its
// callbacks. Nothing may pull the stream from under that.
class stream_use {
public:
    enum use_kind { operation, callback };

    explicit stream_use(const hevc_dec_wrapper& stream, use_kind kind = operation)
        : stream_(stream), outer_(innermost_), on_worker_(kind == callback && !is_going_on(stream)) {
        innermost_ = this;
    }
    ~stream_use() { innermost_ = outer_; }
    stream_use(const stream_use&) = delete;
    stream_use& operator=(const stream_use&) = delete;

    // On the calling thread.
    static bool is_going_on(const hevc_dec_wrapper& stream);
    // Is that in a callback from a thread of the decoder's own? The host's may be in an operation meanwhile.
    static bool is_on_worker(const hevc_dec_wrapper& stream);

private:
    static thread_local const stream_use* innermost_;
    const hevc_dec_wrapper& stream_;
    const stream_use* const outer_;
    const bool on_worker_;
};
