// Slice data that end too early or make no sense.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

namespace {

constexpr char stream_name[] = "intra_only_strong_smoothing.hevc"; // two pictures with one slice each

std::atomic<int> damaged_pictures;
std::vector<int> damage, order; // of each picture, as it is put out

void* find_service(const char* name) {
    const host_error_callback_t count = [](uint32_t code, void*) {
        return damaged_pictures += code == HEVCIN_ERROR_PICTURE_DATA, 0;
    };
    const host_callback_t note = [](const void* record, void*) {
        const auto& info = *static_cast<const picture_frame_info*>(record);
        damage.push_back(info.damaged);
        order.push_back(info.PicOrderCntVal);
        return 1;
    };
    if (!std::strcmp(name, "pic_output_callback")) return reinterpret_cast<void*>(note);
    return std::strcmp(name, "error_callback") ? nullptr : reinterpret_cast<void*>(count);
}

std::vector<luma_rows> decode(const std::vector<uint8_t>& data, uint32_t threading, uint32_t options = 0) {
    damaged_pictures = 0;
    damage.clear();
    order.clear();
    host host(find_service);
    host.command(CMD_SET_OPTIONS, options);
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_START);
    return play(host, data);
}

// Where a unit begins and ends: the first one of this type.
std::array<ptrdiff_t, 2> find_unit(const std::vector<uint8_t>& data, uint8_t type) {
    const uint8_t first[] = {0, 0, 1, uint8_t(type << 1)}, next[] = {0, 0, 1};
    const auto unit = std::search(data.begin(), data.end(), std::begin(first), std::end(first));
    const auto end = std::search(unit + 1, data.end(), std::begin(next), std::end(next));
    return {unit - data.begin(), end - data.begin()};
}
constexpr uint8_t trail_r = 1, idr = 20;

} // namespace

TEST(damaged_picture, is_put_out_as_far_as_it_was_decoded_and_reported_once) {
    const auto sound_data = read_stream(stream_name);
    const auto sound = decode(sound_data, HEVCIN_THREADING_OFF);
    ASSERT_EQ(sound.size(), 2u);
    const auto [begin, end] = find_unit(sound_data, idr);
    auto cut_data = sound_data;
    cut_data.erase(cut_data.begin() + (begin + end) / 2, cut_data.begin() + end);
    for (const uint32_t threading : all_threadings) {
        const auto pictures = decode(cut_data, threading);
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
    const auto sound_data = read_stream(stream_name);
    const auto sound = decode(sound_data, HEVCIN_THREADING_OFF);
    const auto [begin, end] = find_unit(sound_data, idr);
    for (ptrdiff_t at = begin + 50; at + 50 < end; at += 50) {
        auto data = sound_data;
        std::fill(data.begin() + at, data.begin() + end - 1, uint8_t{0xFF});
        const auto pictures = decode(data, HEVCIN_THREADING_OFF);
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
        auto data = read_stream(c.stream);
        const luma_rows sound = decode(data, HEVCIN_THREADING_OFF)[0];
        const auto [begin, end] = find_unit(data, idr);
        const auto hurt = data.begin() + begin + 16 + (end - begin - 16) / 3;
        if (c.bytes_are_missing)
            data.erase(hurt, data.begin() + end);
        else
            std::fill_n(hurt, 8, uint8_t{0xFF});
        const auto expected = decode(data, HEVCIN_THREADING_OFF);
        size_t lost = 0;
        for (size_t y = 0; y < sound.size(); ++y)
            for (size_t x = 0; x < sound[y].size(); ++x) lost += expected[0][y][x] != sound[y][x];
        EXPECT_GT(lost, 0u) << c.stream;
        EXPECT_LT(double(lost), c.lost * double(sound.size() * sound[0].size())) << c.stream;
        for (const uint32_t threading : all_threadings)
            EXPECT_TRUE(decode(data, threading) == expected) << c.stream << ", threading " << threading;
    }
}

// Without any slice data.
TEST(damaged_picture, shows_the_one_that_it_refers_to) {
    const auto sound_data = read_stream("encoder_fade.hevc");
    const luma_rows first = decode(sound_data, HEVCIN_THREADING_OFF)[0];
    const luma_rows grey(first.size(), std::vector<uint8_t>(first[0].size(), 128));
    for (const bool predicted : {false, true})
        for (const uint32_t threading : all_threadings) {
            auto data = sound_data;
            const auto [begin, end] = find_unit(data, predicted ? trail_r : idr);
            data.erase(data.begin() + begin + 20, data.begin() + end); // the header stays
            EXPECT_TRUE(decode(data, threading)[predicted] == (predicted ? first : grey)) << threading;
            EXPECT_EQ(damage[predicted], 1);
        }
}

// The pictures behind it count from 0, like those before it.
TEST(damaged_picture, ends_the_order_before_it_when_all_of_it_is_lost) {
    auto data = read_stream("encoder_fields_aspect.hevc"); // ten pictures
    const auto size = static_cast<ptrdiff_t>(data.size());
    const auto [begin, end] = find_unit(data, idr);
    data.insert(data.end(), data.begin(), data.begin() + size);
    data.erase(data.begin() + size + begin, data.begin() + size + end);
    for (const uint32_t threading : all_threadings) {
        decode(data, threading, HEVCIN_OPTION_OUTPUT_ORDER);
        EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4, 5, 6, 7, 8, 9})) << threading;
    }
}
