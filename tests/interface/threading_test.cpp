// Hosts that decode several streams at once, and seek in them.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <mutex>
#include <random>
#include <semaphore>
#include <set>
#include <thread>
#include <unistd.h>

namespace {

void start(host& host, uint32_t threading, uint32_t threads) {
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_SET_THREADS, threads);
    host.command(CMD_START);
}

// Leaves the stream somewhere and begins again, several times: nothing of what was on its way comes back.
void seek_about(const std::vector<uint8_t>& data, const std::vector<luma_rows>& expected, uint32_t threading,
                uint32_t threads) {
    SCOPED_TRACE(testing::Message() << "threading " << threading << ", threads " << threads);
    host host;
    start(host, threading, threads);
    std::minstd_rand random(threading + threads);
    for (int seek = 0; seek < 12; ++seek) {
        for (size_t at = 0, end = random() % data.size(); at < end;) {
            at += host.stream->push(host.stream, data.data() + at, uint32_t(end - at));
            host.command(CMD_GET_AND_CLEAR_STATUS);
        }
        switch (seek % 3) {
        case 0:
            host.command(CMD_FLUSH, 1);
            break;
        case 1:
            host.stream->reset(host.stream);
            break;
        case 2:
            host.command(CMD_RESET);
            host.command(CMD_START);
        }
        host.command(CMD_GET_AND_CLEAR_STATUS);
        EXPECT_TRUE(play(host, data) == expected) << "after seek " << seek;
    }
}

// When a host looks for a picture.
enum class looks { after_each_push, when_bytes_are_left, in_its_callback };

// Pushes a stream in these pieces, and notes the POCs of the pictures that it gets.
class viewer : public host {
public:
    explicit viewer(looks when, get_rc_t services = nullptr) : host(services, this), when_(when) {}

    std::vector<int> watch(const std::vector<stream_bytes>& pieces) {
        for (const stream_bytes& piece : pieces)
            for (size_t at = 0; at < piece.size();) {
                at += stream->push(stream, piece.data() + at, uint32_t(piece.size() - at));
                EXPECT_TRUE(at == piece.size() || command(CMD_GET_STATUS)) << "stopped without a reason";
                if (when_ == looks::after_each_push || at < piece.size()) look();
            }
        while (stream->push(stream, nullptr, 0)) look();
        return pictures_;
    }

    // Callbacks that let the push go on.
    static void* callbacks(const char* name) {
        const host_callback_t goes_on = [](const void*, void*) { return 0; };
        const host_callback_t is_output = [](const void*, void* self) {
            viewer& host = *static_cast<viewer*>(self);
            if (host.when_ == looks::in_its_callback) host.look();
            return 0;
        };
        if (!std::strcmp(name, "pic_output_callback")) return reinterpret_cast<void*>(is_output);
        const bool is_callback = std::strstr(name, "_callback") && std::strcmp(name, "error_callback");
        return is_callback ? reinterpret_cast<void*>(goes_on) : nullptr;
    }

private:
    void look() {
        if (command(CMD_GET_STATUS) & HEVCIN_STATUS_PICTURE)
            pictures_.push_back(get<picture_info>(CMD_GET_PIC_INFO)->poc);
        command(CMD_GET_AND_CLEAR_STATUS);
    }

    const looks when_;
    std::vector<int> pictures_;
};

} // namespace

TEST(threading, loses_no_picture) {
    std::vector<stream_bytes> whole{read_stream("landscape.hevc")}, pictures(1), to_start_codes(1);
    for (const stream_bytes& unit : units_of("landscape.hevc")) {
        if (starts_picture(unit)) pictures.emplace_back();
        pictures.back().insert(pictures.back().end(), unit.begin(), unit.end());
        to_start_codes.back().insert(to_start_codes.back().end(), unit.begin(), unit.begin() + 3);
        to_start_codes.emplace_back(unit.begin() + 3, unit.end());
    }
    const struct {
        const char* name;
        looks when;
        get_rc_t services;
        const std::vector<stream_bytes>& pieces;
    } cases[] = {
        {"callbacks that let pushes go on", looks::after_each_push, viewer::callbacks, pictures},
        {"a callback that takes the picture", looks::in_its_callback, viewer::callbacks, pictures},
        {"pieces that end with a start code", looks::when_bytes_are_left, nullptr, to_start_codes},
    };
    viewer plain(looks::after_each_push);
    start(plain, HEVCIN_THREADING_OFF, 1);
    const auto expected = plain.watch(whole);
    EXPECT_EQ(expected.size(), 75u);
    for (const auto& c : cases)
        for (const uint32_t threading : all_threadings) {
            viewer host(c.when, c.services);
            start(host, threading, 8);
            EXPECT_EQ(host.watch(c.pieces), expected) << c.name << ", " << threading;
        }
}

TEST(threading, lets_decoders_run_side_by_side_and_seek) {
    std::vector<std::thread> hosts;
    for (const char* name :
         {"wavefront_entry_points.hevc", "tiles_uniform_filter_across.hevc", "slices_filter_across.hevc"}) {
        const auto data = read_stream(name);
        host host;
        start(host, HEVCIN_THREADING_OFF, 1);
        const auto expected = play(host, data);
        ASSERT_GT(expected.size(), 1u);
        for (const uint32_t threading : all_threadings)
            for (const uint32_t threads : {1, 3})
                hosts.emplace_back(seek_about, data, expected, threading, threads);
    }
    for (std::thread& host : hosts) host.join();
}

// The host pushes eight pictures before the first one is decoded, and then only as fast as they are
// decoded.
TEST(threading, catches_up_after_a_burst) {
    static std::atomic<int> begun, decoded;
    static std::atomic<bool> burst;
    begun = decoded = 0;
    burst = true;
    const auto services = [](const char* name) -> void* {
        const host_callback_t begins = [](const void*, void*) { return ++begun, 1; };
        const host_callback_t is_decoded = [](const void*, void*) {
            burst.wait(true);
            return ++decoded, 1;
        };
        if (!std::strcmp(name, "pic_callback")) return reinterpret_cast<void*>(begins);
        return std::strcmp(name, "pic_decoded_callback") ? nullptr : reinterpret_cast<void*>(is_decoded);
    };
    const auto data = read_stream("landscape.hevc");
    host host(services);
    host.command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER);
    start(host, HEVCIN_THREADING_PICTURES, 8);
    int taken = 0;
    for (size_t at = 0; at < data.size();) {
        at += host.stream->push(host.stream, data.data() + at,
                                uint32_t(std::min<size_t>(data.size() - at, 50)));
        taken += (host.command(CMD_GET_AND_CLEAR_STATUS) & HEVCIN_STATUS_PICTURE) != 0;
        if (burst && begun < 8) continue;
        burst = false;
        burst.notify_all();
        while (decoded < begun) std::this_thread::yield();
    }
    EXPECT_GT(begun, 70);
    EXPECT_LE(begun - taken, 5); // four wait to be reordered
}

// Here the last picture is only decoded once the host has the first one. A host that then goes on with
// another stream gets the others all the same.
TEST(threading, puts_out_what_is_due_before_the_last_picture_is_decoded) {
    static std::binary_semaphore taken{0};
    static std::atomic<int> decoded;
    static std::atomic<bool> in_time;
    decoded = 0;
    const auto services = [](const char* name) -> void* {
        const host_callback_t is_decoded = [](const void*, void*) {
            if (++decoded == 3) in_time = taken.try_acquire_for(std::chrono::seconds(10));
            return 1;
        };
        return std::strcmp(name, "pic_decoded_callback") ? nullptr : reinterpret_cast<void*>(is_decoded);
    };
    const auto data = read_stream("wavefront_entry_points.hevc");
    host host(services);
    start(host, HEVCIN_THREADING_PICTURES, 3);
    ASSERT_TRUE(host.next_picture(data));
    taken.release();
    const auto pictures = play(host, data);
    EXPECT_TRUE(in_time);
    ASSERT_EQ(pictures.size(), 5u);
    EXPECT_TRUE(pictures[0] == pictures[3] && pictures[1] == pictures[4]);
}

TEST(threading, keeps_its_threads_when_it_begins_anew) {
    static std::mutex mutex;
    static std::set<pid_t> threads;
    const auto services = [](const char* name) -> void* {
        const host_callback_t note = [](const void*, void*) {
            const std::lock_guard lock(mutex);
            return threads.insert(gettid()), 1;
        };
        return std::strcmp(name, "pic_decoded_callback") ? nullptr : reinterpret_cast<void*>(note);
    };
    host host(services);
    start(host, HEVCIN_THREADING_PICTURES, 3);
    const auto data = read_stream("wavefront_entry_points.hevc");
    for (int seek = 0; seek < 20; ++seek) {
        EXPECT_EQ(play(host, data).size(), 3u);
        host.command(CMD_FLUSH);
    }
    EXPECT_LE(threads.size(), 4u); // with the host's
}
