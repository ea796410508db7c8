// Decodes an H.265 elementary stream through the library's public interface alone.
#include "hevcin.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <memory>
#include <numeric>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr char usage[] =
    "usage: decode [options] STREAM [PICTURES]\n"
    "PICTURES is a .y4m to play, or planar samples under any other name (2 bytes each above 8 bits).\n"
    "  --format=FOURCC     pictures in another format: I420, NV12, P010, YUY2, UYVY, BGR3, BGRA, RGBA, R565\n"
    "  --threads=N         0, the default: one on each processor\n"
    "  --threading=MODE    0 none, 1 pictures and their regions (default), 2 regions only\n"
    "  --push=BYTES        size of the pieces handed to the decoder\n"
    "  --decoding-order    pictures as they are decoded\n"
    "Exit status: 1 when parts of the stream are lost, 2 when there is no result.\n";

[[noreturn]] void fail(const std::string& message) {
    std::fprintf(stderr, "%s\n", message.c_str());
    std::exit(2);
}

[[noreturn]] void fail_to(const std::string& what) { fail("cannot " + what + ": " + std::strerror(errno)); }

// A pixel format in memory: the bytes that two columns take in each plane, and the rows for one of the plane.
struct pixel_format {
    char fourcc[5];
    struct {
        uint32_t bytes, rows;
    } planes[3];
};

constexpr pixel_format pixel_formats[] = {
    {"I420", {{2, 1}, {1, 2}, {1, 2}}},
    {"NV12", {{2, 1}, {2, 2}}},
    {"P010", {{4, 1}, {4, 2}}},
    {"YUY2", {{4, 1}}},
    {"UYVY", {{4, 1}}},
    {"BGR3", {{6, 1}}},
    {"BGRA", {{8, 1}}},
    {"RGBA", {{8, 1}}},
    {"R565", {{4, 1}}},
};

struct options {
    uint32_t threads = 0, threading = HEVCIN_THREADING_PICTURES, push = 1 << 16;
    uint32_t flags = HEVCIN_OPTION_OUTPUT_ORDER;
    std::string stream, pictures;
    const pixel_format* format = nullptr; // the decoder's own

    options(int count, char** arguments) {
        for (int i = 1; i < count; ++i) {
            const std::string argument = arguments[i];
            auto value = [&](const char* name, uint32_t& out) {
                if (argument.rfind(name, 0) != 0) return false;
                out = uint32_t(std::strtoul(argument.c_str() + std::strlen(name), nullptr, 10));
                return true;
            };
            if (value("--threads=", threads) || value("--threading=", threading) || value("--push=", push))
                continue;
            if (argument.rfind("--format=", 0) == 0)
                format = find_format(argument.substr(std::strlen("--format=")));
            else if (argument == "--decoding-order")
                flags = 0;
            else if (argument.rfind("--", 0) != 0 && pictures.empty())
                (stream.empty() ? stream : pictures) = argument;
            else
                fail(usage);
        }
        if (stream.empty() || push == 0) fail(usage);
        std::error_code nowhere;
        if (std::filesystem::equivalent(stream, pictures, nowhere)) fail(pictures + " is the stream itself");
    }

    static const pixel_format* find_format(const std::string& fourcc) {
        for (const pixel_format& format : pixel_formats)
            if (fourcc == format.fourcc) return &format;
        fail(usage);
    }
};

// The services this host offers: a place for the reasons why a stream is refused, and an ear for errors,
// which may come from any thread.
int print_error(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    std::fputc('\n', stderr);
    return length;
}

std::atomic<uint32_t> lost_slices{0}, other_losses{0};

int take_error(uint32_t code, void*) {
    if (code == HEVCIN_ERROR_SLICE) return ++lost_slices, 0; // a refused stream loses them all
    ++other_losses;
    print_error("%s", code == HEVCIN_ERROR_PICTURE_DATA ? "A picture is damaged."
                      : code == HEVCIN_ERROR_MEMORY     ? "Memory is short: a part of the stream is lost."
                                                        : "There is no room for a picture.");
    return 0; // go on
}

void* find_service(const char* name) {
    if (std::strcmp(name, "err_printf") == 0) return reinterpret_cast<void*>(&print_error);
    if (std::strcmp(name, "error_callback") == 0) return reinterpret_cast<void*>(&take_error);
    return nullptr;
}

struct file_closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using file_ptr = std::unique_ptr<std::FILE, file_closer>;

file_ptr open_file(const std::string& name, const char* mode) {
    file_ptr file(std::fopen(name.c_str(), mode));
    if (!file) fail_to("open " + name);
    return file;
}

class picture_writer {
public:
    explicit picture_writer(const std::string& name)
        : name_(name),
          is_y4m_(name.size() > 4 && name.compare(name.size() - 4, 4, ".y4m") == 0),
          file_(open_file(name, "wb")) {}

    void write(const frame_record& frame, const pixel_format& format) {
        if (is_y4m_) fail("a .y4m holds the decoder's own planes only");
        for (int plane = 0; plane < 3 && frame.planes[plane]; ++plane)
            write_rows(frame, plane, frame.width / 2 * format.planes[plane].bytes,
                       frame.height / format.planes[plane].rows);
    }

    void write(const frame_record& frame, const sps_t& sps, const sequence_info& info) {
        if (is_y4m_) begin_y4m_frame(frame, sps, info);
        for (int plane = 0; plane < 3; ++plane) {
            const uint32_t subsampling = plane ? 2 : 1;
            const size_t sample_size = (plane ? sps.BitDepthC : sps.BitDepthY) > 8 ? 2 : 1;
            write_rows(frame, plane, frame.width / subsampling * sample_size, frame.height / subsampling);
        }
    }

    // What is still in memory may find no room any more.
    void finish() {
        if (std::fflush(file_.get()) != 0 || std::ferror(file_.get())) fail_to("write " + name_);
    }

private:
    void write_rows(const frame_record& frame, int plane, size_t row_size, uint32_t rows) {
        for (uint32_t row = 0; row < rows; ++row) {
            const uint8_t* samples = frame.planes[plane] + size_t{row} * frame.strides[plane];
            if (std::fwrite(samples, 1, row_size, file_.get()) != row_size) fail_to("write " + name_);
        }
    }

    void begin_y4m_frame(const frame_record& frame, const sps_t& sps, const sequence_info& info) {
        if (sps.BitDepthY != sps.BitDepthC) fail("a .y4m cannot hold luma and chroma of different depths");
        if (width_ == 0) {
            const bool has_rate = info.time_scale != UINT32_MAX && info.num_units_in_tick != 0;
            width_ = frame.width;
            height_ = frame.height;
            // The shape of a sample: that of the display, taken apart into columns and rows.
            const uint64_t aspect_width = uint64_t{info.display_aspect_width} * height_;
            const uint64_t aspect_height = uint64_t{info.display_aspect_height} * width_;
            const uint64_t common = std::gcd(aspect_width, aspect_height);
            std::fprintf(file_.get(), "YUV4MPEG2 W%u H%u F%u:%u Ip A%u:%u C420", width_, height_,
                         has_rate ? info.time_scale : 25, has_rate ? info.num_units_in_tick : 1,
                         uint32_t(aspect_width / common), uint32_t(aspect_height / common));
            std::fprintf(file_.get(), sps.BitDepthY > 8 ? "p%d\n" : "mpeg2\n", sps.BitDepthY);
        }
        if (width_ != frame.width || height_ != frame.height)
            fail("the picture size changes, which a .y4m cannot hold");
        std::fputs("FRAME\n", file_.get());
    }

    const std::string name_;
    const bool is_y4m_;
    const file_ptr file_;
    uint32_t width_ = 0, height_ = 0;
};

class decoder {
public:
    explicit decoder(const options& chosen) : format_(chosen.format), file_(chosen.pictures) {
        // At run time, as hosts do that can go without the library. Others link with it: see the README.
        void* library = dlopen("libhevcin.so.5", RTLD_NOW);
        if (!library) fail(dlerror());
        const auto open = reinterpret_cast<decltype(&open_hevcin_Video_stream_ex)>(
            dlsym(library, "open_hevcin_Video_stream_ex"));
        if (!open) fail(dlerror());
        stream_ = open(find_service, nullptr);
        if (!stream_) fail("cannot open a decoder");

        command(CMD_SET_OPTIONS, chosen.flags);
        command(CMD_SET_THREADING, chosen.threading);
        command(CMD_SET_THREADS, chosen.threads);
        if (command(CMD_START, HEVCIN_SKIP_NOTHING) != 0) fail("cannot start the decoder");
    }
    ~decoder() { stream_->close(stream_); }

    void push(const uint8_t* data, uint32_t size) {
        while (size) {
            const uint32_t taken = stream_->push(stream_, data, size);
            data += taken;
            size -= taken;
            take_events();
        }
    }

    void finish() {
        while (stream_->push(stream_, nullptr, 0)) take_events();
        if (writer_) writer_->finish();
    }

    uint32_t pictures() const { return pictures_; }
    uint32_t errors() const { return errors_; }

    // All H.265 streams begin with a VPS.
    bool has_seen_a_stream() {
        const vps_t* vps = nullptr;
        return command(CMD_GET_VPS, 0, &vps, sizeof vps) == 0;
    }

private:
    uint32_t command(uint32_t code, uint32_t value, void* buf = nullptr, uint32_t size = 0) {
        return stream_->command(stream_, value, code, buf, size);
    }

    // The status word has to be cleared, or the next push takes nothing. After an error decoding goes on with
    // the next unit of the stream.
    void take_events() {
        const uint32_t status = command(CMD_GET_AND_CLEAR_STATUS, 0);
        if (status & HEVCIN_STATUS_ERROR) ++errors_;
        if (!(status & HEVCIN_STATUS_PICTURE)) return;

        frame_record frame{}; // FourCC 0: the decoder's own planes
        const sps_t* sps = nullptr;
        const sequence_info* info = nullptr;
        if (command(CMD_GET_SPS, 0, &sps, sizeof sps) != 0 ||
            command(CMD_GET_SEQ_INFO_EX, 0, &info, sizeof info) != 0)
            fail("cannot get the picture");
        if (format_) frame = offer_buffers(info->width, info->height);
        if (command(CMD_GET_FRAME, 0, &frame, sizeof frame) != 0) fail("cannot get the picture");
        if (!writer_ && !file_.empty()) writer_ = std::make_unique<picture_writer>(file_);
        if (writer_ && format_)
            writer_->write(frame, *format_);
        else if (writer_)
            writer_->write(frame, *sps, *info);
        ++pictures_;
    }

    frame_record offer_buffers(uint32_t width, uint32_t height) {
        frame_record frame{};
        frame.width = width;
        frame.height = height;
        std::memcpy(&frame.fourcc, format_->fourcc, sizeof frame.fourcc);
        for (int plane = 0; plane < 3; ++plane) {
            const auto [bytes, rows] = format_->planes[plane];
            if (bytes == 0) break;
            frame.strides[plane] = width / 2 * bytes;
            buffers_[plane].resize(size_t{frame.strides[plane]} * (height / rows));
            frame.planes[plane] = buffers_[plane].data();
        }
        return frame;
    }

    video_stream_t* stream_;
    const pixel_format* const format_;
    const std::string file_;
    std::vector<uint8_t> buffers_[3];
    std::unique_ptr<picture_writer> writer_;
    uint32_t pictures_ = 0, errors_ = 0;
};

} // namespace

int main(int count, char** arguments) {
    const options chosen(count, arguments);
    const file_ptr input = open_file(chosen.stream, "rb");
    decoder decoder(chosen);

    using clock = std::chrono::steady_clock;
    const auto start = clock::now();
    auto next_report = start;
    auto report = [&](const char* end) {
        const double seconds = std::chrono::duration<double>(clock::now() - start).count();
        std::fprintf(stderr, "%u pictures, %.1f per second, %u slices lost, %u other errors%s",
                     decoder.pictures(), decoder.pictures() / std::max(seconds, 1e-3), lost_slices.load(),
                     other_losses + decoder.errors(), end);
    };

    std::vector<uint8_t> piece(chosen.push);
    while (const size_t size = std::fread(piece.data(), 1, piece.size(), input.get())) {
        decoder.push(piece.data(), uint32_t(size));
        if (isatty(STDERR_FILENO) && clock::now() >= next_report) {
            report("   \r");
            next_report = clock::now() + std::chrono::milliseconds(200);
        }
    }
    if (std::ferror(input.get())) fail_to("read " + chosen.stream);
    decoder.finish();
    report("\n");
    if (decoder.pictures() == 0 && !decoder.has_seen_a_stream())
        fail("No H.265 stream begins in " + chosen.stream +
             ": a container such as .mp4 has to be unpacked first.");
    if (decoder.pictures() == 0) return 2;
    return lost_slices || other_losses ? 1 : 0;
}
