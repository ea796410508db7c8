// Slice data that end too early or make no sense.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

namespace {

constexpr char stream_name[] = "intra_only_strong_smoothing.hevc"; // two pictures with one slice each

std::atomic<int> damaged_pictures;

void* find_service(const char* name) {
    const host_error_callback_t count = [](uint32_t code, void*) {
        return damaged_pictures += code == HEVCIN_ERROR_PICTURE_DATA, 0;
    };
    return std::strcmp(name, "error_callback") ? nullptr : reinterpret_cast<void*>(count);
}

std::vector<luma_rows> decode(const std::vector<uint8_t>& data, uint32_t threading) {
    host host(find_service);
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_START);
    return play(host, data);
}

// Where the data of the first slice begin and end.
std::array<ptrdiff_t, 2> first_slice(const std::vector<uint8_t>& data) {
    constexpr uint8_t idr[] = {0, 0, 1, 20 << 1}, next[] = {0, 0, 1};
    const auto slice = std::search(data.begin(), data.end(), std::begin(idr), std::end(idr));
    const auto end = std::search(slice + 1, data.end(), std::begin(next), std::end(next));
    return {slice - data.begin(), end - data.begin()};
}

} // namespace

TEST(damaged_picture, is_put_out_as_far_as_it_was_decoded_and_reported_once) {
    const auto sound_data = read_stream(stream_name);
    const auto sound = decode(sound_data, HEVCIN_THREADING_OFF);
    ASSERT_EQ(sound.size(), 2u);
    const auto [begin, end] = first_slice(sound_data);
    auto cut_data = sound_data;
    cut_data.erase(cut_data.begin() + (begin + end) / 2, cut_data.begin() + end);
    for (const uint32_t threading :
         {HEVCIN_THREADING_OFF, HEVCIN_THREADING_PICTURES, HEVCIN_THREADING_REGIONS}) {
        damaged_pictures = 0;
        const auto pictures = decode(cut_data, threading);
        EXPECT_EQ(damaged_pictures, 1);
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
    const auto [begin, end] = first_slice(sound_data);
    for (ptrdiff_t at = begin + 50; at + 50 < end; at += 50) {
        auto data = sound_data;
        std::fill(data.begin() + at, data.begin() + end - 1, uint8_t{0xFF});
        const auto pictures = decode(data, HEVCIN_THREADING_OFF);
        ASSERT_EQ(pictures.size(), 2u);
        EXPECT_EQ(pictures[1], sound[1]) << "ones from byte " << at;
    }
}
