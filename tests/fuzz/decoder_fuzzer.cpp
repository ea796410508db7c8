// Drives the decoder as a careless host does, with inputs that libFuzzer finds.
//
// An input is an elementary stream. What the host does between two bytes stands there as 00 00 01 FF, an
// index into `actions` and a value of two bytes: no sound unit begins with FF.
#include "hevcin.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <vector>

#if __has_feature(memory_sanitizer)
#include <sanitizer/msan_interface.h>
#endif

namespace {

constexpr std::array<uint8_t, 4> action_code{0, 0, 1, 0xFF};
// Four bytes of code, one that picks the action and two of value. A tail that begins with the code
// but is shorter than this is dropped: it is neither pushed nor acted on.
constexpr size_t action_size = 7;

// What the host does by itself; all other actions are commands.
enum : uint32_t { push_size, end_stream, reset_object, answer_callbacks, allocations_left, choose_format };

// The saved inputs count on this order.
constexpr uint32_t actions[] = {push_size,
                                end_stream,
                                reset_object,
                                answer_callbacks,
                                allocations_left,
                                choose_format,
                                CMD_RESET,
                                CMD_START,
                                CMD_SET_OPTIONS,
                                CMD_SET_THREADING,
                                CMD_SET_THREADS,
                                CMD_SET_TEMPORAL_LAYERS,
                                CMD_STOP,
                                CMD_FLUSH,
                                CMD_ADD_USER_DATA,
                                CMD_ADD_USER_DATA2,
                                CMD_GET_USER_DATA,
                                CMD_GET_USER_DATA2,
                                CMD_GET_SEQ_INFO_EX,
                                CMD_GET_PIC_INFO_EX,
                                CMD_GET_FRAME,
                                CMD_GET_SEI,
                                CMD_GET_VPS,
                                CMD_GET_SPS,
                                CMD_GET_PPS,
                                CMD_GET_DEFAULTS,
                                CMD_GET_SEQ_INFO,
                                CMD_GET_PIC_INFO,
                                CMD_SET_MODE_B,
                                CMD_GET_STATUS,
                                0};

void require(bool sound) {
    if (!sound) std::abort();
}

// Does nothing without MemorySanitizer. With it, uninitialized samples are reported here, as
// copying them alone raises no report.
void require_initialized([[maybe_unused]] const std::vector<uint8_t>& samples) {
#if __has_feature(memory_sanitizer)
    __msan_check_mem_is_initialized(samples.data(), samples.size());
#endif
}

// ---- Memory: bounded, so that no input takes long, and short when the input says so ----

constexpr size_t largest_block = 24 << 20;
std::atomic<int> blocks_out, blocks_left; // blocks_left: negative without a limit

void* bounded_malloc(size_t size) {
    // A block of just 24 MiB still passes. With blocks_left at 2, two calls get past this line and
    // later ones return null until the limit is set anew.
    if (size > largest_block || blocks_left == 0) return nullptr;
    if (blocks_left > 0) --blocks_left;
    ++blocks_out;
    return std::malloc(size);
}

void counted_free(void* block) {
    if (block) --blocks_out;
    std::free(block);
}

// ---- The host ----

struct pixel_format {
    char fourcc[5];
    struct {
        uint32_t bytes, rows; // that two columns take, and rows of the picture for one of the plane
    } planes[3];
};
constexpr pixel_format formats[] = {{"\0\0\0", {}},
                                    {"I420", {{2, 1}, {1, 2}, {1, 2}}},
                                    {"P010", {{4, 1}, {4, 2}}},
                                    {"YUY2", {{4, 1}}},
                                    {"BGRA", {{8, 1}}}};

// Owns one stream for its whole life. push() hands over bytes and then collects events, a finished
// picture among them, while act() changes settings or sends commands in between. The stream has
// the address of this object for its callbacks, so the object must stay in place until close() is
// done.
class careless_host {
public:
    careless_host() : stream_(open_hevcin_Video_stream_ex(find_service, this)) {
        require(stream_);
        command(CMD_SET_THREADING, HEVCIN_THREADING_OFF);
        command(CMD_START);
    }
    // The check comes after close(), which must have reported the end of every picture that began.
    // The callbacks can still use the members then, as these are destroyed after this body.
    ~careless_host() {
        stream_->close(stream_);
        require(being_decoded_.empty());
    }

    // The stream may take less than it is offered, and the rest is offered again. Events are
    // collected before `taken` is tested, since `||` the other way round would skip them after a
    // successful push.
    void push(std::span<const uint8_t> data) {
        while (!data.empty()) {
            const auto size = uint32_t(std::min<size_t>(data.size(), push_size_));
            const uint32_t taken = stream_->push(stream_, data.data(), size);
            require(taken <= size);
            // Whatever keeps a push from taking anything can be looked at and cleared.
            require(take_events() || taken);
            data = data.subspan(taken);
        }
    }

    // A push of null with size 0 ends the stream. While it returns something other than 0 it is
    // tried again, and an event must have been collected before each new try.
    void finish() {
        while (stream_->push(stream_, nullptr, 0)) require(take_events());
    }

    void act(uint32_t action, uint16_t value) {
        switch (action) {
        case push_size:
            // Gives 1 to 65536: with 0, push() would offer no bytes and never get on.
            push_size_ = value + 1;
            break;
        case end_stream:
            finish();
            break;
        case reset_object:
            stream_->reset(stream_);
            break;
        case answer_callbacks:
            answer_ = value & 1;
            break;
        case allocations_left:
            // With 0, every block is refused from here on. The value is never negative, so an
            // input can replace a limit but not lift it.
            blocks_left = value;
            break;
        case choose_format:
            // The whole value picks the format and its high byte the enlargement: 0x0201 is 513,
            // which gives entry 3, YUY2, and 2 more columns and rows.
            format_ = &formats[value % std::size(formats)];
            enlarge_ = value >> 8;
            break;
        case CMD_SET_THREADS:
            value %= 9;
            [[fallthrough]];
        default:
            command(action, value);
        }
    }

private:
    // The exact names are compared first, because the search for "_callback" at the end would
    // match some of them too. An unknown name gets null.
    static void* find_service(const char* name) {
        const auto is = [name](const char* other) { return !std::strcmp(name, other); };
        if (is("malloc")) return reinterpret_cast<void*>(&bounded_malloc);
        if (is("free")) return reinterpret_cast<void*>(&counted_free);
        if (is("pic_callback")) return callback<&careless_host::picture_begins>();
        if (is("pic_decoded_callback")) return callback<&careless_host::picture_is_decoded>();
        if (is("error_callback")) {
            const host_error_callback_t report = [](uint32_t code, void* host) {
                return static_cast<careless_host*>(host)->error(code);
            };
            return reinterpret_cast<void*>(report);
        }
        return std::strstr(name, "_callback") ? callback<&careless_host::other_report>() : nullptr;
    }
    // Makes a plain function for each method. The lambda must capture nothing to convert to a
    // function pointer, so Report is a template argument and the object comes back as `host`.
    template <auto Report> static void* callback() {
        const host_callback_t function = [](const void* record, void* host) {
            return (static_cast<careless_host*>(host)->*Report)(record);
        };
        return reinterpret_cast<void*>(function);
    }

    // Every picture is decoded once, and tells once at most that it is damaged.
    int picture_begins(const void* picture) {
        std::lock_guard lock(mutex_);
        // An address may come back, but only after its picture was reported as decoded.
        require(std::find(being_decoded_.begin(), being_decoded_.end(), picture) == being_decoded_.end());
        being_decoded_.push_back(picture);
        ++sound_pictures_;
        return answer_;
    }
    int picture_is_decoded(const void* picture) {
        std::lock_guard lock(mutex_);
        require(std::erase(being_decoded_, picture) == 1);
        return answer_;
    }
    int error(uint32_t code) {
        std::lock_guard lock(mutex_);
        // Code 0 uses up one picture that has begun: after three pictures, a fourth such report
        // aborts. Other codes leave the count alone.
        require(code != 0 || sound_pictures_-- > 0);
        return answer_;
    }
    int other_report(const void* record) {
        require(record);
        return answer_;
    }

    // Every command gets the same zeroed buffer, and what is written to it is dropped. The
    // stream's own function takes the value before the code, the reverse of the order here.
    uint32_t command(uint32_t code, uint32_t value = 0) {
        std::array<std::byte, sizeof(host_defaults)> buffer{};
        return stream_->command(stream_, value, code, buffer.data(), buffer.size());
    }

    bool take_events() {
        const uint32_t status = command(CMD_GET_AND_CLEAR_STATUS);
        if (status & HEVCIN_STATUS_PICTURE) take_picture();
        return status != 0;
    }

    void take_picture() {
        frame_record native{};
        if (stream_->command(stream_, 0, CMD_GET_FRAME, &native, sizeof native) != 0) return; // stopped
        for (uint32_t plane = 0; plane < 3; ++plane) {
            const uint32_t subsampling = plane ? 2 : 1;
            // At least one byte for each sample: addresses and memory that was never written show up here.
            row_.resize(native.width / subsampling);
            for (uint32_t y = 0; y < native.height / subsampling; ++y) {
                std::memcpy(row_.data(), native.planes[plane] + size_t{y} * native.strides[plane],
                            row_.size());
                require_initialized(row_);
            }
        }
        if (format_->planes[0].bytes) convert(native.width + enlarge_, native.height + enlarge_);
    }

    void convert(uint32_t width, uint32_t height) {
        frame_record frame{};
        frame.width = width;
        frame.height = height;
        std::memcpy(&frame.fourcc, format_->fourcc, sizeof frame.fourcc);
        std::vector<uint8_t> planes[3]; // of the exact size
        for (int plane = 0; plane < 3; ++plane) {
            const auto [column_bytes, rows] = format_->planes[plane];
            if (column_bytes == 0) break;
            // Odd sizes are rounded up: I420 at 5 by 5 gets strides of 6, 3 and 3 bytes and 5, 3
            // and 3 rows.
            frame.strides[plane] = (width + 1) / 2 * column_bytes;
            planes[plane].resize(size_t{frame.strides[plane]} * ((height + rows - 1) / rows));
            frame.planes[plane] = planes[plane].data();
        }
        // The result is ignored, as a refusal is allowed. Buffers of the exact size let a
        // sanitizer catch a write past their end.
        stream_->command(stream_, 0, CMD_GET_FRAME, &frame, sizeof frame);
    }

    video_stream_t* const stream_;
    uint32_t push_size_ = UINT32_MAX;
    // Atomic because act() writes it while callbacks on other threads may read it, other_report()
    // even without the lock.
    std::atomic<int> answer_{0};
    const pixel_format* format_ = &formats[0];
    uint32_t enlarge_ = 0;
    std::vector<uint8_t> row_;

    std::mutex mutex_; // reports may come from any thread
    std::vector<const void*> being_decoded_;
    int sound_pictures_ = 0;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // A limit set by the previous input must not reach this one.
    blocks_left = -1;
    {
        // The inner block destroys the host before blocks_out is checked, so blocks freed by
        // close() are counted.
        careless_host host;
        std::span<const uint8_t> input(data, size);
        for (;;) {
            // Without a further code this gives the end, so the rest is pushed and the loop
            // breaks.
            const auto action =
                std::search(input.begin(), input.end(), action_code.begin(), action_code.end());
            host.push({input.begin(), action});
            input = {action, input.end()};
            if (input.size() < action_size) break;
            // The value has its low byte first: 00 00 01 FF 00 FF 03 is push_size with 0x03FF,
            // after which pushes offer up to 1024 bytes.
            host.act(actions[input[4] % std::size(actions)], uint16_t(input[5] | input[6] << 8));
            input = input.subspan(action_size);
        }
        host.finish();
    }
    require(blocks_out == 0);
    return 0;
}
