// A host for tests: services that count, and a stream object that closes itself.
#pragma once

#include "../stream_units.hpp"

#include "hevcin.h"

#include <atomic>
#include <cstdlib>
#include <cstring>

// Allocations that are out, and how many more succeed (negative: all).
inline std::atomic<int> blocks_out, allocations_left;

inline void* counted_malloc(size_t size) {
    if (allocations_left == 0) return nullptr;
    if (allocations_left > 0) --allocations_left;
    ++blocks_out;
    return std::malloc(size);
}
inline void counted_free(void* block) {
    if (block) --blocks_out;
    std::free(block);
}
inline void* counted_memory(const char* name) {
    if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(&counted_malloc);
    if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(&counted_free);
    return nullptr;
}

// Counted by the service below.
inline std::atomic<int> damaged_pictures;
inline void* count_damage(const char* name) {
    const host_error_callback_t count = [](uint32_t code, void*) {
        return damaged_pictures += code == HEVCIN_ERROR_PICTURE_DATA, 0;
    };
    return std::strcmp(name, "error_callback") ? nullptr : reinterpret_cast<void*>(count);
}

inline constexpr uint32_t all_threadings[] = {HEVCIN_THREADING_OFF, HEVCIN_THREADING_PICTURES,
                                              HEVCIN_THREADING_REGIONS};

class host {
public:
    explicit host(get_rc_t services = nullptr, void* application = nullptr)
        : stream(open_hevcin_Video_stream_ex(services, application)) {}
    ~host() {
        if (stream) stream->close(stream);
    }
    host(const host&) = delete;

    uint32_t command(uint32_t code, uint32_t value = 0, void* buf = nullptr, uint32_t size = 0) {
        return stream->command(stream, value, code, buf, size);
    }
    template <class Record> const Record* get(uint32_t code) {
        const Record* record = nullptr;
        return command(code, 0, &record, sizeof record) == 0 ? record : nullptr;
    }

    // Pushes the rest of the data, and then their end, until a picture is held. False when nothing more
    // comes.
    bool next_picture(const std::vector<uint8_t>& data) {
        for (;;) {
            const bool ending = at_ == data.size();
            const uint32_t taken = ending
                                       ? stream->push(stream, nullptr, 0)
                                       : stream->push(stream, data.data() + at_, uint32_t(data.size() - at_));
            const uint32_t status = command(CMD_GET_AND_CLEAR_STATUS);
            if (!ending) at_ += taken;
            if (status & HEVCIN_STATUS_ERROR) ++errors;
            if (status & HEVCIN_STATUS_PICTURE) return true;
            if (ending && !taken) return false;
        }
    }
    void rewind() { at_ = 0; }

    video_stream_t* const stream;
    int errors = 0;

private:
    size_t at_ = 0;
};

using luma_rows = std::vector<std::vector<uint8_t>>;

// The luma of every picture, from the first byte of the stream to its end.
inline std::vector<luma_rows> play(host& host, const std::vector<uint8_t>& data) {
    std::vector<luma_rows> pictures;
    host.rewind();
    while (host.next_picture(data)) {
        frame_record frame{};
        host.command(CMD_GET_FRAME, 0, &frame, sizeof frame);
        luma_rows& rows = pictures.emplace_back();
        for (uint32_t y = 0; y < frame.height; ++y) {
            const uint8_t* row = frame.planes[0] + size_t{y} * frame.strides[0];
            rows.emplace_back(row, row + frame.width);
        }
    }
    return pictures;
}
