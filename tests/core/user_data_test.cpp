#include "core/user_data.hpp"

#include <gtest/gtest.h>

#include <string>

using namespace dec_hevc_core;

namespace {

TEST(user_data_test, newest_item_before_a_picture) {
    user_data_queues queues;
    const auto next = [&](uint64_t position) {
        picture_user_data out;
        queues.give(out, position, false);
        return out[0].size ? out[0].bytes[0] : 0;
    };
    EXPECT_EQ(next(250), 0);
    for (uint8_t item : {1, 2, 3}) queues.add(user_data_kind::plain, {&item, 1}, 100u * item);
    EXPECT_EQ(next(250), 2);
    EXPECT_EQ(next(250), 3) << "queued later, but the only one";

    const uint8_t item = 0;
    for (int i = 0; i < 31; ++i) EXPECT_TRUE(queues.add(user_data_kind::plain, {&item, 1}, 0));
    EXPECT_FALSE(queues.add(user_data_kind::plain, {&item, 1}, 0));
}

TEST(user_data_test, later_items_replace_identified_ones) {
    user_data_queues queues;
    const auto add = [&](char identifier, char content, uint64_t position) {
        const std::string item = std::string(16, identifier) + content;
        queues.add(user_data_kind::identified, {reinterpret_cast<const uint8_t*>(item.data()), item.size()},
                   position);
    };
    const auto next = [&](bool b_picture) {
        picture_user_data out;
        queues.give(out, 20, b_picture);
        return out[1].size ? char(out[1].bytes[16]) : '-';
    };
    add('b', '1', 10);
    add('b', '2', 30);
    add('a', '3', 30);
    EXPECT_EQ(next(true), '2');
    // An item with another identifier takes over when the picture before had a later one.
    add('b', '4', 30);
    EXPECT_EQ(next(false), '4');
    EXPECT_EQ(next(false), '-');
}

} // namespace
