// The three exported functions and all that hosts reach through them: the operations of the stream object,
// the services for hosts that bring none, and the extension query. Nothing is thrown across them.
#include "interface/hevc_dec_wrapper.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pthread.h>
#include <string_view>

static_assert(sizeof(video_stream_t) == 112 && offsetof(video_stream_t, push) == 3 * 8 &&
              offsetof(video_stream_t, command) == 5 * 8 && offsetof(video_stream_t, reset) == 7 * 8 &&
              offsetof(video_stream_t, close) == 8 * 8 && offsetof(video_stream_t, context) == 13 * 8);

namespace {

// Holds off whoever wants to cancel the calling thread: other threads work with what a call has on its stack,
// and nothing may unwind it from outside.
class uncancelled {
public:
    uncancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &hosts_state_); }
    ~uncancelled() { pthread_setcancelstate(hosts_state_, nullptr); }
    uncancelled(const uncancelled&) = delete;
    uncancelled& operator=(const uncancelled&) = delete;

private:
    int hosts_state_;
};

// ---- The stream object ----

// Null once the stream is closed: where the host's "free" keeps the memory, the object may still be called.
hevc_dec_wrapper* context_of(video_stream_t* stream) {
    return static_cast<hevc_dec_wrapper*>(stream->context);
}

uint32_t video_stream_stub() { return 0; }

uint32_t video_stream_push_data(video_stream_t* stream, const uint8_t* data, uint32_t size) {
    const uncancelled call;
    hevc_dec_wrapper* const context = context_of(stream);
    return context ? context->push(data, size) : 0;
}

uint32_t video_stream_command(video_stream_t* stream, uint32_t value, uint32_t code, void* buf,
                              uint32_t size) {
    const uncancelled call;
    hevc_dec_wrapper* const context = context_of(stream);
    try {
        return context ? context->command(code, value, buf, size) : HEVCIN_COMMAND_FAILED;
    } catch (...) {
        return HEVCIN_COMMAND_FAILED;
    }
}

void video_stream_reset(video_stream_t* stream) {
    const uncancelled call;
    hevc_dec_wrapper* const context = context_of(stream);
    try {
        if (context) context->reset();
    } catch (...) {
        // Left stopped: the start command works again.
    }
}

void video_stream_close(video_stream_t* stream) {
    const uncancelled call;
    // A child of the process has no threads that the decoder could wait for: there, it is only left alone.
    if (context_of(stream) && context_of(stream)->is_inherited()) return;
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

// ---- Services ----

// Writes one line of at most 255 characters to standard output.
[[gnu::format(printf, 1, 2)]] int default_printf(const char* format, ...) {
    char line[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return std::puts(line);
}

void* default_get_rc(const char* name) {
    const std::string_view wanted = name;
    if (wanted == "malloc") return reinterpret_cast<void*>(&std::malloc);
    if (wanted == "free") return reinterpret_cast<void*>(&std::free);
    for (const char* output : {"err_printf", "prg_printf", "wrn_printf", "inf_printf", "dbg_printf"})
        if (wanted == output) return reinterpret_cast<void*>(&default_printf);
    return nullptr;
}

// ---- The extension query ----

constexpr std::string_view version_text = "5.0.14.0503";
constexpr std::string_view platform_text = "ZOZEDOZIZU_V64";
constexpr uint32_t interface_version = 1;

uint32_t hevcin_api_ext_query(uint32_t id, void* out) {
    if (!out) return 1;
    switch (id) {
    case HEVCIN_EXT_INTERFACE_VERSION:
        std::memcpy(out, &interface_version, sizeof interface_version);
        return 0;
    case HEVCIN_EXT_VERSION_TEXT:
        std::memcpy(out, version_text.data(), version_text.size());
        return 0;
    case HEVCIN_EXT_PLATFORM_TEXT:
        std::memcpy(out, platform_text.data(), platform_text.size());
        return 0;
    }
    return 1;
}

} // namespace

video_stream_t* open_hevcin_Video_stream_ex(get_rc_t get_rc, void* application) {
    const uncancelled call;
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

void* hevcin_Video_GetAPIExt(uint32_t id) {
    return id == 1 ? reinterpret_cast<void*>(&hevcin_api_ext_query) : nullptr;
}
