// The samples that colours become: in every format, from known bytes and by the plain formula.
#include "converter_pictures.hpp"

using namespace hevc::convert;

namespace {

TEST(PixelConverter, PacksKnownColours) {
    const planar_picture colour(decoded(4, 4, 3), [](int c, int, int) { return samples{128, 100, 160}[c]; });
    EXPECT_EQ(first_bytes("BGRA", colour, 4), (samples{0x4C, 0x76, 0xB2, 0xFF}));
    EXPECT_EQ(first_bytes("ARGB", colour, 4), (samples{0xFF, 0xB2, 0x76, 0x4C}));
    EXPECT_EQ(first_bytes("RGBA", colour, 4), (samples{0xB2, 0x76, 0x4C, 0x00}));
    EXPECT_EQ(first_bytes("BGR4", colour, 4), (samples{0x4C, 0x76, 0xB2, 0x00}));
    EXPECT_EQ(first_bytes("R565", colour, 2), (samples{0xA9, 0xB3}));
    EXPECT_EQ(first_bytes("AYUV", colour, 4), (samples{255, 128, 100, 160}));
    EXPECT_EQ(first_bytes("VUYA", colour, 4), (samples{160, 100, 128, 255}));

    const planar_picture pair(decoded(2, 2, 2), [](int c, int x, int) {
        return samples{10 + 10 * x, 100, 200}[c];
    });
    EXPECT_EQ(first_bytes("UYVY", pair, 4), (samples{0x64, 0x0A, 0xC8, 0x14}));
    EXPECT_EQ(first_bytes("YUY2", pair, 4), (samples{0x0A, 0x64, 0x14, 0xC8}));
    EXPECT_EQ(first_bytes("YVYU", pair, 4), (samples{0x0A, 0xC8, 0x14, 0x64}));
    EXPECT_EQ(first_bytes("VYUY", pair, 4), (samples{0xC8, 0x0A, 0x64, 0x14}));

    const planar_picture eight(decoded(8, 2, 2), [](int c, int x, int) {
        return samples{8 + 8 * x, 100, 200}[c];
    });
    EXPECT_EQ(first_bytes("Y41P", eight, 12), (samples{100, 8, 200, 16, 100, 24, 200, 32, 40, 48, 56, 64}));
    // V, U and four luma samples from the lowest bit up.
    const int cljr = 200 / 4 | 100 / 4 << 6 | 1 << 12 | 2 << 17 | 3 << 22 | 4 << 27;
    EXPECT_EQ(first_bytes("CLJR", eight, 4),
              (samples{cljr & 255, cljr >> 8 & 255, cljr >> 16 & 255, cljr >> 24 & 255}));

    const planar_picture deep(decoded(4, 2, 2, 10), [](int c, int x, int) {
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
        {"ARGB", {7, 50, 100, 200}, "argb", {255, 59, 102, 188}}, // to limited levels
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
    picture_format format = decoded(16, 16, 1);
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
    picture_format format = decoded(4, 2, 1);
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
    const planar_picture ten(decoded(4, 2, 1, 10), [](int, int x, int) {
        return samples{2, 3, 515, 1023}[x];
    });
    EXPECT_EQ(first_bytes("I420", ten, 4), (samples{0, 1, 129, 255}));
    EXPECT_EQ(first_bytes("P010", ten, 8), (samples{0x80, 0, 0xC0, 0, 0xC0, 0x80, 0xC0, 0xFF}));
    const planar_picture nine(decoded(4, 2, 1, 9), [](int, int x, int) { return samples{1, 2, 3, 511}[x]; });
    EXPECT_EQ(first_bytes("I420", nine, 4), (samples{0, 1, 1, 255}));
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
    rgb = each(rgb, [](double x) { return x; }); // clamped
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
        const int row = format.row_bytes(p, int(host.record.width));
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
    return {format,
            [&](int c, int, int) { return int(yuv[c] * std::exp2((c ? chroma_depth : luma_depth) - 8)); }};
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

// Deep YUV becomes pixels of 8 bits in one step, which rounds as often as two. Other sizes come in between.
TEST(PixelConverter, RoundsDeepColoursBeforeTheirLevels) {
    const struct {
        const char *source, *between;
    } depths[]{{"X010", "R30P"}, {"X012", "R36P"}, {"X014", "R42P"}, {"X016", "R48P"}};
    constexpr int width = 200, height = 40;
    constexpr colour_description little_green{
        .matrix_code = 3, .kr = 0.4995f, .kb = 0.4995f}; // large factors
    std::mt19937 random(1);
    pixel_converter_c converter({});
    for (const auto& depth : depths)
        for (int variant = 0; variant < 16; ++variant) {
            const bool from_full = variant & 1, to_full = variant & 2;
            const int made_width = variant & 8 ? width / 2 : width;
            host_picture picture(format_of(depth.source), width, height),
                between(format_of(depth.between), width, height);
            picture.fill(random);
            frame_descriptor source = picture.describe(), rgb = between.describe();
            source.format.full_range = rgb.format.full_range = from_full;
            if (variant & 4) source.format.colour = little_green;
            ASSERT_EQ(converter.run(rgb, source), conversion_result::done);
            for (const char* fourcc : {"BGRA", "ARGB", "RGBA", "BGR4", "BGR3", "R555", "R565"}) {
                host_picture one(format_of(fourcc), made_width, height),
                    two(format_of(fourcc), made_width, height);
                frame_descriptor in_one = one.describe(), in_two = two.describe();
                in_one.format.full_range = in_two.format.full_range = to_full;
                ASSERT_EQ(converter.run(in_one, source), conversion_result::done);
                ASSERT_EQ(converter.run(in_two, rgb), conversion_result::done);
                EXPECT_TRUE(one.memory == two.memory) << depth.source << " to " << fourcc << ", " << variant;
            }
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
        {yuv, 8, {118, 91, 180}, xyz, 8, {153, 137, 82}, 1, bt2020}, // has no primaries of its own choice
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
        // Fine enough to tell the weights of BT.601, SMPTE 240M, BT.709 and FCC.
        {yuv, 16, {30000, 40000, 45000}, rgb, 16, {47147, 18753, 42808}, 1, bt601},
        {yuv, 16, {30000, 40000, 45000}, rgb, 16, {49268, 22530, 43211}, 1, {.matrix_code = 2}},
        {yuv, 16, {30000, 40000, 45000}, rgb, 16, {49263, 22919, 43420}, 1, {.matrix_code = 5}},
        {yuv, 16, {30000, 40000, 45000}, rgb, 16, {47125, 18892, 42873}, 1, {.matrix_code = 6}},
        {yuv, 8, {124, 86, 182}, yuv, 8, {117, 91, 180}, 0, bt601},
        {yuv, 10, {496, 344, 728}, yuv, 10, {470, 366, 721}, 1, bt601},
        {rgb, 8, {100, 100, 100}, rgb, 8, {100, 100, 100}, 0, bt2020},
        {rgb, 8, {150, 100, 100}, rgb, 8, {183, 94, 99}, 0, bt2020},
        {rgb, 16, {30000, 20000, 10000}, rgb, 16, {35120, 19030, 9141}, 1, {.primaries_code = 1}},
        {rgb, 16, {30000, 20000, 10000}, rgb, 16, {30440, 20000, 10118}, 1, {.primaries_code = 2}},
        {rgb, 16, {30000, 20000, 10000}, rgb, 16, {29293, 20013, 9924}, 1, {.primaries_code = 3}},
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

} // namespace
