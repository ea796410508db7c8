#include "cycles.hpp"
#include "reports.hpp"

#include "convert/pixel_converter.hpp"

#include <algorithm>
#include <cstdio>
#include <random>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

using namespace hevc::convert;

namespace {

// A picture of 1080 rows with something in every bit.
class picture {
public:
    explicit picture(std::string_view fourcc) {
        const format_record* const format = find_format(fourcc);
        if (!format) throw std::runtime_error("unknown format");
        frame.format = {.layout = format->layout, .width = 1920, .height = 1080};
        const bool in_lower_bits = format->layout.packing == packing_t::planar && format->layout.depth > 8;
        const int unused_bits = in_lower_bits ? 16 - format->layout.depth : 0;
        std::minstd_rand random;
        for (int p = 0; p < format->layout.plane_count; ++p) {
            const plane_shape_t& shape = format->layout.planes[p];
            frame.strides[p] = ptrdiff_t((shape.row_bytes(frame.format.width) + 63) / 64 * 64);
            planes_[p].resize(frame.strides[p] * frame.format.height / shape.rows / 2);
            for (uint16_t& bits : planes_[p]) bits = uint16_t(random() & 0xFFFF) >> unused_bits;
            frame.planes[p] = reinterpret_cast<uint8_t*>(planes_[p].data());
        }
    }
    frame_descriptor frame;

    void copy_samples_of(const picture& other) { std::copy_n(other.planes_, 3, planes_); }

private:
    std::vector<uint16_t> planes_[3];
};

struct conversion {
    std::string_view from, to;
};
constexpr conversion conversions[] = {
    {"I420", "BGRA"}, {"BGRA", "I420"}, {"X010", "BGRA"},    {"I420", "NV12"},
    {"X010", "P010"}, {"I420", "UYVY"}, {"X010", "v210"},    {"X010", "Y410"},
    {"X010", "I420"}, {"I420", "BGR3"}, {"X412", "R36P"},    {"BGR3", "ARGB"},
    {"I420", "Y32F"}, {"YUY2", "I420"}, {"I420", "XYZ\x08"}, {"I420", "XYZ\x0C"}};

class measurement {
public:
    explicit measurement(const conversion& c) : from_(c.from), to_(c.to), copy_(c.to) {}

    void convert(bool plain) {
        pixel_converter_c converter({});
        add(times_[plain], [&] {
            if (converter.run(to_.frame, from_.frame, {.plain_rows = plain}) != conversion_result::done)
                throw std::runtime_error("no conversion");
        });
    }
    // The result, as the least that any conversion could take.
    void copy() {
        add(copy_times_, [&] { copy_.copy_samples_of(to_); });
    }
    double milliseconds(bool plain) const { return median(times_[plain]); }
    double milliseconds_to_copy() const { return median(copy_times_); }

private:
    template <class Action> static void add(std::vector<double>& times, Action action) {
        constexpr int pictures = 10;
        action(); // makes the plan
        const double start = thread_time();
        for (int i = 0; i < pictures; ++i) action();
        times.push_back(1000 * (thread_time() - start) / pictures);
    }

    picture from_, to_, copy_;
    std::vector<double> times_[2], copy_times_;
};

// X'Y'Z' ends in a byte with its depth.
std::string printable(std::string_view fourcc) {
    const int last = fourcc.back();
    return last < ' ' ? std::string(fourcc.substr(0, 3)) + std::to_string(last) : std::string(fourcc);
}

} // namespace

void report_conversions(const std::vector<stream>&, const report_options& options) {
    std::puts("                    ms   ms to copy as many bytes   times I420 to BGRA   ms with plain rows");
    measurement unit(conversions[0]);
    for (const conversion& conversion : conversions) {
        measurement m(conversion);
        // In turns, since the processor's speed changes.
        for (unsigned round = 0; round < 3 * options.rounds; ++round) {
            unit.convert(false);
            m.convert(false);
            m.copy();
            m.convert(true);
        }
        std::printf("%-5s to %-5s %8.2f %26.2f %20.1f %20.2f\n", printable(conversion.from).c_str(),
                    printable(conversion.to).c_str(), m.milliseconds(false), m.milliseconds_to_copy(),
                    m.milliseconds(false) / unit.milliseconds(false), m.milliseconds(true));
        std::fflush(stdout);
    }
}
