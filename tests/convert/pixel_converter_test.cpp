// Pictures in the formats that hosts name: values, sizes, threads, refusals.

#include "convert/pixel_converter.hpp"
#include "host_formats.hpp"
#include "platform/thread_pool.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>

namespace {

using samples = std::vector<int>;

uint32_t code_of(const std::string& fourcc) {
    uint32_t code = 0;
    std::memcpy(&code, fourcc.data(), 4);
    return code;
}

// A decoded picture.
picture_format decoded(uint32_t width, uint32_t height, int chroma_format, int luma_depth, int chroma_depth) {
    const subsampling_t chroma{uint8_t(chroma_format == 3 ? 1 : 2), uint8_t(chroma_format == 1 ? 2 : 1)};
    return {.layout = planar_layout(colour_model::yuv, luma_depth, chroma, chroma_depth),
            .width = width,
            .height = height};
}

// Planes whose samples follow a rule.
class planar_picture {
public:
    using rule = std::function<int(int component, int x, int y)>;

    planar_picture(const picture_format& format, const rule& sample) : source_{format, {}, {}} {
        for (int c = 0; c < 3; ++c) {
            const subsampling_t s = format.layout.subsampling(c);
            const int width = format.width / s.x, height = format.height / s.y;
            const int size = format.layout.bits(c) > 8 ? 2 : 1;
            const int stride = (width + 3) * size;
            memory_[c].resize(stride * height);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const int value = sample(c, x, y);
                    std::memcpy(&memory_[c][y * stride + x * size], &value, size);
                }
            source_.planes[c] = memory_[c].data();
            source_.strides[c] = stride;
        }
    }
    operator const frame_descriptor&() const { return source_; }

    samples first_colour() const {
        samples colour(3);
        for (int c = 0; c < 3; ++c)
            std::memcpy(&colour[c], memory_[c].data(), source_.format.layout.bits(c) > 8 ? 2 : 1);
        return colour;
    }

private:
    std::array<std::vector<uint8_t>, 3> memory_;
    frame_descriptor source_;
};

// A host's buffers at odd addresses, with room behind each row that has to stay as it is.
class host_picture {
public:
    host_picture(const host_format& format, int width, int height) : format_(format) {
        record.width = width;
        record.height = height;
        record.fourcc = code_of(format.fourcc);
        for (size_t p = 0; p < format.planes.size(); ++p) {
            const int stride = format.row_bytes(p, width) + gap;
            memory[p].assign(1 + stride * (height / format.planes[p].rows), untouched);
            record.planes[p] = memory[p].data() + 1;
            record.strides[p] = stride;
        }
    }

    bool is_untouched() const {
        return std::all_of(memory.begin(), memory.end(), [](const auto& plane) {
            return std::all_of(plane.begin(), plane.end(), [](uint8_t byte) { return byte == untouched; });
        });
    }
    bool gaps_are_untouched() const {
        for (size_t p = 0; p < format_.planes.size(); ++p)
            for (size_t end = 1 + record.strides[p]; end <= memory[p].size(); end += record.strides[p])
                if (std::any_of(&memory[p][end - gap], memory[p].data() + end,
                                [](uint8_t byte) { return byte != untouched; }))
                    return false;
        return true;
    }

    // In steps of 8 bits.
    double component(int c, int group = 0, int row = 0) const {
        const component_place& place = format_.components[c];
        const uint8_t* bytes = record.planes[place.plane] +
                               row * static_cast<int>(record.strides[place.plane]) +
                               group * format_.planes[place.plane].bytes + place.byte;
        uint32_t word = 0;
        std::memcpy(&word, bytes, place.bytes);
        if (place.bits == 32) return std::bit_cast<float>(word) * 255 + (c && !format_.rgb ? 128 : 0);
        return (word >> place.shift & ((1u << place.bits) - 1)) * std::exp2(8 - place.bits);
    }

    samples bytes(int count, int plane = 0) const {
        return {record.planes[plane], record.planes[plane] + count};
    }

    frame_record record{};
    std::array<std::vector<uint8_t>, 3> memory;

private:
    static constexpr int gap = 5;
    static constexpr uint8_t untouched = 0xA5;
    const host_format format_;
};

// With the levels and colours of the source.
conversion_result run(pixel_converter_c& converter, const host_picture& out, const frame_descriptor& source,
                      const conversion_options& options = {}) {
    frame_descriptor destination;
    if (!describe_frame(out.record, destination)) return conversion_result::refused;
    destination.format.full_range = source.format.full_range;
    destination.format.colour = source.format.colour;
    return converter.run(destination, source, options);
}
conversion_result run(const host_picture& out, const frame_descriptor& source) {
    pixel_converter_c converter({});
    return run(converter, out, source);
}

const host_format& format_of(const std::string& fourcc) {
    static const std::vector<host_format> formats = host_formats();
    return *std::find_if(formats.begin(), formats.end(), [&](const auto& f) { return f.fourcc == fourcc; });
}

samples first_bytes(const std::string& fourcc, const planar_picture& picture, int count, int plane = 0) {
    const picture_format& source = static_cast<const frame_descriptor&>(picture).format;
    host_picture host(format_of(fourcc), source.width, source.height);
    EXPECT_EQ(run(host, picture), conversion_result::done) << fourcc;
    return host.bytes(count, plane);
}

picture_format full_range(uint32_t width, uint32_t height, uint8_t chroma_format, uint8_t depth = 8) {
    return decoded(width, height, chroma_format, depth, depth);
}

TEST(PixelConverter, PacksKnownColours) {
    const planar_picture colour(full_range(4, 4, 3), [](int c, int, int) {
        return samples{128, 100, 160}[c];
    });
    EXPECT_EQ(first_bytes("BGRA", colour, 4), (samples{0x4C, 0x76, 0xB2, 0xFF}));
    EXPECT_EQ(first_bytes("ARGB", colour, 4), (samples{0xFF, 0xB2, 0x76, 0x4C}));
    EXPECT_EQ(first_bytes("RGBA", colour, 4), (samples{0xB2, 0x76, 0x4C, 0x00}));
    EXPECT_EQ(first_bytes("BGR4", colour, 4), (samples{0x4C, 0x76, 0xB2, 0x00}));
    EXPECT_EQ(first_bytes("R565", colour, 2), (samples{0xA9, 0xB3}));
    EXPECT_EQ(first_bytes("AYUV", colour, 4), (samples{255, 128, 100, 160}));
    EXPECT_EQ(first_bytes("VUYA", colour, 4), (samples{160, 100, 128, 255}));

    const planar_picture pair(full_range(2, 2, 2), [](int c, int x, int) {
        return samples{10 + 10 * x, 100, 200}[c];
    });
    EXPECT_EQ(first_bytes("UYVY", pair, 4), (samples{0x64, 0x0A, 0xC8, 0x14}));
    EXPECT_EQ(first_bytes("YUY2", pair, 4), (samples{0x0A, 0x64, 0x14, 0xC8}));
    EXPECT_EQ(first_bytes("YVYU", pair, 4), (samples{0x0A, 0xC8, 0x14, 0x64}));
    EXPECT_EQ(first_bytes("VYUY", pair, 4), (samples{0xC8, 0x0A, 0x64, 0x14}));

    const planar_picture eight(full_range(8, 2, 2), [](int c, int x, int) {
        return samples{8 + 8 * x, 100, 200}[c];
    });
    EXPECT_EQ(first_bytes("Y41P", eight, 12), (samples{100, 8, 200, 16, 100, 24, 200, 32, 40, 48, 56, 64}));
    // V, U and four luma samples from the lowest bit up.
    const int cljr = 200 / 4 | 100 / 4 << 6 | 1 << 12 | 2 << 17 | 3 << 22 | 4 << 27;
    EXPECT_EQ(first_bytes("CLJR", eight, 4),
              (samples{cljr & 255, cljr >> 8 & 255, cljr >> 16 & 255, cljr >> 24 & 255}));

    const planar_picture deep(full_range(4, 2, 2, 10), [](int c, int x, int) {
        return c == 0 ? 10 + 10 * x : c == 1 ? 500 + x : 900 + x;
    });
    EXPECT_EQ(first_bytes("Y210", deep, 8), (samples{0x80, 0x02, 0x00, 0x7D, 0x00, 0x05, 0x00, 0xE1}));
    // A group of v210 holds six columns; those that the picture lacks are zero.
    const auto word = [](int a, int b, int c) { return a | b << 10 | c << 20; };
    const int v210[]{word(500, 10, 900), word(20, 501, 30), word(901, 40, 0), 0};
    samples expected(16);
    for (int i = 0; i < 16; ++i) expected[i] = v210[i / 4] >> i % 4 * 8 & 255;
    EXPECT_EQ(first_bytes("v210", deep, 16), expected);
}

TEST(PixelConverter, KeepsLimitedLevels) {
    picture_format format = full_range(4, 2, 1);
    format.full_range = false;
    const planar_picture greys(format, [](int c, int x, int) {
        return c ? 128 : samples{16, 235, 255, 0}[x];
    });
    EXPECT_EQ(first_bytes("BGR3", greys, 12),
              (samples{16, 16, 16, 235, 235, 235, 235, 235, 235, 16, 16, 16}));
    EXPECT_EQ(first_bytes("GRAY", greys, 4), (samples{16, 235, 255, 0}));

    // Grey has no colour, however many bits chroma has.
    for (const int depth : {8, 9, 10, 11, 12, 14}) {
        format.layout = decoded(4, 2, 1, 13, depth).layout;
        const planar_picture grey(format, [&](int c, int, int) { return c ? 1 << (depth - 1) : 100 << 5; });
        const samples pixel = first_bytes("BGR3", grey, 3);
        EXPECT_TRUE(pixel[0] == pixel[1] && pixel[1] == pixel[2]) << depth;
    }
}

TEST(PixelConverter, RoundsDepths) {
    const planar_picture ten(full_range(4, 2, 1, 10), [](int, int x, int) {
        return samples{2, 3, 515, 1023}[x];
    });
    EXPECT_EQ(first_bytes("I420", ten, 4), (samples{0, 1, 129, 255}));
    EXPECT_EQ(first_bytes("P010", ten, 8), (samples{0x80, 0, 0xC0, 0, 0xC0, 0x80, 0xC0, 0xFF}));
    const planar_picture nine(full_range(4, 2, 1, 9), [](int, int x, int) {
        return samples{1, 2, 3, 511}[x];
    });
    EXPECT_EQ(first_bytes("I420", nine, 4), (samples{0, 1, 1, 255}));
}

TEST(PixelConverter, InterpolatesChromaUpwards) {
    const samples expected{100, 97, 92, 120, 180, 208, 203, 200};
    const planar_picture columns(full_range(8, 8, 1), [](int, int x, int) { return x < 2 ? 100 : 200; });
    EXPECT_EQ(first_bytes("I444", columns, 8, 1), expected);

    const planar_picture rows(full_range(8, 8, 1), [](int, int, int y) { return y < 2 ? 100 : 200; });
    host_picture host(format_of("I422"), 8, 8);
    ASSERT_EQ(run(host, rows), conversion_result::done);
    for (int y = 0; y < 8; ++y) EXPECT_EQ(host.component(2, 1, y), expected[y]) << y;
}

// Whatever numbers a depth is computed in, results beyond the range end at it.
TEST(PixelConverter, ClipsOvershootsOfEveryDepth) {
    const double expected[]{0, 0, 0, 51, 204, 255, 255, 255};
    for (const char* fourcc : {"I444", "X409", "X414", "X416"}) {
        const host_format& format = format_of(fourcc);
        const int depth = std::min(format.components[0].bits, 14), white = (1 << depth) - 1;
        const planar_picture step(full_range(8, 2, 1, uint8_t(depth)),
                                  [&](int, int x, int) { return x < 2 ? 0 : white; });
        host_picture host(format, 8, 2);
        ASSERT_EQ(run(host, step), conversion_result::done);
        for (int x = 0; x < 8; ++x) EXPECT_NEAR(host.component(1, x), expected[x], 1.5) << fourcc << " " << x;
    }
}

// The cubic passes straight lines on, so that enlarging shows where samples are taken to lie.
TEST(PixelConverter, EnlargesAroundTheCentreOfSamples) {
    constexpr int width = 40, height = 24;
    struct {
        int width, height;
    } sizes[]{{60, 24}, {80, 48}, {160, 31}, {41, 100}, {40, 25}};
    for (const int depth : {8, 10})
        for (const auto& size : sizes) {
            const double unit = std::exp2(depth - 8);
            const planar_picture ramp(full_range(width, height, 3, depth), [&](int, int x, int y) {
                return static_cast<int>((40 + 3 * x + 2 * y) * unit);
            });
            host_picture host(format_of(depth == 8 ? "I444" : "X410"), size.width, size.height);
            ASSERT_EQ(run(host, ramp), conversion_result::done);
            const auto place = [](int at, int from, int to) { return (at + 0.5) * from / to - 0.5; };
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x) {
                    const double column = place(x, width, size.width), row = place(y, height, size.height);
                    if (column < 1 || column > width - 2 || row < 1 || row > height - 2) continue;
                    for (int c = 0; c < 3; ++c)
                        ASSERT_NEAR(host.component(c, x, y), 40 + 3 * column + 2 * row, 1.25)
                            << size.width << "x" << size.height << " at " << x << "," << y << " depth "
                            << depth;
                }
        }
}

TEST(PixelConverter, EnlargesASingleSampleToEveryFormat) {
    const auto colour = [](int c, int, int) { return samples{50, 100, 200}[c]; };
    const planar_picture dot(full_range(1, 1, 3), colour), flat(full_range(48, 8, 3), colour);
    for (const host_format& format : host_formats()) {
        host_picture enlarged(format, 48, 8), same(format, 48, 8);
        ASSERT_EQ(run(enlarged, dot), conversion_result::done);
        ASSERT_EQ(run(same, flat), conversion_result::done);
        EXPECT_TRUE(enlarged.memory == same.memory) << format.fourcc;
    }
}

// From every kind of decoded picture into every format: flat colours, by the plain formula.
void check_colour(const std::array<double, 3>& colour) {
    constexpr int width = 48, height = 8;      // whole groups of every format
    constexpr double kr = 0.2627, kb = 0.0593; // matrix_code 4
    const double r = colour[0] + 2 * (1 - kr) * (colour[2] - 128),
                 b = colour[0] + 2 * (1 - kb) * (colour[1] - 128),
                 g = (colour[0] - kr * r - kb * b) / (1 - kr - kb);

    for (const host_format& format : host_formats())
        for (int luma_depth = 8; luma_depth <= 14; ++luma_depth)
            for (const int chroma_depth : {8, luma_depth, 14})
                for (uint8_t chroma_format = 1; chroma_format <= 3; ++chroma_format) {
                    SCOPED_TRACE(format.fourcc + " from depths " + std::to_string(luma_depth) + " and " +
                                 std::to_string(chroma_depth) + ", chroma format " +
                                 std::to_string(chroma_format));
                    picture_format source = decoded(width, height, chroma_format, luma_depth, chroma_depth);
                    source.colour.matrix_code = 4;
                    const planar_picture picture(source, [&](int c, int, int) {
                        return static_cast<int>(colour[c] * std::exp2((c ? chroma_depth : luma_depth) - 8));
                    });
                    host_picture host(format, width, height);
                    ASSERT_EQ(run(host, picture), conversion_result::done);
                    ASSERT_TRUE(host.gaps_are_untouched());

                    for (size_t c = 0; c < format.components.size(); ++c) {
                        const double expected = format.rgb ? std::clamp(c == 0   ? r
                                                                        : c == 1 ? g
                                                                                 : b,
                                                                        0.0, 255.0)
                                                           : colour[c];
                        // Few bits are the upper ones.
                        const double lost = std::exp2(8 - format.components[c].bits) - 1;
                        ASSERT_NEAR(host.component(c) + lost / 2, expected, 3 + std::max(lost, 0.0) / 2) << c;
                    }
                    for (size_t p = 0; p < format.planes.size(); ++p) {
                        const int group = format.planes[p].bytes, row = format.row_bytes(p, width);
                        for (int y = 0; y < height / format.planes[p].rows; ++y) {
                            const uint8_t* first = host.record.planes[p];
                            const uint8_t* bytes = first + y * host.record.strides[p];
                            ASSERT_TRUE(std::equal(bytes, bytes + group, first)) << "row " << y;
                            ASSERT_TRUE(std::equal(bytes + group, bytes + row, bytes)) << "row " << y;
                        }
                    }
                }
}

TEST(PixelConverter, AgreesWithTheFormulaForEveryFormat) {
    // Y, Cb, Cr in steps of 8 bits; the last two are far outside of RGB.
    check_colour({101.5, 85.25, 170.75});
    check_colour({255, 0, 255});
    check_colour({0, 255, 0});
}

// Options, levels and sizes, told by the first samples of a row or a column.
TEST(PixelConverter, DoesWhatItsOptionsSay) {
    constexpr bool down = true, limited = false, full = true;
    const auto all = [](const samples& values, bool vertical = false) {
        return [=](int, int x, int y) { return values[(vertical ? y : x) % values.size()]; };
    };
    const auto luma = [&](const samples& values, bool vertical = false) {
        return [=](int c, int x, int y) { return c ? 128 : all(values, vertical)(c, x, y); };
    };
    const auto step = [](int at) { return at < 4 ? 100 : 200; };
    const samples dots{100, 200}, ramp{0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150};
    const struct {
        const char* what;
        planar_picture::rule source; // I444, 16x16
        const char* format;
        samples expected;
        conversion_options options{};
        int component = 0;
        bool in_column = false;
        bool from = full, to = full;
        int width = 16, height = 16;
    } cases[]{
        {"levels to full range", luma({16, 126, 235, 0}), "I420", {0, 128, 255, 0}, {}, 0, !down, limited},
        {"and back", luma({0, 255}), "I420", {16, 235}, {}, 0, !down, full, limited},
        {"half the width",
         [=](int, int x, int) { return step(x); },
         "I444",
         {100, 94, 206, 200},
         {},
         1,
         !down,
         full,
         full,
         8},
        {"half the height",
         [=](int, int, int y) { return step(y); },
         "I444",
         {100, 94, 206, 200},
         {},
         0,
         down,
         full,
         full,
         16,
         8},
        {"half the chroma", [=](int, int x, int) { return step(x); }, "I422", {100, 94, 206, 200}, {}, 1},
        {"averages", all({10, 21, 30, 41}), "I422", {16, 36}, {.filter_mode = 1}, 2},
        {"nearest samples", all({10, 21, 30, 41}), "I422", {10, 30}, {.filter_mode = 2}, 1},
        {"smoothing", all(dots, down), "I444", {125, 150, 150}, {.vertical_chroma_mode = 1}, 0, down},
        {"first field", all(dots, down), "I444", samples(16, 100), {.vertical_chroma_mode = 2}, 2, down},
        {"second field", all(dots, down), "I444", samples(16, 200), {.vertical_chroma_mode = 3}, 0, down},
        {"brightness", luma({100, 250, 0}), "I420", {163, 255, 63}, {.brightness = 50}},
        {"less than none", luma({100, 250, 0}), "I420", {0, 123, 0}, {.brightness = -101}},
        {"sharpness",
         [](int, int x, int y) { return x == 1 && y == 0 ? 100 : 80; },
         "GRAY",
         {75, 117, 75, 80},
         {.sharpness = 100}},
        {"swapped fields", luma(ramp, down), "I420", {10, 0, 30, 20}, {.field_swap = true}, 0, down},
        {"upside down", luma(ramp, down), "UYVY", {150, 140, 130}, {.flip = true}, 0, down},
    };
    for (const auto& c : cases) {
        picture_format format = full_range(16, 16, 3);
        format.full_range = c.from;
        const planar_picture source(format, c.source);
        host_picture host(format_of(c.format), c.width, c.height);
        frame_descriptor out;
        ASSERT_TRUE(describe_frame(host.record, out));
        out.format.full_range = c.to;
        pixel_converter_c converter({});
        ASSERT_EQ(converter.run(out, source, c.options), conversion_result::done) << c.what;
        for (int i = 0; i < static_cast<int>(c.expected.size()); ++i)
            EXPECT_EQ(host.component(c.component, c.in_column ? 0 : i, c.in_column ? i : 0), c.expected[i])
                << c.what << " at " << i;
    }
}

TEST(PixelConverter, ChangesColoursBetweenPlanes) {
    using enum colour_model;
    constexpr bool limited = false;
    constexpr colour_description bt601{.matrix_code = 1}, bt2020{.primaries_code = 5};
    const struct {
        colour_model from;
        int from_depth;
        samples colour;
        colour_model to;
        int to_depth;
        samples expected;
        int tolerance = 0;
        colour_description description{};
        bool full_range = true;
        conversion_options options{};
    } cases[]{
        {rgb, 8, {200, 100, 50}, xyz, 8, {153, 137, 82}},
        {rgb, 8, {0, 255, 0}, xyz, 8, {166, 217, 109}},
        {rgb, 8, {255, 255, 255}, xyz, 8, {242, 247, 247}},
        {rgb, 8, {20, 20, 20}, xyz, 8, {36, 37, 38}},
        {rgb, 8, {20, 20, 20}, xyz, 8, {28, 29, 30}, 0, {}, true, {.rgb_transfer_mode = 1}},
        {rgb, 12, {3000, 65535, 0}, xyz, 12, {3173, 3670, 1800}}, // a sample above its depth is white
        {yuv, 12, {3000, 2048, 2048}, xyz, 12, {2965, 3024, 3124}},
        {xyz, 8, {153, 137, 82}, rgb, 8, {200, 101, 50}},
        // The levels of video change before its colours.
        {yuv, 8, {16, 128, 128}, xyz, 8, {0, 0, 0}, 0, {}, limited},
        {yuv, 8, {235, 128, 128}, xyz, 8, {242, 247, 247}, 0, {}, limited},
        {yuv, 8, {117, 96, 174}, xyz, 8, {153, 137, 82}, 1, {}, limited},
        {yuv, 8, {16, 128, 128}, xyz, 12, {0, 0, 0}, 0, {}, limited},
        {yuv, 8, {235, 128, 128}, xyz, 12, {3872, 3952, 3952}, 16, {}, limited},
        {yuv, 8, {117, 96, 174}, xyz, 12, {2448, 2192, 1312}, 16, {}, limited},

        {yuv, 8, {124, 86, 182}, yuv, 8, {117, 91, 180}, 0, bt601},
        {yuv, 10, {496, 344, 728}, yuv, 10, {470, 366, 721}, 1, bt601},
        {rgb, 8, {100, 100, 100}, rgb, 8, {100, 100, 100}, 0, bt2020},
        {rgb, 8, {150, 100, 100}, rgb, 8, {183, 94, 99}, 0, bt2020},
    };
    for (const auto& c : cases) {
        const auto format = [&](colour_model model, int depth) {
            return picture_format{.layout = planar_layout(model, uint8_t(depth)),
                                  .width = 2,
                                  .height = 2,
                                  .full_range = c.full_range};
        };
        picture_format source = format(c.from, c.from_depth);
        source.colour = c.description;
        const planar_picture in(source, [&](int component, int, int) { return c.colour[component]; });
        const planar_picture out(format(c.to, c.to_depth), [](int, int, int) { return 1; });
        pixel_converter_c converter({});
        ASSERT_EQ(converter.run(out, in, c.options), conversion_result::done);
        const samples made = out.first_colour();
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(made[i], c.expected[i], c.tolerance)
                << "component " << i << " of " << testing::PrintToString(c.colour) << " as "
                << testing::PrintToString(c.expected);
    }
}

TEST(PixelConverter, DrawsBlackBorders) {
    const planar_picture colour(full_range(24, 8, 1), [](int c, int, int) {
        return samples{90, 100, 200}[c];
    });
    const planar_picture black(full_range(96, 20, 1), [](int c, int, int) { return c ? 128 : 0; });
    const conversion_options borders{
        .border_left = 48, .border_top = 4, .border_right = 24, .border_bottom = 8};
    pixel_converter_c converter({});
    for (const host_format& format : host_formats()) {
        host_picture drawn(format, 96, 20), inner(format, 24, 8), expected(format, 96, 20);
        ASSERT_EQ(run(converter, drawn, colour, borders), conversion_result::done) << format.fourcc;
        ASSERT_EQ(run(converter, inner, colour), conversion_result::done) << format.fourcc;
        ASSERT_EQ(run(converter, expected, black), conversion_result::done) << format.fourcc;
        for (size_t p = 0; p < format.planes.size(); ++p)
            for (int y = 0; y < 8 / format.planes[p].rows; ++y)
                std::copy_n(inner.record.planes[p] + y * inner.record.strides[p], format.row_bytes(p, 24),
                            expected.record.planes[p] + format.row_bytes(p, 48) +
                                (y + 4 / format.planes[p].rows) * expected.record.strides[p]);
        EXPECT_TRUE(drawn.memory == expected.memory) << format.fourcc;
    }
}

// One converter that gets different pictures, buffers, formats and sizes in turn, on eight threads, against a
// new one for each picture on one thread.
TEST(PixelConverter, DependsOnNothingButThePicture) {
    SharedThreadPool pool({}, true, 7, 512, 7);
    const conversion_options eight_threads{.thread_count = 8, .thread_pool = &pool};
    pixel_converter_c kept({});
    std::mt19937 random(1);
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
    const std::vector<host_format> formats = host_formats();

    struct {
        int width, height;
    } sizes[]{{48, 8}, {96, 64}, {176, 100}, {352, 48}};
    for (int turn = 0; turn < 400; ++turn) {
        const auto& size = sizes[pick(0, 3)];
        picture_format source = decoded(size.width, size.height, pick(1, 3), pick(8, 12), pick(8, 12));
        source.full_range = pick(0, 1) == 1;
        const host_format& format = formats[pick(0, static_cast<int>(formats.size()) - 1)];
        const int width = size.width + 4 * std::max(pick(-20, 20), 0);
        const int height = size.height + 4 * std::max(pick(-20, 20), 0);

        for (int repetition = 0; repetition < 2; ++repetition) {
            const planar_picture picture(
                source, [&](int c, int, int) { return pick(0, (1 << source.layout.bits(c)) - 1); });
            host_picture many(format, width, height), one(format, width, height);
            ASSERT_EQ(run(kept, many, picture, eight_threads), conversion_result::done) << format.fourcc;
            ASSERT_EQ(run(one, picture), conversion_result::done);
            ASSERT_TRUE(many.memory == one.memory)
                << format.fourcc << " " << width << "x" << height << " turn " << turn;
            ASSERT_TRUE(many.gaps_are_untouched()) << format.fourcc;
        }
    }
}

// The pool may have other things to do, and come to the slices when the picture is long done.
TEST(PixelConverter, DoesNotWaitForABusyPool) {
    struct {
        event_t started{true}, release{true};
    } work;
    const planar_picture picture(full_range(64, 64, 1), [](int, int x, int y) { return x + y; });
    const host_format& format = format_of("BGRA");
    host_picture first(format, 64, 64), second(format, 64, 64), alone(format, 64, 64);
    pixel_converter_c converter({});
    SharedThreadPool pool({}, true, 1, 512, 1);
    pool_task_t task;
    task.argument = &work;
    task.function = [](void* argument) {
        auto* w = static_cast<decltype(work)*>(argument);
        w->started.set();
        w->release.wait();
    };
    pool.submit(task);
    work.started.wait();
    const conversion_options options{.thread_count = 8, .thread_pool = &pool};
    EXPECT_EQ(run(converter, first, picture, options), conversion_result::done);
    work.release.set();
    EXPECT_EQ(run(converter, second, picture, options), conversion_result::done);
    EXPECT_EQ(run(alone, picture), conversion_result::done);
    EXPECT_EQ(first.memory, alone.memory);
    EXPECT_EQ(second.memory, alone.memory);
}

int allocations_left, blocks_out;

TEST(PixelConverter, CanGoOnWhenMemoryWasShort) {
    const allocator_pair memory{[](size_t size) -> void* {
                                    if (allocations_left-- <= 0) return nullptr;
                                    ++blocks_out;
                                    return std::malloc(size);
                                },
                                [](void* block) {
                                    blocks_out -= block != nullptr;
                                    std::free(block);
                                }};
    const planar_picture picture(full_range(16, 16, 1, 10), [](int, int, int) { return 50; });
    bool done = false;
    for (int n = 0; !done; ++n) {
        pixel_converter_c converter(memory);
        host_picture host(format_of("BGRA"), 32, 24);
        allocations_left = n;
        const conversion_result result = run(converter, host, picture, {.thread_count = 2});
        done = result == conversion_result::done;
        if (done) continue;
        ASSERT_EQ(result, conversion_result::out_of_memory);
        EXPECT_TRUE(host.is_untouched());
        allocations_left = 1000;
        EXPECT_EQ(run(converter, host, picture, {.thread_count = 2}), conversion_result::done);
    }
    EXPECT_EQ(blocks_out, 0);
}

// Rows may begin at the bottom: the stride is then below 0.
TEST(PixelConverter, WritesBottomUp) {
    const planar_picture picture(full_range(4, 4, 1), [](int, int, int y) { return y; });
    host_picture host(format_of("GRAY"), 4, 4);
    host.record.planes[0] += 3 * host.record.strides[0];
    host.record.strides[0] = -host.record.strides[0];
    ASSERT_EQ(run(host, picture), conversion_result::done);
    for (int y = 0; y < 4; ++y) EXPECT_EQ(host.component(0, 0, y), y);
}

TEST(PixelConverter, RefusesWhatItCannotFill) {
    const planar_picture picture(full_range(16, 16, 1), [](int, int, int) { return 50; });
    struct {
        const char* why;
        const char* format;
        void (*spoil)(frame_record&);
    } cases[]{
        {"unknown", "I420", [](frame_record& r) { r.fourcc = code_of("ABCD"); }},
        {"wrong case", "YUY2", [](frame_record& r) { r.fourcc = code_of("yuy2"); }},
        {"missing plane", "I420", [](frame_record& r) { r.planes[2] = nullptr; }},
        {"missing second plane", "NV12", [](frame_record& r) { r.planes[1] = nullptr; }},
        {"short stride", "BGRA", [](frame_record& r) { r.strides[0] = 4 * 16 - 1; }},
        {"short chroma stride", "NV12", [](frame_record& r) { r.strides[1] = 15; }},
        {"short stride of a begun group", "v210", [](frame_record& r) { r.strides[0] = 47; }},
        {"no width", "BGRA", [](frame_record& r) { r.width = 0; }},
        {"no height", "BGRA", [](frame_record& r) { r.height = 0; }},
        {"too wide", "GRAY", [](frame_record& r) { r.width = r.strides[0] = 0x7FFFFFFE; }},
        {"half a pair", "UYVY", [](frame_record& r) { r.width = 15; }},
        {"half a chroma row", "I420", [](frame_record& r) { r.height = 15; }},
    };
    pixel_converter_c converter({});
    for (const auto& c : cases) {
        host_picture host(format_of(c.format), 16, 16);
        const frame_record good = host.record;
        c.spoil(host.record);
        EXPECT_EQ(run(converter, host, picture), conversion_result::refused) << c.why;
        EXPECT_TRUE(host.is_untouched()) << c.why;
        host.record = good;
        EXPECT_EQ(run(converter, host, picture), conversion_result::done) << c.why;
    }
}

} // namespace
