// Units that are lost, repeated or none of this decoder's business cost the pictures that lack them, and no
// others.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace {

std::vector<luma_rows> decode(const stream_units& units, uint32_t threading,
                              uint32_t skip = HEVCIN_SKIP_NOTHING) {
    damaged_pictures = 0;
    host host(count_damage);
    host.command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER);
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_START, skip);
    return play(host, joined(units));
}

double mean_square_error(const luma_rows& a, const luma_rows& b) {
    double sum = 0;
    for (size_t y = 0; y < a.size(); ++y)
        for (size_t x = 0; x < a[y].size(); ++x) sum += (a[y][x] - b[y][x]) * (a[y][x] - b[y][x]);
    return sum / double(a.size() * a[0].size());
}

// The same units, each followed by what `behind` adds.
stream_units add_units(stream_units units,
                       const std::function<void(stream_units& out, const stream_bytes&)>& behind) {
    stream_units out;
    for (const stream_bytes& u : units) {
        out.push_back(u);
        behind(out, u);
    }
    return out;
}

stream_units repeat_slices(stream_units units) {
    return add_units(units, [](stream_units& out, const stream_bytes& u) {
        if (is_slice(u) && !(starts_picture(u) && type_of(u) >= 16)) out.push_back(u);
    });
}

stream_units repeat_pps_behind_slices(stream_units units) {
    stream_bytes last;
    return add_units(units, [last](stream_units& out, const stream_bytes& u) mutable {
        if (type_of(u) == 34) last = u;
        if (is_slice(u)) out.push_back(last);
    });
}

constexpr uint8_t delimiter[] = {0, 0, 1, 35 << 1, 1, 0x50};

stream_units delimit_slices(stream_units units) {
    return add_units(units, [](stream_units& out, const stream_bytes& u) {
        if (is_slice(u)) out.emplace_back(std::begin(delimiter), std::end(delimiter));
    });
}

stream_units lose_vps(stream_units units) {
    std::erase_if(units, [](const stream_bytes& u) { return type_of(u) == 32; });
    return units;
}

// Announces a second layer and puts it behind each slice.
stream_units add_layer(stream_units units) {
    for (stream_bytes& u : units)
        if (type_of(u) == 32) u[6] |= 0x10; // vps_max_layers_minus1
    return add_units(units, [](stream_units& out, const stream_bytes& u) {
        if (!is_slice(u)) return;
        out.push_back(u);
        out.back()[4] |= 1 << 3; // nuh_layer_id
    });
}

// Puts `separator` in the place of the slice that starts the third picture.
stream_units lose_first_slice(stream_units units, const stream_bytes& separator) {
    units[picture_at(units, 2)] = separator;
    return units;
}
stream_units lose_behind_nothing(stream_units units) { return lose_first_slice(units, {0, 0, 1}); }
stream_units lose_behind_delimiter(stream_units units) {
    return lose_first_slice(units, {std::begin(delimiter), std::end(delimiter)});
}
stream_units lose_behind_end(stream_units units) { return lose_first_slice(units, {0, 0, 1, 36 << 1, 1}); }

} // namespace

TEST(units, cost_only_the_pictures_that_lack_them) {
    const struct {
        const char* name;
        const char* stream;
        stream_units (*edit)(stream_units);
        bool loses_third_picture = false;
    } cases[] = {
        {"another layer", "slices_dependent_segments.hevc", add_layer},
        {"a PPS between slices", "slices_dependent_segments.hevc", repeat_pps_behind_slices},
        {"a PPS between slices with tiles", "tiles_slices_dependent_segments.hevc", repeat_pps_behind_slices},
        {"every slice twice", "slices_dependent_segments.hevc", repeat_slices},
        {"a delimiter between slices", "slices_filter_across.hevc", delimit_slices},
        {"a lost VPS", "headers_new_resolution.hevc", lose_vps},
        {"a lost first slice behind a delimiter", "slices_intra.hevc", lose_behind_delimiter, true},
        {"a lost first slice behind an end", "slices_intra.hevc", lose_behind_end, true},
        {"a lost first slice behind nothing", "slices_intra.hevc", lose_behind_nothing, true},
    };
    for (const auto& c : cases) {
        const auto units = units_of(c.stream);
        auto expected = decode(units, HEVCIN_THREADING_OFF);
        ASSERT_GT(expected.size(), 4u);
        if (c.loses_third_picture) expected.erase(expected.begin() + 2);
        for (const uint32_t threading : all_threadings)
            EXPECT_EQ(decode(c.edit(units), threading), expected) << c.name << ", threading " << threading;
    }
}

// Pictures that refer to a lost one take the nearest instead. One that has lost its data borrows samples from
// its reference and, for those that predict their motion from it, motion.
TEST(units, leave_similar_pictures_where_one_is_lost) {
    const struct {
        int picture;       // in decoding order
        ptrdiff_t put_out; // in output order
        bool header_stays;
        int damaged;
        double error;
    } cases[] = {{1, 5, false, 10, 130}, {7, 8, true, 1, 80}};
    for (const auto& c : cases) {
        auto units = units_of("encoder_wavefront_weighted.hevc");
        auto sound = decode(units, HEVCIN_THREADING_OFF);
        const auto lost = units.begin() + ptrdiff_t(picture_at(units, c.picture));
        if (c.header_stays)
            lost->resize(20);
        else
            units.erase(lost), sound.erase(sound.begin() + c.put_out);
        for (const uint32_t threading : all_threadings) {
            SCOPED_TRACE(testing::Message() << "lost picture " << c.picture << ", threading " << threading);
            const auto left = decode(units, threading);
            EXPECT_EQ(damaged_pictures, c.damaged);
            ASSERT_EQ(left.size(), sound.size());
            for (size_t i = 0; i < left.size(); ++i)
                EXPECT_LT(mean_square_error(left[i], sound[i]), c.error) << "picture " << i;
        }
    }
}

TEST(units, skipped_for_speed_are_missed_by_no_other_picture) {
    const struct {
        const char* stream;
        uint32_t skip;
    } cases[] = {
        {"order_sub_layers.hevc", HEVCIN_SKIP_UNREFERENCED_B},
        {"order_sub_layers.hevc", HEVCIN_SKIP_UNREFERENCED},
        // One picture begins with an I slice, but goes on with others.
        {"wavefront_slices_end_in_row.hevc", HEVCIN_SKIP_ALL_BUT_INTRA},
        // An intra picture keeps others for those behind it.
        {"encoder_fade.hevc", HEVCIN_SKIP_ALL_BUT_INTRA},
    };
    for (const auto& [stream, skip] : cases) {
        const auto units = units_of(stream);
        const auto all = decode(units, HEVCIN_THREADING_OFF);
        const auto some = decode(units, HEVCIN_THREADING_OFF, skip);
        EXPECT_EQ(damaged_pictures, 0) << stream;
        EXPECT_LT(some.size(), all.size());
        auto at = all.begin();
        for (const luma_rows& picture : some) at = std::find(at, all.end(), picture);
        EXPECT_NE(at, all.end()) << "skipping " << skip;
    }
}
