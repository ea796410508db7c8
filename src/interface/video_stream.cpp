// The exported entry points and the operations of the stream object. Nothing is thrown across them.
#include "interface/hevc_dec_wrapper.hpp"
#include "interface/host_services.hpp"

static_assert(sizeof(video_stream_t) == 112 && offsetof(video_stream_t, push) == 3 * 8 &&
              offsetof(video_stream_t, command) == 5 * 8 && offsetof(video_stream_t, reset) == 7 * 8 &&
              offsetof(video_stream_t, close) == 8 * 8 && offsetof(video_stream_t, context) == 13 * 8);

namespace {

// Null once the stream is closed.
hevc_dec_wrapper* context_of(video_stream_t* stream) {
    return static_cast<hevc_dec_wrapper*>(stream->context);
}

uint32_t video_stream_stub() { return 0; }

uint32_t video_stream_push_data(video_stream_t* stream, const uint8_t* data, uint32_t size) {
    hevc_dec_wrapper* const context = context_of(stream);
    return context ? context->push(data, size) : 0;
}

uint32_t video_stream_command(video_stream_t* stream, uint32_t value, uint32_t code, void* buf,
                              uint32_t size) {
    hevc_dec_wrapper* const context = context_of(stream);
    try {
        return context ? context->command(code, value, buf, size) : COMMAND_FAILED;
    } catch (...) {
        return COMMAND_FAILED;
    }
}

void video_stream_reset(video_stream_t* stream) {
    hevc_dec_wrapper* const context = context_of(stream);
    try {
        if (context) context->reset();
    } catch (...) {
        // Left stopped: the start command works again.
    }
}

void video_stream_close(video_stream_t* stream) {
    const std::unique_ptr<hevc_dec_wrapper> context(context_of(stream));
    if (!context) return;
    const allocator_pair memory = context->memory();
    try {
        context->reset_stream();
    } catch (...) {
        // Whatever could not be put in order ends with the decoder.
    }
    stream->context = nullptr;
    memory.free(stream);
}

} // namespace

video_stream_t* open_hevcin_Video_stream_ex(get_rc_t get_rc, void* application) {
    try {
        const get_rc_t lookup = get_rc ? get_rc : default_get_rc;
        const allocator_pair memory = host_allocator(lookup);
        auto context = make_object<hevc_dec_wrapper>(memory, lookup, application);
        return new (memory.allocate(sizeof(video_stream_t))) video_stream_t{
            .unused0 = {video_stream_stub, video_stream_stub, video_stream_stub},
            .push = video_stream_push_data,
            .unused4 = video_stream_stub,
            .command = video_stream_command,
            .unused6 = video_stream_stub,
            .reset = video_stream_reset,
            .close = video_stream_close,
            .reserved = {},
            .context = context.release(),
        };
    } catch (...) {
        return nullptr;
    }
}

video_stream_t* open_hevcin_Video_stream() { return open_hevcin_Video_stream_ex(nullptr, nullptr); }
