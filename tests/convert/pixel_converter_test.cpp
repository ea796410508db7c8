// Pictures in the formats that hosts name: values, sizes, threads, refusals.

#include "convert/pixel_converter.hpp"
#include "host_formats.hpp"
#include "platform/thread_pool.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cfenv>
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
    bool has_samples_of(const planar_picture& other) const { return memory_ == other.memory_; }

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
        if (format.name.size() == 4) record.fourcc = code_of(format.name);
        for (size_t p = 0; p < format.planes.size(); ++p) {
            const int stride = format.row_bytes(p, width) + gap;
            memory[p].assign(1 + stride * (height / format.planes[p].rows), untouched);
            record.planes[p] = memory[p].data() + 1;
            record.strides[p] = stride;
        }
    }

    // With all that a source may hold: samples in the lower bits of a word have their depth, and real numbers
    // may be anything.
    void fill(std::mt19937& random) {
        const component_place& place = format_.components[0];
        const uint32_t word = (1u << place.bits % 32) - 1;
        const uint32_t mask = place.bytes == 2 && place.shift == 0 ? word << 16 | word : ~0u;
        for (size_t p = 0; p < format_.planes.size(); ++p)
            for (uint32_t y = 0; y < record.height / format_.planes[p].rows; ++y) {
                uint8_t* row = record.planes[p] + y * record.strides[p];
                const int size = format_.row_bytes(p, static_cast<int>(record.width));
                for (int i = 0; i < size; i += 4) {
                    uint32_t value = random() & mask;
                    if (place.bits == 32 && random() % 8)
                        value = std::bit_cast<uint32_t>(static_cast<float>(value) / 3e9f - 0.2f);
                    std::memcpy(row + i, &value, std::min(4, size - i));
                }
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
        if (place.big_endian) word = __builtin_bswap32(word) >> (32 - 8 * place.bytes);
        if (place.bits == 32)
            return std::bit_cast<float>(word) * 255 + (c && format_.model == colour_model::yuv ? 128 : 0);
        return (word >> place.shift & ((1u << place.bits) - 1)) * std::exp2(8 - place.bits);
    }

    frame_descriptor describe() const {
        frame_descriptor frame;
        if (format_.name.size() == 4) {
            EXPECT_TRUE(describe_frame(record, frame)) << format_.name;
            return frame;
        }
        frame.format = {
            .layout = find_format(format_.name)->layout, .width = record.width, .height = record.height};
        frame.planes = {record.planes[0]};
        frame.strides = {record.strides[0]};
        return frame;
    }

    // The first bytes of the planes: a group of each, or more of the only one.
    samples groups(size_t count) const {
        samples result;
        for (size_t p = 0; p < format_.planes.size(); ++p) {
            const size_t size = format_.planes.size() == 1 ? count : format_.planes[p].bytes;
            result.insert(result.end(), record.planes[p], record.planes[p] + size);
        }
        return result;
    }
    // Fills the picture with such groups.
    void repeat(const samples& groups) {
        auto group = groups.begin();
        for (size_t p = 0; p < format_.planes.size(); group += format_.planes[p++].bytes)
            for (uint32_t y = 0; y < record.height / format_.planes[p].rows; ++y)
                for (int i = 0; i < format_.row_bytes(p, static_cast<int>(record.width)); ++i)
                    record.planes[p][y * record.strides[p] + i] =
                        static_cast<uint8_t>(group[i % format_.planes[p].bytes]);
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
    frame_descriptor destination = out.describe();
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
    return *std::find_if(formats.begin(), formats.end(), [&](const auto& f) { return f.name == fourcc; });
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

// One group of pixels in each plane after the other, as it lies in memory.
TEST(PixelConverter, ConvertsKnownBytes) {
    const struct {
        const char* from;
        samples source;
        const char* to;
        samples expected;
        int tolerance = 0;
        conversion_options options{};
        int width = 8;
    } cases[]{
        {"BGRA", {0x32, 0x64, 0xC8, 7}, "I444", {118, 91, 180}, 1},
        {"BGRA", {0x32, 0x64, 0xC8, 7}, "I444", {118, 92, 180}, 1, {.use_float = true}},
        {"BGRA", {0x32, 0x64, 0xC8, 7}, "VUYA", {0xB4, 0x5B, 0x76, 7}},
        {"BGRA", {0x32, 0x64, 0xC8, 7}, "NV12", {0x76, 0x5B, 0xB4}},
        {"BGRA", {200, 100, 50, 7}, "R565", {0x39, 0x33}},
        {"BGRA", {200, 100, 50, 7}, "RGBA", {50, 100, 200, 0}},
        {"RGBA", {50, 100, 200, 7}, "BGRA", {200, 100, 50, 255}},
        {"ARGB", {7, 50, 100, 200}, "BGRA", {200, 100, 50, 7}},
        {"R565", {0x39, 0x33}, "BGR3", {0xC8, 0x64, 0x30}},
        {"R555", {0xFF, 0x7F}, "BGR3", {248, 248, 248}},
        {"R48P", {0xC8, 0xC8, 0x64, 0x64, 0x32, 0x32}, "X416", {0x1C, 0x76, 0x67, 0x5B, 0x7F, 0xB4}, 1},
        {"R30P", {0xFF, 3, 0, 0, 0, 0}, "rgb30le", {0xFF, 0x0F, 0, 0}},
        {"R30P", {0xFF, 3, 0, 0, 0, 0}, "bgr30le", {3, 0, 0xC0, 0xFF}},
        {"R30P", {0xFF, 3, 0, 0, 0, 0}, "rgb30be", {0, 0, 0x0F, 0xFC}},
        {"R48P", {1, 2, 3, 4, 5, 6}, "argb64be", {0xFF, 0xFF, 2, 1, 4, 3, 6, 5}},
        {"AYUV", {7, 0x64, 0x80, 0x80}, "ARGB", {7, 0x64, 0x64, 0x64}},
        {"AYUV", {7, 0x64, 0x80, 0x80}, "ARGB", {0xFF, 0x64, 0x64, 0x64}, 0, {}, 16}, // at another size
        {"AYUV", {7, 0x64, 0x80, 0x80}, "VUYA", {0x80, 0x80, 0x64, 7}},
        {"GRAY", {10}, "I420", {10, 128, 128}},
        {" Y10", {10, 0}, "X410", {10, 0, 0, 2, 0, 2}},
        {" Y16", {10, 0}, "P016", {10, 0, 0, 0x80, 0, 0x80}},
        {"CLJR", {0x20, 0x18, 0xC4, 0x28}, "GRAY", {8, 16, 24, 40}},
        {"XYZ\x08", {153, 137, 82}, "I444", {181, 91, 180}, 1, {.brightness = 50}},
        // Floats: V, U, Y of 0.5 and alpha; B, G of 0.6 steps, R and alpha.
        {"Y32F",
         {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x3F, 0, 0, 0, 0},
         "B32F",
         {0, 0, 0, 0x3F, 0, 0, 0, 0x3F, 0, 0, 0, 0x3F, 0, 0, 0x80, 0x3F}},
        {"B32F", {0, 0, 0, 0, 0, 0, 0x20, 0x3B, 0, 0, 0, 0, 0, 0, 0, 0}, "I444", {1, 128, 128}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.from + std::string(" to ") + c.to);
        host_picture source(format_of(c.from), 8, 4), host(format_of(c.to), c.width, 4);
        source.repeat(c.source);
        pixel_converter_c converter({});
        ASSERT_EQ(converter.run(host.describe(), source.describe(), c.options), conversion_result::done);
        const samples made = host.groups(c.expected.size());
        for (size_t i = 0; i < c.expected.size(); ++i) EXPECT_NEAR(made[i], c.expected[i], c.tolerance) << i;
    }
}

TEST(PixelConverter, ReadsBackWhatItPacked) {
    std::mt19937 random(1);
    for (const host_format& format : host_formats()) {
        const format_layout& packed = find_format(format.name)->layout;
        const bool loses_bits = format.components[0].bits < packed.depth;
        if (packed.packing == packing_t::planar || loses_bits) continue;
        picture_format planes{
            .layout = planar_layout(packed.model, packed.depth, packed.chroma), .width = 48, .height = 8};
        planes.layout.luma = packed.luma;
        planes.layout.planes[0].pixels = packed.luma.x;

        // Y32F knows no chroma below 1.
        const planar_picture original(
            planes, [&](int, int, int) { return std::max<int>(random() >> (32 - packed.depth), 1); });
        const planar_picture back(planes, [](int, int, int) { return 0; });
        host_picture host(format, 48, 8);
        pixel_converter_c converter({});
        frame_descriptor between = host.describe();
        between.format.full_range = true;
        ASSERT_EQ(converter.run(between, original), conversion_result::done) << format.name;
        ASSERT_EQ(converter.run(back, between), conversion_result::done) << format.name;
        EXPECT_TRUE(back.has_samples_of(original)) << format.name;
    }
}

TEST(PixelConverter, LeavesSamplesAsTheyAreWhereTheirColoursMeanTheSame) {
    picture_format format = full_range(16, 16, 1);
    const planar_picture copy(format, [](int, int, int) { return 0; });
    format.colour = {.matrix_code = 5, .kr = 0.3f}; // BT.709, whose weights are known
    const planar_picture picture(format, [](int, int x, int y) { return x * y; });
    ASSERT_EQ(pixel_converter_c({}).run(copy, picture), conversion_result::done);
    EXPECT_TRUE(copy.has_samples_of(picture));
}

// Rounded to 8 bits on the way, dark colours would come back as others.
TEST(PixelConverter, KeepsLightAsRealNumbers) {
    const samples dark{13, 10, 22};
    for (const char* real : {"B32F", "Y32F"})
        for (const char* fourcc : {"XYZ\x08", "PXY\x08"}) {
            host_picture source(format_of(fourcc), 8, 4), between(format_of(real), 8, 4),
                back(format_of(fourcc), 8, 4);
            source.repeat(dark);
            ASSERT_EQ(run(between, source.describe()), conversion_result::done);
            ASSERT_EQ(run(back, between.describe()), conversion_result::done);
            EXPECT_EQ(back.groups(3), dark) << fourcc << " by way of " << real;
        }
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

    // Where samples lie matters to all filters but those of one or two taps.
    const struct {
        uint32_t filter_mode;
        samples expected;
    } cases[]{{0, {100, 100, 100, 94, 100, 150, 200, 206}}, {2, {100, 100, 100, 100, 200, 200, 200, 200}}};
    frame_descriptor source = columns;
    source.format.chroma_siting.x = 0;
    for (const auto& c : cases) {
        host_picture sited(format_of("I444"), 8, 8);
        frame_descriptor out = sited.describe();
        out.format.chroma_siting.x = -0.5f;
        pixel_converter_c converter({});
        ASSERT_EQ(converter.run(out, source, {.siting_override = true, .filter_mode = c.filter_mode}),
                  conversion_result::done);
        for (int x = 0; x < 8; ++x) EXPECT_EQ(sited.component(1, x), c.expected[x]) << x;
    }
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
        EXPECT_TRUE(enlarged.memory == same.memory) << format.name;
    }
}

using colour = std::array<double, 3>; // in steps of 8 bits

// The same colour in another model, by the plain formula.
colour in_model(colour_model from, const colour& c, colour_model to) {
    constexpr double kr = 0.2627, kb = 0.0593, kg = 1 - kr - kb; // matrix_code 4
    const auto product = [](const double(&matrix)[3][3], const colour& v) {
        colour result{};
        for (int row = 0; row < 3; ++row)
            for (int i = 0; i < 3; ++i) result[row] += matrix[row][i] * v[i];
        return result;
    };
    const auto each = [](colour v, auto curve) {
        for (double& component : v) component = 255 * curve(std::clamp(component / 255, 0.0, 1.0));
        return v;
    };
    if (from == to) return c;

    colour rgb = c;
    if (from == colour_model::yuv) {
        rgb[0] = c[0] + 2 * (1 - kr) * (c[2] - 128);
        rgb[2] = c[0] + 2 * (1 - kb) * (c[1] - 128);
        rgb[1] = (c[0] - kr * rgb[0] - kb * rgb[2]) / kg;
    } else if (from == colour_model::xyz) {
        const colour light = each(c, [](double x) { return std::pow(x, 2.6) * 52.37 / 48; });
        rgb =
            each(product({{3.2404542, -1.5371385, -0.4985314},
                          {-0.9692660, 1.8760108, 0.0415560},
                          {0.0556434, -0.2040259, 1.0572252}},
                         light),
                 [](double x) { return x <= 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055; });
    }
    rgb = each(rgb, [](double x) { return x; });
    if (to == colour_model::rgb) return rgb;
    if (to == colour_model::yuv) {
        const double y = kr * rgb[0] + kg * rgb[1] + kb * rgb[2];
        return {y, 128 + (rgb[2] - y) / (2 * (1 - kb)), 128 + (rgb[0] - y) / (2 * (1 - kr))};
    }
    const colour light =
        each(rgb, [](double x) { return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); });
    return each(product({{0.4124564, 0.3575761, 0.1804375},
                         {0.2126729, 0.7151522, 0.0721750},
                         {0.0193339, 0.1191920, 0.9503041}},
                        light),
                [](double x) { return std::pow(x * 48 / 52.37, 1 / 2.6); });
}

void check_flat_picture(const host_format& format, const host_picture& host, const colour& expected) {
    ASSERT_TRUE(host.gaps_are_untouched());
    for (size_t c = 0; c < format.components.size(); ++c) {
        // Few bits are the upper ones.
        const double lost = std::exp2(8 - format.components[c].bits) - 1;
        ASSERT_NEAR(host.component(c) + lost / 2, expected[c], 3 + std::max(lost, 0.0) / 2) << c;
    }
    for (size_t p = 0; p < format.planes.size(); ++p) {
        const int group = format.planes[p].bytes;
        const int row = format.row_bytes(p, static_cast<int>(host.record.width));
        for (uint32_t y = 0; y < host.record.height / format.planes[p].rows; ++y) {
            const uint8_t* first = host.record.planes[p];
            const uint8_t* bytes = first + y * host.record.strides[p];
            ASSERT_TRUE(std::equal(bytes, bytes + group, first)) << "row " << y;
            ASSERT_TRUE(std::equal(bytes + group, bytes + row, bytes)) << "row " << y;
        }
    }
}

constexpr int flat_width = 48, flat_height = 8; // whole groups of every format

planar_picture flat_picture(const colour& yuv, int chroma_format, int luma_depth, int chroma_depth) {
    picture_format format = decoded(flat_width, flat_height, chroma_format, luma_depth, chroma_depth);
    format.colour.matrix_code = 4;
    return {format, [&](int c, int, int) {
                return static_cast<int>(yuv[c] * std::exp2((c ? chroma_depth : luma_depth) - 8));
            }};
}

TEST(PixelConverter, AgreesWithTheFormulaForEveryDecodedPicture) {
    // Y, Cb, Cr in steps of 8 bits; the last two are far outside of RGB.
    for (const colour& yuv : {colour{101.5, 85.25, 170.75}, colour{255, 0, 255}, colour{0, 255, 0}})
        for (const host_format& format : host_formats())
            for (int luma_depth = 8; luma_depth <= 14; ++luma_depth)
                for (const int chroma_depth : {8, luma_depth, 14})
                    for (int chroma_format = 1; chroma_format <= 3; ++chroma_format) {
                        SCOPED_TRACE(format.name + " from depths " + std::to_string(luma_depth) + " and " +
                                     std::to_string(chroma_depth) + ", chroma format " +
                                     std::to_string(chroma_format));
                        host_picture host(format, flat_width, flat_height);
                        ASSERT_EQ(run(host, flat_picture(yuv, chroma_format, luma_depth, chroma_depth)),
                                  conversion_result::done);
                        check_flat_picture(format, host, in_model(colour_model::yuv, yuv, format.model));
                    }
}

TEST(PixelConverter, AgreesWithTheFormulaFromEveryFormatToEveryOther) {
    const planar_picture picture = flat_picture({101.5, 85.25, 170.75}, 3, 14, 14);
    for (const host_format& from : host_formats()) {
        host_picture source(from, flat_width, flat_height);
        ASSERT_EQ(run(source, picture), conversion_result::done) << from.name;
        frame_descriptor described = source.describe();
        described.format.colour.matrix_code = 4;
        described.format.full_range = true;
        colour held{0, 128, 128};
        for (size_t c = 0; c < from.components.size(); ++c) held[c] = source.component(c);

        for (const host_format& to : host_formats()) {
            SCOPED_TRACE(from.name + " to " + to.name);
            host_picture host(to, flat_width, flat_height);
            ASSERT_EQ(run(host, described), conversion_result::done);
            check_flat_picture(to, host, in_model(from.model, held, to.model));
        }
    }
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
        {"real numbers", luma({16, 235, 255, 0}), "Y32F", {0, 255, 255, 0}, {}, 0, !down, limited, limited},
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
        {"first of two", all({10, 21, 30, 41}), "I422", {10, 30}, {.siting_override = true}, 1},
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
        format.chroma_siting = {0, 0};
        const planar_picture source(format, c.source);
        host_picture host(format_of(c.format), c.width, c.height);
        frame_descriptor out = host.describe();
        out.format.full_range = c.to;
        out.format.chroma_siting = {0, 0};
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
        {xyz, 8, {153, 137, 82}, yuv, 8, {118, 91, 180}, 1},
        // The levels of video change before its colours, and on the way back after them.
        {yuv, 8, {16, 128, 128}, xyz, 8, {0, 0, 0}, 0, {}, limited},
        {yuv, 8, {235, 128, 128}, xyz, 8, {242, 247, 247}, 0, {}, limited},
        {yuv, 8, {117, 96, 174}, xyz, 8, {153, 137, 82}, 1, {}, limited},
        {yuv, 8, {16, 128, 128}, xyz, 12, {0, 0, 0}, 0, {}, limited},
        {yuv, 8, {235, 128, 128}, xyz, 12, {3872, 3952, 3952}, 16, {}, limited},
        {yuv, 8, {117, 96, 174}, xyz, 12, {2448, 2192, 1312}, 16, {}, limited},
        {xyz, 8, {0, 0, 0}, yuv, 8, {16, 128, 128}, 0, {}, limited},
        {xyz, 8, {153, 137, 82}, yuv, 8, {117, 96, 174}, 1, {}, limited},

        {rgb, 8, {200, 100, 50}, yuv, 8, {118, 91, 180}},
        {rgb, 8, {200, 100, 50}, yuv, 8, {118, 92, 180}, 0, {}, true, {.use_float = true}},
        {rgb, 16, {51400, 25700, 12850}, yuv, 16, {30236, 23399, 46207}, 1},
        // Factors that 16 bits can hardly hold, or not at all.
        {yuv, 8, {100, 128, 200}, rgb, 8, {228, 82, 100}, 0, {.matrix_code = 3, .kr = 0.114f, .kb = 0.078f}},
        {yuv, 8, {100, 130, 130}, rgb, 8, {102, 0, 102}, 0, {.matrix_code = 3, .kr = 0.49f, .kb = 0.49f}},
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

// Filters look at the rows above and below a part as in the whole picture, and columns beside it belong to
// it.
TEST(PixelConverter, UsesTheMarginsOfAPart) {
    const auto noise = [](int c, int x, int y) { return (x * 37 + y * 91 + c * 53) * 29 >> 3 & 255; };
    const host_format& format = format_of("BGRA");
    for (const bool progressive : {true, false})
        for (const int scale : {1, 2}) {
            picture_format planes = full_range(32, 32, 1);
            planes.progressive = progressive;
            const planar_picture whole(planes, noise);
            host_picture all(format, 32, 32 * scale), part(format, 32, 8 * scale);
            ASSERT_EQ(run(all, whole), conversion_result::done);

            frame_descriptor inner = whole;
            inner.format.width = 16;
            inner.format.height = 8;
            inner.format.margins = {.left = 8, .top = 12, .right = 8, .bottom = 12};
            for (int p = 0; p < 3; ++p)
                inner.planes[p] += p ? 4 + 6 * inner.strides[p] : 8 + 12 * inner.strides[p];
            ASSERT_EQ(run(part, inner), conversion_result::done);
            for (int y = 0; y < 8 * scale; ++y)
                EXPECT_EQ(std::memcmp(part.record.planes[0] + y * part.record.strides[0],
                                      all.record.planes[0] + (y + 12 * scale) * all.record.strides[0],
                                      32 * 4),
                          0)
                    << y << " of " << 8 * scale << (progressive ? "" : ", in fields");
        }
}

TEST(PixelConverter, KeepsFieldsApart) {
    picture_format format = full_range(16, 16, 1);
    format.progressive = false;
    const auto field = [](int first) {
        return [=](int, int x, int y) { return y % 2 ? 40 : first + 5 * x + y; };
    };
    host_picture one(format_of("I444"), 16, 24), other(format_of("I444"), 16, 24);
    ASSERT_EQ(run(one, planar_picture(format, field(20))), conversion_result::done);
    ASSERT_EQ(run(other, planar_picture(format, field(90))), conversion_result::done);
    for (int c = 0; c < 3; ++c)
        for (int y = 0; y < 24; ++y)
            for (int x = 0; x < 16; ++x)
                ASSERT_EQ(one.component(c, x, y) == other.component(c, x, y), y % 2 == 1) << x << "," << y;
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
        ASSERT_EQ(run(converter, drawn, colour, borders), conversion_result::done) << format.name;
        ASSERT_EQ(run(converter, inner, colour), conversion_result::done) << format.name;
        ASSERT_EQ(run(converter, expected, black), conversion_result::done) << format.name;
        for (size_t p = 0; p < format.planes.size(); ++p)
            for (int y = 0; y < 8 / format.planes[p].rows; ++y)
                std::copy_n(inner.record.planes[p] + y * inner.record.strides[p], format.row_bytes(p, 24),
                            expected.record.planes[p] + format.row_bytes(p, 48) +
                                (y + 4 / format.planes[p].rows) * expected.record.strides[p]);
        EXPECT_TRUE(drawn.memory == expected.memory) << format.name;
    }
}

// One converter that gets different pictures, buffers, formats, sizes and options in turn, on eight threads,
// against a new one for each picture on one thread and without vector instructions.
TEST(PixelConverter, DependsOnNothingButThePicture) {
    SharedThreadPool pool({}, true, 7, 512, 7);
    pixel_converter_c kept({});
    std::mt19937 random(1);
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
    const std::vector<host_format> formats = host_formats();
    const auto pick_format = [&]() -> const host_format& {
        return formats[pick(0, int(formats.size()) - 1)];
    };

    struct {
        int width, height;
    } sizes[]{{48, 8}, {96, 64}, {176, 100}, {352, 48}, {24, 4}, {120, 36}};
    for (int turn = 0; turn < 1500; ++turn) {
        const host_format &from = pick_format(), &to = pick_format();
        const auto& size = sizes[pick(0, 5)];
        const auto& other = pick(0, 2) ? size : sizes[pick(0, 5)];
        const bool full_range = pick(0, 1) == 1, progressive = pick(0, 3) != 0;
        conversion_options options{.use_float = pick(0, 3) == 0, .thread_count = 8, .thread_pool = &pool};
        if (pick(0, 3) == 0) {
            options.resample_filter = pick(0, 5);
            options.vertical_chroma_mode = pick(0, 3);
            options.filter_mode = pick(0, 2);
            options.square_chroma = pick(0, 1) == 1;
            options.siting_override = pick(0, 1) == 1;
            options.field_swap = pick(0, 1) == 1;
            options.flip = pick(0, 1) == 1;
        }
        SCOPED_TRACE("turn " + std::to_string(turn) + ": " + from.name + " to " + to.name + ", " +
                     std::to_string(size.width) + "x" + std::to_string(size.height) + " to " +
                     std::to_string(other.width) + "x" + std::to_string(other.height));

        for (int repetition = 0; repetition < 2; ++repetition) {
            host_picture picture(from, size.width, size.height);
            picture.fill(random);
            frame_descriptor source = picture.describe();
            source.format.full_range = full_range;
            source.format.progressive = progressive;
            host_picture many(to, other.width, other.height), one(to, other.width, other.height);
            ASSERT_EQ(kept.run(many.describe(), source, options), conversion_result::done);

            conversion_options plain = options;
            plain.thread_pool = nullptr;
            plain.thread_count = 1;
            plain.plain_rows = true;
            std::fesetround(FE_UPWARD); // the thread may be used to it
            ASSERT_EQ(pixel_converter_c({}).run(one.describe(), source, plain), conversion_result::done);
            ASSERT_EQ(std::fegetround(), FE_UPWARD);
            std::fesetround(FE_TONEAREST);
            ASSERT_TRUE(many.memory == one.memory);
            ASSERT_TRUE(many.gaps_are_untouched());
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
        host_picture host(format_of("XYZ\x08"), 32, 24); // needs tables, too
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

TEST(PixelConverter, KnowsFourCCs) {
    EXPECT_EQ(find_format(code_of("yuy2")), nullptr);
    EXPECT_EQ(find_format(code_of("rgb2")), nullptr);
    EXPECT_FALSE(host_picture(format_of("YuYv"), 2, 2).describe().format.full_range);
}

TEST(PixelConverter, RefusesWhatMakesNoSense) {
    struct request {
        frame_descriptor out, in;
        conversion_options options;
    };
    const struct {
        const char* why;
        const char* from;
        const char* to;
        void (*spoil)(request&);
        conversion_result result = conversion_result::refused;
    } cases[]{
        {"missing plane", "I420", "I420", [](request& r) { r.out.planes[2] = nullptr; }},
        {"missing second plane", "I420", "NV12", [](request& r) { r.out.planes[1] = nullptr; }},
        {"missing plane of the source", "I420", "GRAY", [](request& r) { r.in.planes[1] = nullptr; }},
        {"short stride", "I420", "BGRA", [](request& r) { r.out.strides[0] = 4 * 48 - 1; }},
        {"short stride of the source", "BGRA", "BGRA", [](request& r) { r.in.strides[0] = 4 * 48 - 1; }},
        {"short chroma stride", "I420", "NV12", [](request& r) { r.out.strides[1] = 47; }},
        {"short stride of a begun group", "I420", "v210",
         [](request& r) { r.out.format.width = 44, r.out.strides[0] = 127; }},
        {"no width", "I420", "BGRA", [](request& r) { r.out.format.width = 0; }},
        {"no height", "I420", "BGRA", [](request& r) { r.in.format.height = 0; }},
        {"too wide", "I420", "GRAY", [](request& r) { r.out.format.width = r.out.strides[0] = 0x7FFFFFFE; }},
        {"half a pair", "I420", "UYVY", [](request& r) { r.out.format.width = 47; }},
        {"half a chroma row", "I420", "I420", [](request& r) { r.in.format.height = 15; }},
        {"fields out of frames", "I420", "I420", [](request& r) { r.out.format.progressive = false; }},
        {"another luminance", "I420", "I420", [](request& r) { r.options.dci_luminance_mode = 1; }},
        {"colours that don't exist", "I420", "BGRA",
         [](request& r) { r.in.format.colour = {.matrix_code = 3, .kr = 1.01f}; }},
        {"luma without green", "I420", "BGRA",
         [](request& r) { r.in.format.colour = {.matrix_code = 3, .kr = 0.5f, .kb = 0.5f}; }},
        {"primaries on a line", "I420", "BGRA",
         [](request& r) {
             r.out.format.colour = {.primaries_code = 4,
                                    .primaries = {0.64f, 0.33f, 0.64f, 0.33f, 0.15f, 0.06f, 0.3127f, 0.329f}};
         }},
        {"a place outside of the sample", "I420", "I420",
         [](request& r) { r.in.format.chroma_siting.x = 0.6f; }},
        {"nothing within the borders", "I420", "I420",
         [](request& r) { r.options.border_left = r.options.border_right = 24; }},
        {"a border through a pair", "I420", "UYVY", [](request& r) { r.options.border_left = 3; }},
        {"a border through a group", "I420", "v210", [](request& r) { r.options.border_right = 4; }},
        {"a border through a chroma row", "I420", "I420", [](request& r) { r.options.border_top = 3; }},
        {"brightness of RGB planes", "R30P", "I420", [](request& r) { r.options.brightness = 1; },
         conversion_result::no_conversion},
        {"sharpness of b64a", "b64a", "I420", [](request& r) { r.options.sharpness = 1; },
         conversion_result::no_conversion},
        {"sharpness of X'Y'Z' planes", "PXY\x0C", "I420", [](request& r) { r.options.sharpness = 1; },
         conversion_result::no_conversion},
        {"brightness of X'Y'Z' of 12 bits", "XYZ\x0C", "I420", [](request& r) { r.options.brightness = 1; },
         conversion_result::no_conversion},
    };
    pixel_converter_c converter({});
    for (const auto& c : cases) {
        host_picture host(format_of(c.to), 48, 16), source(format_of(c.from), 48, 16);
        const request good{host.describe(), source.describe(), {}};
        request spoiled = good;
        c.spoil(spoiled);
        EXPECT_EQ(converter.run(spoiled.out, spoiled.in, spoiled.options), c.result) << c.why;
        EXPECT_TRUE(host.is_untouched()) << c.why;
        EXPECT_EQ(converter.run(good.out, good.in, good.options), conversion_result::done) << c.why;
    }
}

} // namespace
