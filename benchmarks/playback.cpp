#include "playback.hpp"

#include "hevcin.h"
#include "kernel_tables.hpp"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using steady_clock = std::chrono::steady_clock;

void take_picture(video_stream_t& decoder, playback& result) {
    const uint32_t status = decoder.command(&decoder, 0, CMD_GET_AND_CLEAR_STATUS, nullptr, 0);
    if (status & HEVCIN_STATUS_ERROR) throw std::runtime_error("the stream is damaged");
    if (!(status & HEVCIN_STATUS_PICTURE)) return;
    const sequence_info* info = nullptr;
    decoder.command(&decoder, 0, CMD_GET_SEQ_INFO_EX, &info, sizeof info);
    ++result.pictures;
    result.luma_samples += double(info->width) * info->height;
}

double processor_time() {
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    double sum = 0;
    for (const timeval& time : {used.ru_utime, used.ru_stime})
        sum += double(time.tv_sec) + 1e-6 * double(time.tv_usec);
    return sum;
}

playback play_for(video_stream_t& decoder, const std::vector<uint8_t>& bytes, double seconds) {
    const double processor_start = processor_time();
    const auto start = steady_clock::now();
    const auto passed = [&] { return std::chrono::duration<double>(steady_clock::now() - start).count(); };
    playback result;
    const auto take = [&] {
        take_picture(decoder, result);
        if (result.pictures > 0 && result.first_picture == 0) result.first_picture = passed();
    };
    do {
        for (size_t at = 0; at < bytes.size();) {
            const size_t size = std::min<size_t>(bytes.size() - at, 1 << 16);
            at += decoder.push(&decoder, bytes.data() + at, uint32_t(size));
            take();
        }
        result.bytes += double(bytes.size());
    } while (passed() < seconds);
    while (decoder.push(&decoder, nullptr, 0)) take();
    result.rate = result.pictures / passed();
    result.processor_time = processor_time() - processor_start;
    return result;
}

playback play_here(const std::vector<uint8_t>& bytes, const decoder_setup& setup, double seconds) {
    if (!setup.simd) use_portable_kernels();
    video_stream_t& decoder = *open_hevcin_Video_stream();
    decoder.command(&decoder, HEVCIN_OPTION_OUTPUT_ORDER, CMD_SET_OPTIONS, nullptr, 0);
    decoder.command(&decoder, setup.threading, CMD_SET_THREADING, nullptr, 0);
    decoder.command(&decoder, setup.threads, CMD_SET_THREADS, nullptr, 0);
    decoder.command(&decoder, HEVCIN_SKIP_NOTHING, CMD_START, nullptr, 0);

    // At first, the system takes a while to find memory for all the pictures.
    playback result = play_for(decoder, bytes, 0);
    if (seconds > 0) {
        const double first_picture = result.first_picture;
        result = play_for(decoder, bytes, seconds);
        result.first_picture = first_picture;
    }
    decoder.close(&decoder);
    return result;
}

} // namespace

stream::stream(const std::string& file) : name(std::filesystem::path(file).stem()) {
    std::ifstream input(file, std::ios::binary);
    bytes.assign(std::istreambuf_iterator<char>(input), {});
    if (bytes.empty()) throw std::runtime_error("cannot read " + file);
}

playback play(const stream& stream, const decoder_setup& setup, double seconds) {
    int results[2];
    if (pipe(results)) throw std::runtime_error("no pipe");
    for (uint32_t i = 0; i < setup.processes; ++i) {
        if (const pid_t child = fork(); child < 0)
            throw std::runtime_error("no process");
        else if (child > 0)
            continue;
        int code = 1;
        try {
            const playback result = play_here(stream.bytes, setup, seconds);
            code = write(results[1], &result, sizeof result) != sizeof result;
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s: %s\n", stream.name.c_str(), error.what());
        }
        _exit(code);
    }
    close(results[1]);
    playback sum, one;
    while (read(results[0], &one, sizeof one) == sizeof one) {
        sum.pictures += one.pictures;
        sum.luma_samples += one.luma_samples;
        sum.bytes += one.bytes;
        sum.rate += one.rate;
        sum.processor_time += one.processor_time;
        sum.first_picture = std::max(sum.first_picture, one.first_picture);
    }
    close(results[0]);
    bool complete = true;
    for (uint32_t i = 0; i < setup.processes; ++i) {
        int status = 0;
        wait(&status);
        complete = complete && status == 0;
    }
    if (!complete) throw std::runtime_error("a measurement failed");
    return sum;
}
