// Slice data that end too early or make no sense.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr char stream_name[] = "intra_only_strong_smoothing.hevc"; // two pictures with one slice each

std::vector<int> damage, order; // of each picture, as it is put out

void* find_service(const char* name) {
    const host_callback_t note = [](const void* record, void*) {
        const auto& info = *static_cast<const picture_frame_info*>(record);
        damage.push_back(info.damaged);
        order.push_back(info.PicOrderCntVal);
        return 1;
    };
    return std::strcmp(name, "pic_output_callback") ? count_damage(name) : reinterpret_cast<void*>(note);
}

std::vector<luma_rows> decode(const stream_units& units, uint32_t threading, uint32_t options = 0) {
    damaged_pictures = 0;
    damage.clear();
    order.clear();
    host host(find_service);
    host.command(CMD_SET_OPTIONS, options);
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_START);
    return play(host, joined(units));
}

constexpr int trail_r = 1, idr = 20;
stream_units::iterator first_of(stream_units& units, int type) {
    return std::ranges::find(units, type, type_of);
}

} // namespace

TEST(damaged_picture, is_put_out_as_far_as_it_was_decoded_and_reported_once) {
    auto units = units_of(stream_name);
    const auto sound = decode(units, HEVCIN_THREADING_OFF);
    ASSERT_EQ(sound.size(), 2u);
    stream_bytes& slice = *first_of(units, idr);
    slice.resize(slice.size() / 2);
    for (const uint32_t threading : all_threadings) {
        const auto pictures = decode(units, threading);
        EXPECT_EQ(damaged_pictures, 1);
        EXPECT_EQ(damage, (std::vector{1, 0}));
        ASSERT_EQ(pictures.size(), 2u);
        const auto first_lost = std::mismatch(sound[0].begin(), sound[0].end(), pictures[0].begin()).first;
        EXPECT_GE(first_lost - sound[0].begin(), 48) << "rows of the first picture";
        EXPECT_NE(first_lost, sound[0].end());
        EXPECT_EQ(pictures[1], sound[1]);
    }
}

// Endless ones are a level too large, which is found out when others of the block have been written.
TEST(damaged_picture, leaves_no_levels_for_the_next) {
    auto units = units_of(stream_name);
    const auto sound = decode(units, HEVCIN_THREADING_OFF);
    stream_bytes& slice = *first_of(units, idr);
    const stream_bytes sound_slice = slice;
    for (ptrdiff_t at = 50; at + 50 < std::ssize(slice); at += 50) {
        slice = sound_slice;
        std::fill(slice.begin() + at, slice.end() - 1, uint8_t{0xFF});
        const auto pictures = decode(units, HEVCIN_THREADING_OFF);
        ASSERT_EQ(pictures.size(), 2u);
        EXPECT_EQ(pictures[1], sound[1]) << "ones from byte " << at;
    }
}

// Whatever can start on its own is decoded.
TEST(damaged_picture, loses_the_damaged_region) {
    const struct {
        const char* stream;
        double lost; // so much of the first picture, at most
        bool bytes_are_missing = false;
    } cases[] = {
        {"encoder_10b_slices.hevc", 0.1},
        {"tiles_uniform_filter_across.hevc", 0.05},
        {"tiles_slices_dependent_segments.hevc", 0.2},
        {"wavefront_entry_points.hevc", 0.1},
        {"wavefront_dependent_segments.hevc", 0.05},
        {"wavefront_entry_points.hevc", 0.7, true}, // so that the last rows begin behind the end
        {"tiles_uniform_filter_across.hevc", 0.5, true},
    };
    for (const auto& c : cases) {
        auto units = units_of(c.stream);
        const luma_rows sound = decode(units, HEVCIN_THREADING_OFF)[0];
        stream_bytes& slice = *first_of(units, idr);
        const auto hurt = slice.begin() + 16 + (std::ssize(slice) - 16) / 3;
        if (c.bytes_are_missing)
            slice.erase(hurt, slice.end());
        else
            std::fill_n(hurt, 8, uint8_t{0xFF});
        const auto expected = decode(units, HEVCIN_THREADING_OFF);
        size_t lost = 0;
        for (size_t y = 0; y < sound.size(); ++y)
            for (size_t x = 0; x < sound[y].size(); ++x) lost += expected[0][y][x] != sound[y][x];
        EXPECT_GT(lost, 0u) << c.stream;
        EXPECT_LT(double(lost), c.lost * double(sound.size() * sound[0].size())) << c.stream;
        for (const uint32_t threading : all_threadings)
            EXPECT_TRUE(decode(units, threading) == expected) << c.stream << ", threading " << threading;
    }
}

// Without any slice data.
TEST(damaged_picture, shows_the_one_that_it_refers_to) {
    const auto sound = units_of("encoder_fade.hevc");
    const luma_rows first = decode(sound, HEVCIN_THREADING_OFF)[0];
    const luma_rows grey(first.size(), std::vector<uint8_t>(first[0].size(), 128));
    for (const bool predicted : {false, true})
        for (const uint32_t threading : all_threadings) {
            auto units = sound;
            first_of(units, predicted ? trail_r : idr)->resize(20); // the header stays
            EXPECT_TRUE(decode(units, threading)[predicted] == (predicted ? first : grey)) << threading;
            EXPECT_EQ(damage[predicted], 1);
        }
}

// The pictures behind it count from 0, like those before it.
TEST(damaged_picture, ends_the_order_before_it_when_all_of_it_is_lost) {
    auto units = units_of("encoder_fields_aspect.hevc"), again = units; // ten pictures
    again.erase(first_of(again, idr));
    units.insert(units.end(), again.begin(), again.end());
    for (const uint32_t threading : all_threadings) {
        decode(units, threading, HEVCIN_OPTION_OUTPUT_ORDER);
        EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4, 5, 6, 7, 8, 9})) << threading;
    }
}
