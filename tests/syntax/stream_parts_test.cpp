// What comes in between the pictures: NAL units and SEI messages.
#include "syntax/nal_collector.hpp"
#include "syntax/sei_messages.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

using namespace dec_hevc_core;

namespace {

using bytes = std::vector<uint8_t>;

TEST(nal_collector_test, cuts_units_wherever_the_pushes_are_cut) {
    const bytes stream = {7,  0, 0, 0, 1,             // before the first unit
                          64, 1, 0, 0, 3, 0, 0, 0, 1, // an emulation prevention byte, and trailing zeros
                          66, 0, 0, 3, 3, 9, 0, 0, 3, 1, 0, 0, 1, 0, 0, 1, // an empty unit
                          68, 0, 0, 2, 0, 3, 0};
    const std::vector<bytes> units = {{64, 1}, {66, 0, 0, 3, 9, 0, 0, 1}, {}, {68, 0, 0, 2, 0, 3}};
    const std::vector<std::vector<uint32_t>> dropped = {{4}, {3, 8}, {}, {}};

    for (size_t piece = 1; piece <= stream.size(); ++piece) {
        SCOPED_TRACE(piece);
        nal_collector_t collector({});
        std::vector<bytes> found;
        std::vector<std::vector<uint32_t>> positions;
        const auto take = [&] {
            if (!collector.complete()) return;
            found.emplace_back(collector.unit().begin(), collector.unit().end());
            positions.emplace_back(collector.dropped_positions().begin(),
                                   collector.dropped_positions().end());
            collector.next_unit();
        };
        for (size_t at = 0; at < stream.size(); take())
            at += collector.collect(std::span(stream).subspan(at, std::min(piece, stream.size() - at)));
        collector.end_stream();
        take();
        EXPECT_EQ(found, units);
        EXPECT_EQ(positions, dropped);
    }
}

size_t largest_block;

TEST(nal_collector_test, keeps_nothing_that_nobody_needs) {
    largest_block = 0;
    nal_collector_t collector({[](size_t size) {
                                   largest_block = std::max(largest_block, size);
                                   return std::malloc(size);
                               },
                               std::free});
    const bytes headers[] = {{66, 1}, {38 << 1, 1}, {45 << 1, 1}, {66, 1 << 3 | 1}};
    const uint8_t contents[] = {0, 0xFF, 7, 7}; // trailing zeros, filler, a reserved type, a layer
    collector.collect(bytes{0, 0, 1});
    for (int i = 0; i < 4; ++i) {
        collector.collect(headers[i]);
        for (int piece = 0; piece < 100; ++piece) collector.collect(bytes(65536, contents[i]));
        collector.collect(bytes{0, 0, 1});
        ASSERT_TRUE(collector.complete());
        EXPECT_TRUE(std::ranges::equal(collector.unit(), headers[i])) << i;
        collector.next_unit();
    }
    EXPECT_LT(largest_block, 1u << 20);

    // A slice whose end is lost, before what is no video.
    collector.expect_pictures(1920 * 1080);
    collector.collect(bytes{19 << 1, 1});
    for (int piece = 0; piece < 1000; ++piece) collector.collect(bytes(65536, 0xFF));
    collector.collect(bytes{0, 0, 1});
    ASSERT_TRUE(collector.complete());
    EXPECT_GT(collector.unit().size(), 1920u * 1080 * 5 / 2);
    EXPECT_LT(largest_block, 40u << 20);
}

TEST(sei_messages_test, records_lead_to_their_payloads) {
    hevc_sei_messages_c messages({});
    std::vector<uint32_t> reported;
    const auto read = [&](const bytes& unit) {
        messages.read_unit(
            unit, [&](const sei_message_record& r) { reported.push_back(uint32_t{r.payload_type}); });
    };
    // Types and sizes above 254 take several bytes; this one moves the records before it to a larger block.
    bytes large = {0xFF, 45, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 5};
    large.insert(large.end(), 8 * 255 + 5, 7);
    large.push_back(0x80);
    read({1, 2, 10, 11, 5, 1, 12, 0x80});
    read(large);
    read({4, 200, 1, 2, 0x80}); // reaches past its end
    EXPECT_EQ(reported, (std::vector<uint32_t>{1, 5, 300}));

    const sei_message_list list = messages.list();
    ASSERT_EQ(list.count, 3u);
    EXPECT_EQ(list.bytes, 3 * 16 + 2 + 1 + 2045u);
    const uint32_t sizes[] = {2, 1, 2045};
    const uint8_t first_bytes[] = {10, 12, 7};
    auto at = reinterpret_cast<const uint8_t*>(list.first);
    for (int i = 0; i < 3; ++i) {
        sei_message_record record; // behind a payload, it lies anywhere
        std::memcpy(&record, at, sizeof record);
        EXPECT_EQ(record.payload_size, sizes[i]);
        EXPECT_EQ(record.payload, at + sizeof record);
        EXPECT_EQ(record.payload[0], first_bytes[i]);
        at += sizeof record + record.payload_size;
    }
}

TEST(sei_messages_test, newest_messages_win) {
    hevc_sei_messages_c messages({});
    uint8_t newest = 0;
    for (int i = 0; i < 60000; ++i) { // of 2 + 254 bytes each
        bytes unit(257, newest = uint8_t(i));
        unit[0] = 5;
        unit[1] = 254;
        messages.read_unit(unit, [](const sei_message_record&) {});
    }
    const sei_message_list list = messages.list();
    EXPECT_EQ(list.bytes, list.count * (16 + 254u));
    EXPECT_LE(list.bytes, 4u << 20);
    EXPECT_GE(list.bytes, 1u << 20);
    sei_message_record last;
    const uint8_t* const at = reinterpret_cast<const uint8_t*>(list.first) + list.bytes - (16 + 254);
    std::memcpy(&last, at, sizeof last);
    EXPECT_EQ(last.payload, at + 16);
    EXPECT_EQ(last.payload[0], newest);
}

} // namespace
