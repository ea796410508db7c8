// What happens to whole pictures: sizes, options, threads, refusals.
#include "converter_pictures.hpp"
#include "platform/thread_pool.hpp"

#include <cfenv>
#include <cstdlib>

using namespace hevc::convert;

namespace {

TEST(PixelConverter, InterpolatesChromaUpwards) {
    const samples expected{100, 97, 92, 120, 180, 208, 203, 200};
    const planar_picture columns(decoded(8, 8, 1), [](int, int x, int) { return x < 2 ? 100 : 200; });
    EXPECT_EQ(first_bytes("I444", columns, 8, 1), expected);

    const planar_picture rows(decoded(8, 8, 1), [](int, int, int y) { return y < 2 ? 100 : 200; });
    host_picture host(format_of("I422"), 8, 8);
    ASSERT_EQ(run(host, rows), conversion_result::done);
    for (int y = 0; y < 8; ++y) EXPECT_EQ(host.component(2, 1, y), expected[y]) << y;

    // Where samples lie matters to all filters but the one that takes the nearest.
    const struct {
        uint32_t filter_mode;
        samples expected;
    } cases[]{{0, {100, 100, 100, 94, 100, 150, 200, 206}},
              {1, {100, 100, 100, 94, 100, 150, 200, 206}},
              {2, {100, 100, 100, 100, 200, 200, 200, 200}}};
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

// The formulas' results at a step from 100 to 200, with enough bits to tell them apart.
TEST(PixelConverter, WeighsSamplesByTheFilterThatIsAskedFor) {
    const double expected[][3]{{97.66, 92.97, 120.31},  {98.23, 91.61, 121.53},   {98.52, 97.66, 124.13},
                               {101.56, 114.06, 137.5}, {100.95, 107.62, 131.43}, {111.54, 120.71, 142.12}};
    const planar_picture step(decoded(8, 2, 1, 14), [](int, int x, int) { return (x < 2 ? 100 : 200) << 6; });
    for (uint32_t filter = 0; filter < std::size(expected); ++filter) {
        host_picture host(format_of("X414"), 8, 2);
        pixel_converter_c converter({});
        ASSERT_EQ(run(converter, host, step, {.resample_filter = filter}), conversion_result::done);
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(host.component(1, 1 + i), expected[filter][i], 0.02) << filter << " at " << 1 + i;
    }
}

// Whatever numbers a depth is computed in, results beyond the range end at it.
TEST(PixelConverter, ClipsOvershootsOfEveryDepth) {
    const double expected[]{0, 0, 0, 51, 204, 255, 255, 255};
    for (const char* fourcc : {"I444", "X409", "X414", "X416"}) {
        const host_format& format = format_of(fourcc);
        const int depth = std::min(format.components[0].bits, 14), white = (1 << depth) - 1;
        const planar_picture step(decoded(8, 2, 1, depth),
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
            const planar_picture ramp(decoded(width, height, 3, depth),
                                      [&](int, int x, int y) { return int((40 + 3 * x + 2 * y) * unit); });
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
    const planar_picture dot(decoded(1, 1, 3), colour), flat(decoded(48, 8, 3), colour);
    for (const host_format& format : host_formats()) {
        host_picture enlarged(format, 48, 8), same(format, 48, 8);
        ASSERT_EQ(run(enlarged, dot), conversion_result::done);
        ASSERT_EQ(run(same, flat), conversion_result::done);
        EXPECT_TRUE(enlarged.memory == same.memory) << format.name;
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
    const samples dots{100, 200},
        edge{100, 100, 100, 100, 200, 200, 200, 200, 200, 200, 200, 200, 200, 200, 200, 200},
        field{0, 250, 20, 250, 40, 250, 60, 250, 80, 250},
        ramp{0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150};
    const struct {
        const char* what;
        planar_picture::rule source; // 16x16
        const char* format;
        samples expected;
        conversion_options options{};
        int component = 0;
        bool in_column = false;
        bool from = full, to = full;
        int width = 16, height = 16;
        int source_chroma_format = 3;
    } cases[]{
        {"levels to full range", luma({16, 126, 235, 0}), "I420", {0, 128, 255, 0}, {}, 0, !down, limited},
        {"and back", luma({0, 255}), "I420", {16, 235}, {}, 0, !down, full, limited},
        {"real numbers", luma({16, 235, 255, 0}), "Y32F", {0, 255, 255, 0}, {}, 0, !down, limited, limited},
        {.what = "half the width",
         .source = all(edge),
         .format = "I444",
         .expected = {100, 94, 206, 200},
         .component = 1,
         .width = 8},
        {.what = "half the height",
         .source = all(edge, down),
         .format = "I444",
         .expected = {100, 94, 206, 200},
         .in_column = true,
         .height = 8},
        {"half the chroma", all(edge), "I422", {100, 94, 206, 200}, {}, 1},
        {.what = "chroma that is square in between",
         .source = all(edge),
         .format = "I422",
         .expected = {100, 100, 99, 102, 198, 201, 200},
         .options = {.square_chroma = true},
         .component = 1,
         .source_chroma_format = 2},
        {"averages", all({10, 21, 30, 41}), "I422", {16, 36}, {.filter_mode = 1}, 2},
        {"nearest samples", all({10, 21, 30, 41}), "I422", {10, 30}, {.filter_mode = 2}, 1},
        {"first of two", all({10, 21, 30, 41}), "I422", {10, 30}, {.siting_override = true}, 1},
        {"smoothing", all(dots, down), "I444", {125, 150, 150}, {.vertical_chroma_mode = 1}, 0, down},
        {"first field", all(dots, down), "I444", samples(16, 100), {.vertical_chroma_mode = 2}, 2, down},
        {"second field", all(dots, down), "I444", samples(16, 200), {.vertical_chroma_mode = 3}, 0, down},
        {"a field's place", all(field, down), "I420", {0, 9, 20, 30}, {.vertical_chroma_mode = 2}, 0, down},
        {.what = "half its height",
         .source = all(field, down),
         .format = "I444",
         .expected = {4, 25, 45},
         .options = {.vertical_chroma_mode = 2},
         .component = 1,
         .in_column = true,
         .height = 8},
        {"a field that was swapped",
         all(field, down),
         "I444",
         {0, 0, 9, 20},
         {.field_swap = true, .vertical_chroma_mode = 3},
         2,
         down},
        {"brightness", luma({100, 250, 0}), "I420", {163, 255, 63}, {.brightness = 50}},
        {"less than none", luma({100, 250, 0}), "I420", {0, 123, 0}, {.brightness = -101}},
        {"sharpness",
         [](int, int x, int y) { return x % 13 == 1 && y == 0 ? 100 : 80; },
         "GRAY",
         {75, 117, 75, 80, 80, 80, 80, 80, 80, 80, 80, 80, 80, 75, 117, 75},
         {.sharpness = 100}},
        {"swapped fields", luma(ramp, down), "I420", {10, 0, 30, 20}, {.field_swap = true}, 0, down},
        {"upside down", luma(ramp, down), "UYVY", {150, 140, 130}, {.flip = true}, 0, down},
    };
    for (const auto& c : cases) {
        picture_format format = decoded(16, 16, c.source_chroma_format);
        format.full_range = c.from;
        format.chroma_siting = {0, 0};
        const planar_picture source(format, c.source);
        host_picture host(format_of(c.format), c.width, c.height);
        frame_descriptor out = host.describe();
        out.format.full_range = c.to;
        out.format.chroma_siting = {0, 0};
        pixel_converter_c converter({});
        ASSERT_EQ(converter.run(out, source, c.options), conversion_result::done) << c.what;
        for (int i = 0; i < int(c.expected.size()); ++i)
            EXPECT_EQ(host.component(c.component, c.in_column ? 0 : i, c.in_column ? i : 0), c.expected[i])
                << c.what << " at " << i;
    }
}

TEST(PixelConverter, GivesNoColourToGrey) {
    const auto as = [](const char* fourcc, uint32_t width, uint32_t height) {
        return picture_format{.layout = find_format(fourcc)->layout, .width = width, .height = height};
    };
    picture_format limited = as("I420", 8, 8), odd = as("GRAY", 5, 5);
    limited.full_range = false;
    odd.colour.matrix_code = 1;
    const struct {
        const char* what;
        picture_format from;
        const char* to;
        conversion_options options{};
    } cases[]{
        {"more bits", limited, "R30P"},
        {"smoothing", as("X010", 8, 8), "BGRA", {.vertical_chroma_mode = 1}},
        {"chroma that is not there", odd, "I420"},
    };
    const allocator_pair used_memory{[](size_t size) { return std::memset(std::malloc(size), 0xA5, size); },
                                     std::free};
    for (const auto& c : cases) {
        const int neutral = 1 << (c.from.layout.depth - 1);
        const planar_picture source(
            c.from, [=](int component, int x, int y) { return component ? neutral : 40 + 9 * x + 17 * y; });
        const host_format& format = format_of(c.to);
        host_picture host(format, 8, 8);
        frame_descriptor out = host.describe();
        out.format.full_range = c.from.full_range;
        pixel_converter_c converter(used_memory);
        ASSERT_EQ(converter.run(out, source, c.options), conversion_result::done) << c.what;
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 4; ++x) {
                const double grey = format.model == colour_model::rgb ? host.component(0, x, y) : 128;
                EXPECT_EQ(host.component(1, x, y), grey) << c.what << " at " << x << "," << y;
                EXPECT_EQ(host.component(2, x, y), grey) << c.what << " at " << x << "," << y;
            }
    }
}

// Filters look at the rows above and below a part as in the whole picture, and columns beside it belong to
// it.
TEST(PixelConverter, UsesTheMarginsOfAPart) {
    const auto noise = [](int c, int x, int y) { return (x * 37 + y * 91 + c * 53) * 29 >> 3 & 255; };
    const host_format& format = format_of("BGRA");
    for (const bool progressive : {true, false})
        for (const int scale : {1, 2}) {
            picture_format planes = decoded(32, 32, 1);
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
    picture_format format = decoded(16, 16, 1);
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
    const planar_picture colour(decoded(24, 8, 1), [](int c, int, int) { return samples{90, 100, 200}[c]; });
    const planar_picture black(decoded(96, 20, 1), [](int c, int, int) { return c ? 128 : 0; });
    const conversion_options borders{
        .border_left = 48, .border_top = 4, .border_right = 24, .border_bottom = 8};
    conversion_options upside_down = borders; // which a picture of one colour doesn't show
    upside_down.flip = true;
    pixel_converter_c converter({});
    for (const host_format& format : host_formats()) {
        host_picture drawn(format, 96, 20), flipped(format, 96, 20), inner(format, 24, 8),
            expected(format, 96, 20);
        ASSERT_EQ(run(converter, drawn, colour, borders), conversion_result::done) << format.name;
        ASSERT_EQ(run(converter, flipped, colour, upside_down), conversion_result::done) << format.name;
        ASSERT_EQ(run(converter, inner, colour), conversion_result::done) << format.name;
        ASSERT_EQ(run(converter, expected, black), conversion_result::done) << format.name;
        for (size_t p = 0; p < format.planes.size(); ++p)
            for (int y = 0; y < 8 / format.planes[p].rows; ++y)
                std::copy_n(inner.record.planes[p] + y * inner.record.strides[p], format.row_bytes(p, 24),
                            expected.record.planes[p] + format.row_bytes(p, 48) +
                                (y + 4 / format.planes[p].rows) * expected.record.strides[p]);
        EXPECT_TRUE(drawn.memory == expected.memory) << format.name;
        EXPECT_TRUE(flipped.memory == expected.memory) << format.name;
    }
}

// One converter that gets different pictures, buffers, formats, sizes and options in turn, on eight threads,
// against a new one for each picture on one thread and without vector instructions.
TEST(PixelConverter, DependsOnNothingButThePicture) {
    std::fesetround(FE_UPWARD); // threads take it over from the one that starts them
    SharedThreadPool pool({}, true, 7, 512, 7);
    std::fesetround(FE_TONEAREST);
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
    const planar_picture picture(decoded(64, 64, 1), [](int, int x, int y) { return x + y; });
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
    const planar_picture picture(decoded(16, 16, 1, 10), [](int, int, int) { return 50; });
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
    const planar_picture picture(decoded(4, 4, 1), [](int, int, int y) { return y; });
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
        {"fewer bits for chroma than for luma", "X010", "X010",
         [](request& r) { r.out.format.layout = decoded(48, 16, 1, 10, 8).layout; }},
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
