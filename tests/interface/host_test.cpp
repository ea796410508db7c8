// The library as a host meets it: through the public header and the exported functions alone.
#include "host.hpp"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <map>
#include <utility>

namespace {

constexpr uint32_t failed = HEVCIN_COMMAND_FAILED, nothing = HEVCIN_COMMAND_NOTHING;

uint32_t fourcc(const char* text) {
    uint32_t code;
    std::memcpy(&code, text, sizeof code);
    return code;
}

TEST(opening, works_without_host_services) {
    video_stream_t* stream = open_hevcin_Video_stream();
    ASSERT_NE(stream, nullptr);
    for (const auto unused :
         {stream->unused0[0], stream->unused0[1], stream->unused0[2], stream->unused4, stream->unused6})
        EXPECT_EQ(unused(), 0u);
    for (const uint64_t word : stream->reserved) EXPECT_EQ(word, 0u);
    stream->close(stream);
}

TEST(opening, uses_no_malloc_that_has_no_free) {
    allocations_left = -1;
    const int before = blocks_out;
    host host([](const char* name) { return std::strcmp(name, "free") ? counted_memory(name) : nullptr; });
    ASSERT_NE(host.stream, nullptr);
    EXPECT_TRUE(host.command(CMD_START) == 0 && host.next_picture(read_stream("sao_8b.hevc")));
    EXPECT_EQ(blocks_out, before);
}

// The n-th allocation fails, for every n: first of the open, then of a whole session.
TEST(opening, gives_null_and_leaks_nothing_when_memory_is_short) {
    const auto data = read_stream("headers_new_resolution.hevc");
    bool opened = false, finished = false;
    for (int n = 0; !finished; ++n) {
        allocations_left = n;
        {
            host host(counted_memory);
            ASSERT_TRUE(host.stream || !opened) << "opened with fewer allocations than " << n;
            if (!host.stream) {
                EXPECT_EQ(blocks_out, 0) << n;
                continue;
            }
            opened = true;
            host.command(CMD_SET_THREADING, HEVCIN_THREADING_OFF);
            if (host.command(CMD_START) != 0) {
                allocations_left = -1;
                EXPECT_EQ(host.command(CMD_START), 0u) << "a start that failed can be tried again";
                allocations_left = 0;
            }
            while (allocations_left && host.next_picture(data)) {
            }
            finished = allocations_left > 0;

            // Nothing of it is left after a reset.
            allocations_left = -1;
            host.command(CMD_RESET);
            host.command(CMD_START);
            host.rewind();
            int pictures = 0;
            while (host.next_picture(data)) ++pictures;
            EXPECT_EQ(pictures, 9) << n;
        }
        ASSERT_EQ(blocks_out, 0) << n;
    }
    allocations_left = -1;
}

// With a "free" that keeps the memory, the host may find the closed object again.
TEST(closing, leaves_an_object_that_does_nothing) {
    static std::vector<void*> freed;
    const auto services = [](const char* name) -> void* {
        void (*const keep)(void*) = [](void* block) { freed.push_back(block); };
        if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(&std::malloc);
        return std::strcmp(name, "free") ? nullptr : reinterpret_cast<void*>(keep);
    };
    video_stream_t* stream = open_hevcin_Video_stream_ex(services, nullptr);
    ASSERT_NE(stream, nullptr);
    stream->close(stream);
    const uint8_t byte = 0;
    EXPECT_EQ(stream->push(stream, &byte, 1), 0u);
    EXPECT_EQ(stream->push(stream, nullptr, 0), 0u);
    EXPECT_EQ(stream->command(stream, 0, CMD_GET_STATUS, nullptr, 0), failed);
    stream->reset(stream);
    stream->close(stream);
    for (void* block : freed) std::free(block);
}

TEST(extensions, write_exactly_their_bytes) {
    EXPECT_EQ(hevcin_Video_GetAPIExt(0), nullptr);
    EXPECT_EQ(hevcin_Video_GetAPIExt(2), nullptr);
    const auto query = reinterpret_cast<hevcin_api_ext_query_t>(hevcin_Video_GetAPIExt(1));
    ASSERT_NE(query, nullptr);
    const std::map<uint32_t, std::string> answers{
        {3, {"\1\0\0\0", 4}}, {4, "5.0.14.0503"}, {5, "ZOZEDOZIZU_V64"}, {2, ""}, {6, ""}};
    for (const auto& [id, answer] : answers) {
        std::string out(80, '\xFF');
        EXPECT_EQ(query(id, out.data()), answer.empty() ? 1u : 0u) << id;
        EXPECT_EQ(out, answer + std::string(80 - answer.size(), '\xFF')) << id;
        EXPECT_EQ(query(id, nullptr), 1u) << id;
    }
}

// Every command on a stream object that was only opened, and on a started one that holds a picture.
TEST(commands, succeed_and_refuse) {
    alignas(8) static uint8_t buffer[sizeof(host_defaults) + 8];
    struct command_case {
        uint32_t code, value;
        void* buf;
        uint32_t size, opened, holding;
    };
    const command_case cases[] = {
        {CMD_RESET, 0, nullptr, 0, 0, 0},
        {CMD_START, 0, nullptr, 0, 0, failed},
        {CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER, nullptr, 0, 0, 0},
        {CMD_GET_STATUS, 0, nullptr, 0, 0, 0},
        {CMD_GET_SEQ_INFO, 0, buffer, 8, failed, 0},
        {CMD_GET_SEQ_INFO, 0, buffer, 7, failed, failed},
        {CMD_GET_SEQ_INFO, 0, nullptr, 8, failed, failed},
        {CMD_GET_SEQ_INFO_EX, 0, buffer, 8, failed, 0},
        {CMD_GET_PIC_INFO, 0, buffer, 8, failed, 0},
        {CMD_GET_PIC_INFO, 0, nullptr, 8, failed, failed},
        {CMD_GET_PIC_INFO_EX, 0, buffer, 8, failed, 0},
        {CMD_GET_PIC_INFO_EX, 0, buffer, 7, failed, failed},
        {CMD_GET_FRAME, 0, buffer, sizeof(frame_record), failed, 0},
        {CMD_GET_FRAME, 0, nullptr, sizeof(frame_record), failed, failed},
        {CMD_ADD_USER_DATA, 0, buffer, 20, 0, 0},
        {CMD_ADD_USER_DATA, 0, nullptr, 20, failed, failed},
        {CMD_ADD_USER_DATA2, 0, buffer, 20, 0, 0},
        {CMD_ADD_USER_DATA2, 0, nullptr, 20, failed, failed},
        {CMD_GET_USER_DATA, 0, buffer, 0, failed, nothing},
        {CMD_GET_USER_DATA2, 0, buffer, 0, nothing, nothing},
        {CMD_FLUSH, 0, nullptr, 0, 0, 0},
        {CMD_GET_AND_CLEAR_STATUS, 0, nullptr, 0, 0, 0},
        {CMD_SET_THREADING, 7, nullptr, 0, 0, 0},
        {CMD_SET_THREADING_ALT, 2, nullptr, 0, 0, 0},
        {CMD_SET_THREADS, 3, nullptr, 0, 0, 0},
        {CMD_SET_THREADS_ALT, 3, nullptr, 0, 0, 0},
        {CMD_SET_MODE_B, 2, nullptr, 0, 0, 0},
        {CMD_SET_TEMPORAL_LAYERS, 8, nullptr, 0, 0, 0},
        {CMD_GET_VPS, 0, buffer, 8, failed, 0},
        {CMD_GET_SPS, 0, buffer, 8, failed, 0},
        {CMD_GET_PPS, 0, buffer, 8, failed, 0},
        {CMD_GET_PPS, 0, buffer, 7, failed, failed},
        {CMD_GET_SPS, 0, nullptr, 8, failed, failed},
        {CMD_STOP, 0, nullptr, 0, 0, 0},
        {CMD_GET_SEI, 0, buffer, sizeof(sei_message_list), nothing, 0},
        {CMD_GET_SEI, 0, nullptr, 0, failed, failed},
        {CMD_NOP, 0, nullptr, 0, 0, 0},
        {CMD_GET_DEFAULTS, 0, buffer, 1684, 0, 0},
        {CMD_GET_DEFAULTS, 0, buffer, 1683, failed, failed},
        {CMD_GET_DEFAULTS, 0, buffer, 1685, failed, failed},
        {CMD_GET_DEFAULTS, 0, nullptr, 1684, failed, failed},
        {0, 0, buffer, 8, failed, failed},
        {0x10005, 0, buffer, 8, failed, failed},
        {0xFFFFFFFF, 0, buffer, 8, failed, failed},
    };
    const auto data = read_stream("hash_crc.hevc");
    for (const command_case& c : cases) {
        for (const bool holding : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << std::hex << c.code << " size " << c.size << " holding " << holding);
            host host;
            ASSERT_TRUE(!holding || (host.command(CMD_START) == 0 && host.next_picture(data)));
            std::memset(buffer, 0, sizeof buffer);
            EXPECT_EQ(host.command(c.code, c.value, c.buf, c.size), holding ? c.holding : c.opened);
        }
    }
}

TEST(commands, defaults_block) {
    host host;
    std::vector<uint32_t> words(423, 0xAAAAAAAA), expected(423, 0);
    ASSERT_EQ(host.command(CMD_GET_DEFAULTS, 0, &words[1], 1684), 0u);
    expected[0] = expected[422] = 0xAAAAAAAA;
    expected[1] = 1684;
    expected[2] = 3;
    expected[1 + 8 / 4] = 128;
    expected[1 + 856 / 4] = expected[1 + 864 / 4] = 1;
    EXPECT_EQ(words, expected);
}

TEST(commands, choose_the_temporal_sub_layers) {
    const auto data = read_stream("order_sub_layers.hevc"); // four of them
    for (const auto& [layers, pictures] : {std::pair{0u, 14u}, {1, 6}, {2, 10}, {3, 11}, {7, 14}, {8, 14}}) {
        host host;
        host.command(CMD_SET_TEMPORAL_LAYERS, layers);
        host.command(CMD_START);
        EXPECT_EQ(play(host, data).size(), pictures) << layers;
    }
}

TEST(commands, stop_until_the_next_start) {
    host host;
    host.command(CMD_START);
    ASSERT_TRUE(host.next_picture(read_stream("hash_crc.hevc")));
    host.command(CMD_STOP);
    frame_record frame{};
    EXPECT_EQ(host.command(CMD_GET_FRAME, 0, &frame, sizeof frame), failed);
    EXPECT_EQ(host.command(CMD_START), 0u);
}

TEST(push, stops_for_parameter_sets_only_before_the_start) {
    const auto data = read_stream("hash_crc.hevc");
    const auto size = uint32_t(data.size());
    host host;
    uint32_t taken = host.stream->push(host.stream, data.data(), size);
    EXPECT_EQ(host.command(CMD_GET_STATUS), HEVCIN_STATUS_SPS | HEVCIN_STATUS_STOPPED);
    ASSERT_LT(taken, size);
    EXPECT_EQ(host.stream->push(host.stream, data.data() + taken, size - taken), 0u);
    EXPECT_EQ(host.get<sequence_info>(CMD_GET_SEQ_INFO)->width, 40u);
    EXPECT_EQ(host.command(CMD_GET_AND_CLEAR_STATUS), HEVCIN_STATUS_SPS | HEVCIN_STATUS_STOPPED);
    EXPECT_EQ(host.command(CMD_GET_STATUS), 0u);
    taken += host.stream->push(host.stream, data.data() + taken, size - taken);
    EXPECT_EQ(host.command(CMD_GET_AND_CLEAR_STATUS), HEVCIN_STATUS_PPS | HEVCIN_STATUS_STOPPED);

    ASSERT_EQ(host.command(CMD_START), 0u);
    host.rewind();
    EXPECT_EQ(host.stream->push(host.stream, data.data(), 0), 0u);
    host.stream->push(host.stream, data.data(), taken); // the sets again
    EXPECT_EQ(host.command(CMD_GET_STATUS) & HEVCIN_STATUS_STOPPED, 0u);
}

std::string reasons;
int keep_reason(const char* format, ...) {
    char line[256];
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    reasons += line;
    return length;
}
void* find_reasons(const char* service) {
    return std::strcmp(service, "err_printf") ? nullptr : reinterpret_cast<void*>(&keep_reason);
}

TEST(push, goes_on_after_an_error_and_tells_the_reason) {
    reasons.clear();
    host host(find_reasons);
    host.command(CMD_START);
    const std::vector<uint8_t> unspecified{0, 0, 1, 41 << 1, 1, 0x80, 0, 0, 1};
    const std::vector<uint8_t> of_applications{0, 0, 1, 62 << 1, 1, 0x80, 0, 0, 1};
    EXPECT_EQ(host.stream->push(host.stream, of_applications.data(), 9), 9u);
    EXPECT_EQ(reasons, "");
    EXPECT_EQ(host.stream->push(host.stream, unspecified.data(), 9), 9u);
    EXPECT_EQ(reasons, "ERROR: Unspecified NALU type.");
    EXPECT_EQ(host.stream->push(host.stream, unspecified.data(), 9), 0u) << "before the error is cleared";
    EXPECT_EQ(host.stream->push(host.stream, nullptr, 0), 1u);
    EXPECT_EQ(host.command(CMD_GET_AND_CLEAR_STATUS), HEVCIN_STATUS_ERROR);
    EXPECT_TRUE(host.next_picture(read_stream("hash_crc.hevc")));
}

TEST(push, tells_which_parameter_set_is_missing) {
    for (const auto& [type, name] : {std::pair{33, "SPS"}, {34, "PPS"}}) {
        stream_units units = units_of("order_sub_layers.hevc");
        std::erase_if(units, [type = type](const stream_bytes& unit) { return type_of(unit) == type; });
        const stream_bytes data = joined(units);
        host host(find_reasons);
        for (int stream = 0; stream < 2; ++stream) {
            reasons.clear();
            host.command(CMD_START);
            EXPECT_FALSE(host.next_picture(data));
            EXPECT_EQ(reasons,
                      "ERROR: The " + std::string(name) + " that slices refer to is missing or was refused.");
            host.command(CMD_RESET);
            host.rewind();
        }
    }
}

TEST(push, tells_that_the_base_layer_is_elsewhere) {
    auto data = read_stream("hash_crc.hevc");
    constexpr uint8_t vps[] = {0, 0, 1, 32 << 1, 1};
    auto first_byte = std::search(data.begin(), data.end(), vps, std::end(vps)) + std::size(vps);
    ASSERT_EQ(*first_byte & 0x0C, 0x0C);
    *first_byte &= ~0x08; // vps_base_layer_internal_flag
    reasons.clear();
    host host(find_reasons);
    host.command(CMD_START);
    EXPECT_FALSE(host.next_picture(data));
    EXPECT_EQ(reasons, "ERROR: Streams without a base layer of their own aren't supported."
                       "ERROR: The VPS that slices refer to is missing or was refused.");
}

// Reset in the middle of a unit, then the same stream again: as after the start, without another start
// command.
TEST(reset, leaves_a_started_stream_ready) {
    const auto data = read_stream("order_sub_layers.hevc");
    host host;
    host.command(CMD_START);
    auto play = [&] {
        int pictures = 0;
        host.rewind();
        while (host.next_picture(data)) ++pictures;
        return pictures;
    };
    const int pictures = play();
    EXPECT_GT(pictures, 3);
    host.rewind();
    ASSERT_TRUE(host.next_picture(data));
    host.stream->push(host.stream, data.data(), 100);
    host.stream->reset(host.stream);
    host.command(CMD_GET_AND_CLEAR_STATUS);
    EXPECT_EQ(play(), pictures);
    EXPECT_EQ(host.command(CMD_START), failed);
    EXPECT_EQ(host.command(CMD_RESET), 0u);
    EXPECT_EQ(host.command(CMD_START), 0u);
    EXPECT_EQ(play(), pictures);
    EXPECT_EQ(host.errors, 0) << "the unit that was cut off is forgotten";

    // With a picture that the host has not looked at.
    host.command(CMD_SET_THREADING, HEVCIN_THREADING_OFF);
    for (size_t at = 0; !(host.command(CMD_GET_STATUS) & HEVCIN_STATUS_PICTURE);) {
        host.command(CMD_GET_AND_CLEAR_STATUS);
        at += host.stream->push(host.stream, data.data() + at, uint32_t(data.size() - at));
    }
    host.stream->reset(host.stream);
    EXPECT_EQ(host.stream->push(host.stream, data.data(), 9), 9u);
}

TEST(frame, is_cropped_and_named) {
    struct frame_case {
        const char* stream;
        const char* fourcc;
    };
    for (const auto& [stream, code] : {frame_case{"odd_size_cropped.hevc", "I420"},
                                       {"inter_14b.hevc", "X014"},
                                       {"extremes_luma9_chroma13.hevc", "X009"}}) {
        SCOPED_TRACE(stream);
        const picture_frame_info* info = nullptr; // the whole picture
        const auto services = [](const char* name) -> void* {
            const host_callback_t keep = [](const void* record, void* application) {
                *static_cast<const void**>(application) = record;
                return 1;
            };
            return std::strcmp(name, "pic_output_callback") ? nullptr : reinterpret_cast<void*>(keep);
        };
        host host(services, &info);
        host.command(CMD_START);
        ASSERT_TRUE(host.next_picture(read_stream(stream)));
        ASSERT_NE(info, nullptr);

        frame_record frame;
        std::memset(&frame, 0xAB, sizeof frame);
        const frame_record before = frame;
        EXPECT_EQ(host.command(CMD_GET_FRAME, 0, &frame, sizeof frame), failed) << "no such format";
        EXPECT_EQ(std::memcmp(&frame, &before, sizeof frame), 0);

        frame.fourcc = 0;
        ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &frame, sizeof frame), 0u);
        const sps_t& sps = *info->sps;
        const int left = sps.conf_win_left_offset, right = sps.conf_win_right_offset;
        const int top = sps.conf_win_top_offset, bottom = sps.conf_win_bottom_offset;
        EXPECT_EQ(frame.fourcc, fourcc(code));
        EXPECT_EQ(frame.width, sps.pic_width_in_luma_samples - 2u * (left + right));
        EXPECT_EQ(frame.height, sps.pic_height_in_luma_samples - 2u * (top + bottom));
        for (int i = 0; i < 3; ++i) {
            const int bytes = (i ? sps.BitDepthC : sps.BitDepthY) > 8 ? 2 : 1, part = i ? 1 : 2;
            EXPECT_EQ(frame.strides[i], info->stride[i]);
            EXPECT_EQ(frame.planes[i] - info->plane[i], part * (top * int(info->stride[i]) + left * bytes));
        }
        EXPECT_EQ(frame.reserved12, before.reserved12);
        EXPECT_EQ(frame.reserved40, before.reserved40);
        EXPECT_EQ(std::memcmp(frame.reserved60, before.reserved60, sizeof frame.reserved60), 0);
    }
}

// Or a copy would go into pictures that others refer to, or into memory that is gone. Hosts keep their
// records for the next stream.
TEST(frame, is_native_in_records_that_come_back) {
    const auto data = read_stream("inter_weighted_p.hevc");
    frame_record in_turn[4]{};
    for (int stream = 0; stream < 2; ++stream) {
        host host;
        host.command(CMD_START);
        for (frame_record& record : in_turn) {
            ASSERT_TRUE(host.next_picture(data));
            frame_record fresh{};
            ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &fresh, sizeof fresh), 0u);
            ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &record, sizeof fresh), 0u);
            EXPECT_EQ(record.planes[0], fresh.planes[0]) << stream;
        }
    }
}

TEST(information, tells_aspect_rate_and_fields) {
    const auto data = read_stream("encoder_fields_aspect.hevc");
    host host;
    host.command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER);
    host.command(CMD_START);
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(host.next_picture(data));
        const auto* sequence = host.get<sequence_info>(CMD_GET_SEQ_INFO_EX);
        EXPECT_EQ(sequence->width, 320u);
        EXPECT_EQ(sequence->height, 180u);
        EXPECT_EQ(sequence->aspect_ratio_idc, 3u);
        EXPECT_EQ(sequence->display_aspect_width, 160u); // 320 * 10 : 180 * 11
        EXPECT_EQ(sequence->display_aspect_height, 99u);
        EXPECT_EQ(sequence->time_scale / sequence->num_units_in_tick, 25u);
        const auto* picture = host.get<picture_info>(CMD_GET_PIC_INFO_EX);
        EXPECT_EQ(picture->poc, i);
        EXPECT_EQ(picture->field, i % 2 ? 2u : 1u);
        EXPECT_EQ(picture->field_seq, 1u);
        EXPECT_EQ(picture->progressive, 0u);
    }
    host.command(CMD_RESET);
    host.command(CMD_START);
    host.rewind();
    ASSERT_TRUE(host.next_picture(read_stream("order_sub_layers.hevc")));
    EXPECT_EQ(host.get<sequence_info>(CMD_GET_SEQ_INFO_EX)->time_scale, UINT32_MAX);
    EXPECT_EQ(host.get<sequence_info>(CMD_GET_SEQ_INFO_EX)->sub_layers, 4u);
    EXPECT_EQ(host.get<picture_info>(CMD_GET_PIC_INFO_EX)->progressive, 1u);
}

// Refused ones come in between, and take the places of those that the host looks at.
TEST(information, is_of_the_parameter_sets_accepted_last) {
    const auto sets = units_of("encoder_fade.hevc");
    stream_units refused = units_of("inter_weighted_p.hevc");
    std::erase_if(refused, [](const stream_bytes& unit) { return type_of(unit) != 33; });
    refused[0][6] |= 0x40;                                                        // general_profile_space
    refused.push_back({0, 0, 1, 34 << 1, 1, 0xC0, 0x71, 0x87, 0xE1, 0x20, 0, 0}); // tiles and wavefronts
    host host(find_reasons);
    const auto push = [&](const stream_bytes& data) {
        for (size_t at = 0; at < data.size(); host.command(CMD_GET_AND_CLEAR_STATUS))
            at += host.stream->push(host.stream, data.data() + at, uint32_t(data.size() - at));
    };
    push(joined({sets.begin(), sets.begin() + 3}));
    reasons.clear();
    for (int i = 0; i < 3; ++i) push(joined(refused));
    push({0, 0, 1});
    EXPECT_NE(reasons.find("SPS contains"), std::string::npos);
    EXPECT_NE(reasons.find("PPS contains"), std::string::npos);
    EXPECT_EQ(host.get<sequence_info>(CMD_GET_SEQ_INFO)->width, 96u);
    EXPECT_EQ(host.get<sps_t>(CMD_GET_SPS)->profile_tier_level.general.profile_space, 0);
    EXPECT_EQ(host.get<pps_t>(CMD_GET_PPS)->tiles_enabled_flag, 0);
}

TEST(user_data, comes_back_with_the_picture) {
    host host;
    host.command(CMD_START);
    char first[] = "to travel with the picture", second[] = "identifier 16 b. and more";
    EXPECT_EQ(host.command(CMD_ADD_USER_DATA, 0, first, sizeof first), 0u);
    EXPECT_EQ(host.command(CMD_ADD_USER_DATA2, 0, second, sizeof second), 0u);
    ASSERT_TRUE(host.next_picture(read_stream("hash_crc.hevc")));
    EXPECT_STREQ(host.get<char>(CMD_GET_USER_DATA), first);
    EXPECT_STREQ(host.get<char>(CMD_GET_USER_DATA2), second);
    EXPECT_EQ(host.get<char>(CMD_GET_USER_DATA), nullptr) << "taken twice";
}

TEST(callbacks, all_get_their_records) {
    static std::map<std::string, std::atomic<int>> calls;
    for (const char* name :
         {"sps_callback", "pps_callback", "vps_callback", "sei_callback", "slice_header_callback",
          "nalu_callback", "pic_callback", "pic_decoded_callback", "pic_output_callback"})
        calls[name] = 0;
    // One function for each name, told apart by a template argument.
    static const auto functions = []<size_t... I>(std::index_sequence<I...>) {
        return std::array<host_callback_t, sizeof...(I)>{[](const void* record, void* application) {
            if (record && application == &calls) ++std::next(calls.begin(), I)->second;
            return 0;
        }...};
    }
    (std::make_index_sequence<9>());
    host host(
        [](const char* name) -> void* {
            const auto found = calls.find(name);
            if (found == calls.end()) return nullptr;
            return reinterpret_cast<void*>(functions[std::distance(calls.begin(), found)]);
        },
        &calls);
    host.command(CMD_START);
    const auto data = read_stream("hash_crc.hevc"); // two pictures of one slice
    while (host.next_picture(data)) {
    }
    const std::map<std::string, int> expected{
        {"sps_callback", 1}, {"pps_callback", 2},          {"vps_callback", 1},
        {"sei_callback", 2}, {"slice_header_callback", 2}, {"nalu_callback", 10},
        {"pic_callback", 2}, {"pic_decoded_callback", 2},  {"pic_output_callback", 2}};
    EXPECT_EQ((std::map<std::string, int>(calls.begin(), calls.end())), expected);
}

// What a host throws ends at its callback, and nobody waits for a picture that it was about.
TEST(callbacks, may_throw) {
    const auto services = [](const char* name) -> void* {
        const host_callback_t callback = [](const void*, void*) -> int { throw 1; };
        return std::strstr(name, "_callback") && std::strcmp(name, "error_callback")
                   ? reinterpret_cast<void*>(callback)
                   : nullptr;
    };
    const auto data = read_stream("order_sub_layers.hevc");
    for (const uint32_t threading : all_threadings) {
        host plain, host(services);
        plain.command(CMD_START);
        host.command(CMD_SET_THREADING, threading);
        host.command(CMD_START);
        EXPECT_TRUE(play(host, data) == play(plain, data)) << threading;
    }
}

// They get none on threads of the decoder: the host's may let go of it, or have it converted, meanwhile. Nor
// do they take a picture's bit out of the status word there.
TEST(callbacks, may_ask_for_the_held_picture) {
    static host* calling;
    static const auto ask = [] {
        static thread_local uint8_t samples[640 * 360 * 4];
        frame_record copy{};
        copy.width = 640;
        copy.height = 360;
        copy.fourcc = fourcc("BGRA");
        copy.planes[0] = samples;
        copy.strides[0] = 4 * copy.width;
        calling->get<picture_info>(CMD_GET_PIC_INFO_EX);
        return calling->command(CMD_GET_FRAME, 0, &copy, sizeof copy);
    };
    const auto services = [](const char* name) -> void* {
        const host_callback_t callback = [](const void*, void*) {
            const bool on_worker = gettid() != getpid();
            for (int i = 0; on_worker && i < 1000; ++i) calling->command(CMD_GET_AND_CLEAR_STATUS);
            return ask(), 1;
        };
        return std::strcmp(name, "pic_decoded_callback") ? nullptr : reinterpret_cast<void*>(callback);
    };
    const auto data = read_stream("landscape.hevc");
    for (const uint32_t threading : all_threadings) {
        host host(services);
        calling = &host;
        host.command(CMD_SET_THREADING, threading);
        host.command(CMD_SET_THREADS, 2);
        host.command(CMD_START);
        int pictures = 0;
        while (host.next_picture(data)) pictures += ask() == 0;
        EXPECT_EQ(pictures, 75) << threading;
    }
}

// Whatever would pull the stream from under the call that is running is refused, in every callback.
TEST(callbacks, may_not_change_the_stream) {
    static host* calling;
    static std::atomic<int> refused, let_through;
    static const auto interfere = [] {
        const uint8_t byte = 0;
        video_stream_t* const stream = calling->stream;
        bool sound = stream->push(stream, &byte, 1) == 0 && stream->push(stream, nullptr, 0) == 0;
        for (const uint32_t code : {CMD_RESET, CMD_FLUSH}) sound &= calling->command(code) == failed;
        stream->reset(stream);
        ++(sound ? refused : let_through);
        return 1;
    };
    const auto services = [](const char* name) -> void* {
        const host_callback_t callback = [](const void*, void*) { return interfere(); };
        const host_error_callback_t error_callback = [](uint32_t, void*) { return interfere(); };
        if (!std::strcmp(name, "error_callback")) return reinterpret_cast<void*>(error_callback);
        return std::strstr(name, "_callback") ? reinterpret_cast<void*>(callback) : nullptr;
    };
    const auto data = read_stream("order_sub_layers.hevc");
    for (const uint32_t threading : all_threadings) {
        refused = let_through = 0;
        host plain, host(services);
        calling = &host;
        plain.command(CMD_START);
        host.command(CMD_SET_THREADING, threading);
        host.command(CMD_START);
        EXPECT_TRUE(play(host, data) == play(plain, data)) << threading;
        EXPECT_GT(refused, 50);
        EXPECT_EQ(let_through, 0);
    }
}

} // namespace
