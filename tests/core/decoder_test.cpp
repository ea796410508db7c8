#include "core_host.hpp"

#include "platform/recovery.hpp"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <numeric>

using namespace dec_hevc_core;

namespace {

using pocs = std::vector<int>;

int allocations_left = -1; // negative: all succeed

void* limited_malloc(size_t size) {
    if (allocations_left > 0) --allocations_left;
    return allocations_left ? std::malloc(size) : nullptr;
}
void* limited_memory(const char* name) {
    const bool free = !std::strcmp(name, "free");
    return free ? reinterpret_cast<void*>(&std::free) : reinterpret_cast<void*>(&limited_malloc);
}

struct decoder_test : testing::Test {
    ~decoder_test() override { EXPECT_EQ(caught_fault_count(), 0u); }
};

TEST_F(decoder_test, output_order) {
    const struct {
        const char* stream;
        pocs by_poc, as_coded;
    } cases[] = {
        {"order_cra_with_leading_pictures.hevc",
         {21, 22, 23, 24, 25, 22, 23, 28},
         {23, 21, 22, 25, 24, 23, 22, 28}},
        {"order_end_of_sequence.hevc",
         {4, 5, 0, 2, 3, 6, 7, 8, 9, 10, 13, 15},
         {5, 4, 0, 2, 3, 10, 7, 9, 6, 8, 15, 13}},
        {"order_pictures_not_output.hevc", {0, 1, 4, 6, 7, 10, 11, 13}, {0, 4, 1, 6, 7, 13, 10, 11}},
        {"headers_parameter_sets_again.hevc", {0, 1, 2, 3, 4, 5, 6, 7}, {0, 5, 4, 1, 2, 3, 7, 6}},
    };
    for (const auto& c : cases)
        for (const bool by_poc : {true, false})
            for (const size_t piece : {SIZE_MAX, size_t{1}, size_t{0}})
                for (const uint8_t answer : {0, 1}) {
                    SCOPED_TRACE(testing::Message() << c.stream << " pieces of " << piece);
                    core_host host({.output_by_poc = by_poc});
                    host.answer = answer;
                    host.push(read_stream(c.stream), piece);
                    host.finish();
                    EXPECT_EQ(host.pocs, by_poc ? c.by_poc : c.as_coded);
                }
}

TEST_F(decoder_test, new_resolution) {
    core_host host;
    host.push(read_stream("headers_new_resolution.hevc"));
    host.finish();
    EXPECT_EQ(host.pocs, (pocs{0, 3, 0, 1, 2, 0, 6, 0, 0}));
    EXPECT_EQ(host.widths, (std::vector<int>{120, 120, 130, 130, 130, 54, 54, 128, 178}));
}

// Everything before a seek disappears, and the CRA picture after it drops the RASL pictures 6, 7 and 8, which
// refer to what is not there. The next CRA picture keeps its own, 13.
TEST_F(decoder_test, seek_to_a_cra_picture) {
    const auto units = units_of("order_end_of_sequence.hevc");
    const size_t cra = picture_at(units, 7);
    core_host host;
    for (size_t i = 0; i < cra - 3; ++i) host.push(units[i]);
    host.decoder->flush(true);
    host.pocs.clear();
    for (size_t i = cra; i < units.size(); ++i) host.push(units[i]);
    host.finish();
    EXPECT_EQ(host.pocs, (pocs{9, 10, 13, 15}));
}

// Streams that were cut and joined without an end of sequence unit: the second one begins with a CRA picture,
// and the two RASL pictures behind that refer to nothing. Each comes out in the order that was set when it
// began.
TEST_F(decoder_test, joined_streams) {
    const struct {
        const char* first;
        int pictures;
        bool second_by_poc;
        pocs expected;
    } cases[] = {
        {"order_cra_with_leading_pictures.hevc", 8, true, {21, 22, 23, 24, 25, 20, 21}},
        {"order_cra_with_leading_pictures.hevc", 8, false, {21, 22, 23, 24, 25, 21, 20}},
        {"slices_dependent_segments.hevc", 3, true, {0, 1, 2, 4, 5}}, // of another size
    };
    const auto second = units_of("order_end_of_sequence.hevc");
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.first << ", " << c.second_by_poc);
        core_host host;
        const auto first = units_of(c.first);
        const size_t cut = picture_at(first, c.pictures), end = picture_at(second, 4);
        for (size_t i = 0; i < cut; ++i) host.push(first[i]);
        host.settings.output_by_poc = c.second_by_poc;
        for (size_t i = 0; i < end; ++i) host.push(second[i]);
        host.finish();
        EXPECT_EQ(host.pocs, c.expected);
    }
}

// decode() returns behind the start code of the next unit, which must not get lost.
TEST_F(decoder_test, reset_after_looking_at_the_sps) {
    const stream_bytes stream = read_stream("order_sub_layers.hevc");
    core_host host;
    host.answer = 1;
    std::span<const uint8_t> left = stream;
    while (!host.last_sps) left = left.subspan(host.decoder->decode(left.data(), left.size(), host.status));
    host.decoder->reset();
    host.start();
    host.push(left);
    host.finish();
    EXPECT_EQ(host.pocs.size(), 14u);
}

TEST_F(decoder_test, parameter_sets_between_pictures) {
    const auto units = units_of("order_end_of_sequence.hevc");
    const auto sps = std::find_if(units.begin(), units.end(), [](auto& u) { return type_of(u) == 33; });
    stream_bytes other_level = *sps, cut(sps->begin(), sps->begin() + 20);
    *std::find(other_level.begin(), other_level.end(), 156) = 153;

    const struct {
        const char* name;
        const stream_bytes& sps;
        bool same_entry, sound;
    } cases[] = {
        {"the same again", *sps, true, true},
        // The PPS, which is not sent again, goes on with the new SPS.
        {"changed", other_level, false, true},
        {"damaged", cut, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        core_host host;
        const size_t idr = picture_at(units, 4);
        for (size_t i = 0; i < idr; ++i) host.push(units[i]);
        const sps_t* const before = host.last_sps;
        host.push(c.sps);
        for (size_t i = idr; i < units.size(); ++i) host.push(units[i]);
        host.finish();
        EXPECT_EQ(host.last_sps == before, c.same_entry);
        EXPECT_EQ((host.status & 2) == 0, c.sound);
        EXPECT_EQ(host.pocs, (pocs{4, 5, 0, 2, 3, 6, 7, 8, 9, 10, 13, 15}));
        EXPECT_EQ(host.errors[HEVCIN_ERROR_SLICE], 0u);
    }
}

// Without its first slice a picture is lost, and the slices behind it must not end up in the one before. A
// later slice is missed only by its own picture.
TEST_F(decoder_test, lost_slices) {
    for (const bool first : {true, false}) {
        auto units = units_of("slices_dependent_segments.hevc");
        const size_t at = picture_at(units, 2) + !first;
        const auto behind =
            std::count_if(units.begin() + at + 1, units.begin() + picture_at(units, 3), is_slice);
        units.erase(units.begin() + at);
        core_host host;
        for (const auto& unit : units) host.push(unit);
        host.finish();
        EXPECT_EQ(host.pocs, first ? (pocs{0, 1, 3, 4, 5}) : (pocs{0, 1, 2, 3, 4, 5}));
        EXPECT_EQ(host.errors[HEVCIN_ERROR_SLICE], first ? behind : 0u);
    }
}

// SEI messages stay with their picture, also where those of all layers are sent with TemporalId 0.
TEST_F(decoder_test, temporal_layers) {
    const pocs expected[] = {{0, 1, 6, 7, 10, 12}, {0, 1, 2, 3, 6, 7, 9, 10, 12, 13}};
    const stream_bytes prefix_sei = {0, 0, 1, 39 << 1, 1, 1, 1, 0, 0x80};
    auto units = units_of("order_sub_layers.hevc");
    for (uint32_t layers = 1; layers <= 2; ++layers) {
        core_host host;
        host.decoder->set_temporal_layers(layers);
        for (stream_bytes& unit : units) {
            if (type_of(unit) == 40) unit[4] = 1;
            if (starts_picture(unit)) host.push(prefix_sei);
            host.push(unit);
        }
        host.finish();
        EXPECT_EQ(host.pocs, expected[layers - 1]);
        EXPECT_EQ(host.sei_counts, std::vector<uint32_t>(host.pocs.size(), 2));
    }
}

// A lower limit holds from the next picture on: the one in hand gets its remaining units.
TEST_F(decoder_test, temporal_layers_left_out_while_running) {
    core_host host;
    for (const stream_bytes& unit : units_of("order_sub_layers.hevc")) {
        host.push(unit); // which has been read when the next start code comes
        host.decoder->set_temporal_layers(type_of(unit) == 40 ? 1 : 7);
    }
    host.finish();
    EXPECT_EQ(host.sei_counts, std::vector<uint32_t>(14, 1));
}

// As decoding unit information is sent.
TEST_F(decoder_test, sei_messages_between_the_slices_of_a_picture) {
    core_host host;
    std::vector<uint32_t> expected;
    for (const stream_bytes& unit : units_of("slices_dependent_segments.hevc")) {
        if (starts_picture(unit)) {
            expected.push_back(1); // the hash
        } else if (is_slice(unit)) {
            host.push(stream_bytes{0, 0, 1, 39 << 1, 1, 130, 1, 0x80, 0x80});
            ++expected.back();
        }
        host.push(unit);
    }
    host.finish();
    EXPECT_EQ(host.sei_counts, expected);
}

// Between two segments comes a slice of another sequence, of 14 bits and with a QP that 8 bits don't have, or
// one for which there is no memory.
TEST_F(decoder_test, dependent_segments_go_on_with_their_own_slice) {
    for (const bool has_memory : {true, false}) {
        core_host host({.threading_mode = 0}, limited_memory);
        push_sets(host, {}, {{"dependent_slice_segments_enabled_flag", 1}});
        push_unit(host, 33, write_sps({{"sps_seq_parameter_set_id", 1}, {"bit_depth_luma_minus8", 6}}));
        push_unit(host, 34, write_pps({{"pps_pic_parameter_set_id", 1}, {"pps_seq_parameter_set_id", 1}}));
        const auto push_slice = [&](bool first, unsigned pps, bool dependent, int qp_delta) {
            bit_writer header;
            header.u(2, first << 1);
            header.ue(pps);
            if (!first && pps == 0) header.u(1, dependent);
            if (!first) header.u(5, 9); // slice_segment_address
            if (!dependent) {
                header.ue(2); // I slice
                header.u(2, 0);
                header.se(qp_delta);
            }
            stream_bytes unit = header.finish();
            unit.insert(unit.end(), 9, 0x55);
            push_unit(host, 20, unit);
        };
        push_slice(true, 0, false, 0);
        push_slice(false, has_memory, false, has_memory ? -62 : 0);
        allocations_left = has_memory ? -1 : 0;
        push_unit(host, 38, {}); // by now the slice has been read
        allocations_left = -1;
        push_slice(false, 0, true, 0);
        host.finish();
        EXPECT_EQ(host.errors[HEVCIN_ERROR_MEMORY], has_memory ? 0u : 1u);
        EXPECT_EQ(host.errors[HEVCIN_ERROR_SLICE], has_memory ? 2u : 1u);
        EXPECT_EQ(host.pocs, pocs{0});
    }
}

// An I slice and the delimiter behind it, so that it is read at once. PPS 1 has wavefronts.
void push_picture(core_host& host, uint8_t type, unsigned pps, uint8_t poc) {
    bit_writer header;
    header.u(1, 1);                 // first_slice_segment_in_pic_flag
    if (type == 20) header.u(1, 0); // no_output_of_prior_pics_flag
    header.ue(pps);
    header.ue(2); // slice_type
    if (type != 20) {
        header.u(8, poc);
        header.u(4, 0b0110); // an empty reference picture set, no temporal motion vectors
    }
    header.u(2, 0); // no SAO
    header.se(0);
    if (pps) header.ue(0); // no entry points
    stream_bytes unit = header.finish();
    unit.push_back(0x80);
    push_unit(host, type, unit);
    push_unit(host, 35, {0x50});
}

// A picture that needs another pipeline is lost while others wait for their output.
TEST_F(decoder_test, no_picture_comes_out_in_the_sequence_behind_its_own) {
    bool lost = true;
    for (int enough = 1; lost; ++enough) {
        core_host host({.threading_mode = 0, .output_by_poc = 1}, limited_memory);
        push_sets(host);
        push_unit(host, 34,
                  write_pps({{"pps_pic_parameter_set_id", 1}, {"entropy_coding_sync_enabled_flag", 1}}));
        push_picture(host, 20, 0, 0);
        push_picture(host, 1, 0, 20);
        push_picture(host, 1, 0, 10);
        allocations_left = enough;
        push_picture(host, 1, 1, 15);
        allocations_left = -1;
        push_picture(host, 20, 0, 0);
        for (uint8_t poc = 1; poc < 5; ++poc) push_picture(host, 1, 0, poc);
        host.finish();
        lost = host.errors[HEVCIN_ERROR_MEMORY] != 0;
        EXPECT_EQ(host.pocs, lost ? (pocs{0, 10, 20, 0, 1, 2, 3, 4}) : (pocs{0, 10, 15, 20, 0, 1, 2, 3, 4}))
            << enough;
    }
}

// An SPS that wants to keep more pictures than H.265 allows, for as long as can be said.
TEST_F(decoder_test, absurd_output_limits) {
    core_host host;
    push_sets(host, {{"sps_max_dec_pic_buffering_minus1", 254},
                     {"sps_max_num_reorder_pics", 255},
                     {"sps_max_latency_increase_plus1", 0xFFFFFFFE}});
    pocs expected(200);
    std::iota(expected.begin(), expected.end(), 0);
    for (const int poc : expected) push_picture(host, 1, 0, uint8_t(poc ^ 1));
    host.finish();
    EXPECT_EQ(host.pocs, expected);
}

} // namespace
