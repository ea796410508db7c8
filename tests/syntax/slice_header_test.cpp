#include "syntax/slice_header.hpp"

#include "syntax_writer.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

using namespace dec_hevc_core;

namespace {

enum : uint8_t { trail_n = 0, trail_r = 1, tsa_n = 2, rasl_r = 9, bla_w_lp = 16, idr_n_lp = 20, cra = 21 };
enum : uint8_t { b = 0, p = 1, i = 2 };

unsigned choice_bits(size_t count) { return std::bit_width(count - 1); }

struct slice_header_test : testing::Test {
    // Both with id 0, and a VPS.
    void store_sets(const elements& sps, const elements& pps = {}) {
        store(parse_vps, sets.vps, write_vps());
        store(parse_sps, sets.sps, write_sps(sps));
        store(parse_pps, sets.pps, write_pps(pps));
    }
    template <class Parse, class Store>
    static void store(Parse parse, Store& store, const std::vector<uint8_t>& payload) {
        bit_reader reader(payload);
        ASSERT_TRUE(parse(store, reader));
    }

    // Writes the header as the current sets want it, `data` behind it, and reads it again.
    bool read(uint8_t nal_unit_type, uint8_t type, const elements& chosen = {},
              std::vector<uint8_t> data = {1}) {
        const sps_t& sps = *sets.sps.current(0);
        const pps_t& pps = *sets.pps.current(0);
        syntax_writer w(chosen);
        w.u(16, "nal_unit_header", nal_unit_type << 9 | 1);
        const bool first = w.u(1, "first_slice_segment_in_pic_flag", 1) != 0;
        if (nal_unit_type >= 16) w.u(1, "no_output_of_prior_pics_flag");
        w.ue("slice_pic_parameter_set_id");
        const bool dependent =
            !first && pps.dependent_slice_segments_enabled_flag && w.u(1, "dependent_slice_segment_flag");
        const size_t ctbs =
            (sps.pic_width_in_luma_samples + 63) / 64 * ((sps.pic_height_in_luma_samples + 63) / 64);
        if (!first) w.u(choice_bits(ctbs), "slice_segment_address", 1);
        if (!dependent) write_slice(w, sps, pps, nal_unit_type, type);
        if (pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag)
            if (const int64_t count = w.ue("num_entry_point_offsets")) {
                const auto length = unsigned(w.ue("offset_len_minus1", 7) + 1);
                for (int64_t k = 0; k < count; ++k) w.u(length, "entry_point_offset_minus1");
            }
        if (pps.slice_segment_header_extension_present_flag) {
            const int64_t length = w.ue("slice_segment_header_extension_length");
            for (int64_t k = 0; k < std::min<int64_t>(length, 9); ++k) w.u(8, "extension_byte");
        }
        unit = w.finish();
        header_size = unit.size();
        unit.insert(unit.end(), data.begin(), data.end());
        return parse();
    }

    static void write_slice(syntax_writer& w, const sps_t& sps, const pps_t& pps, uint8_t nal_unit_type,
                            uint8_t type) {
        w.u(pps.num_extra_slice_header_bits, "slice_reserved_flag");
        type = uint8_t(w.ue("slice_type", type));
        if (pps.output_flag_present_flag) w.u(1, "pic_output_flag");
        bool temporal_mvp = false;
        if (nal_unit_type != idr_n_lp) {
            w.u(sps.log2_max_pic_order_cnt_lsb, "slice_pic_order_cnt_lsb");
            const unsigned count = sps.num_short_term_ref_pic_sets;
            if (!w.u(1, "short_term_ref_pic_set_sps_flag"))
                write_st_ref_pic_set(w, count > 0, true,
                                     count ? sps.st_ref_pic_set[count - 1].num_entries : 0);
            else if (count > 1)
                w.u(choice_bits(count), "short_term_ref_pic_set_idx");
            if (sps.long_term_ref_pics_present_flag) {
                const unsigned candidates = sps.num_long_term_ref_pics_sps;
                const int64_t from_sps = candidates ? w.ue("num_long_term_sps") : 0;
                const int64_t total = from_sps + w.ue("num_long_term_pics");
                for (int64_t k = 0; k < total; ++k) {
                    if (k < from_sps)
                        w.u(choice_bits(candidates), "lt_idx_sps");
                    else
                        w.u(sps.log2_max_pic_order_cnt_lsb, "poc_lsb_lt"),
                            w.u(1, "used_by_curr_pic_lt_flag", 1);
                    if (w.u(1, "delta_poc_msb_present_flag")) w.ue("delta_poc_msb_cycle_lt");
                }
            }
            temporal_mvp = sps.sps_temporal_mvp_enabled_flag && w.u(1, "slice_temporal_mvp_enabled_flag");
        }
        w.u(1, "slice_sao_luma_flag");
        w.u(1, "slice_sao_chroma_flag");
        if (type != i) write_inter(w, pps, type, temporal_mvp);
        w.se("slice_qp_delta");
        if (pps.pps_slice_chroma_qp_offsets_present_flag)
            w.se("slice_cb_qp_offset"), w.se("slice_cr_qp_offset");
        if (pps.deblocking_filter_override_enabled_flag && w.u(1, "deblocking_filter_override_flag") &&
            !w.u(1, "slice_deblocking_filter_disabled_flag"))
            w.se("slice_beta_offset_div2"), w.se("slice_tc_offset_div2");
    }

    static void write_inter(syntax_writer& w, const pps_t& pps, uint8_t type, bool temporal_mvp) {
        int64_t active[2] = {pps.num_ref_idx_l0_default_active,
                             type == b ? pps.num_ref_idx_l1_default_active : 0};
        if (w.u(1, "num_ref_idx_active_override_flag"))
            for (int list = 0; list <= (type == b); ++list)
                active[list] = w.ue("num_ref_idx_active_minus1") + 1;
        if (pps.lists_modification_present_flag) // tests with it have 3 pictures to choose from
            for (int list = 0; list <= (type == b); ++list)
                if (w.u(1, "ref_pic_list_modification_flag"))
                    for (int64_t k = 0; k < active[list]; ++k) w.u(2, "list_entry");
        if (type == b) w.u(1, "mvd_l1_zero_flag");
        if (pps.cabac_init_present_flag) w.u(1, "cabac_init_flag");
        if (temporal_mvp) {
            const bool from_l0 = type != b || w.u(1, "collocated_from_l0_flag", 1);
            if (active[!from_l0] > 1) w.ue("collocated_ref_idx");
        }
        if (type == b ? pps.weighted_bipred_flag : pps.weighted_pred_flag) {
            w.ue("luma_log2_weight_denom", 6);
            w.se("delta_chroma_log2_weight_denom");
            for (const int64_t count : active) {
                std::vector<bool> luma, chroma;
                for (int64_t k = 0; k < count; ++k) luma.push_back(w.u(1, "luma_weight_flag"));
                for (int64_t k = 0; k < count; ++k) chroma.push_back(w.u(1, "chroma_weight_flag"));
                for (int64_t k = 0; k < count; ++k) {
                    if (luma[k]) w.se("delta_luma_weight"), w.se("luma_offset");
                    for (int c = 0; chroma[k] && c < 2; ++c)
                        w.se("delta_chroma_weight"), w.se("delta_chroma_offset");
                }
            }
        }
        w.ue("five_minus_max_num_merge_cand");
    }

    bool parse() {
        bit_reader reader(unit);
        nal_header_t nal{};
        if (!parse_nal_header(nal, reader)) return false;
        const bool sound =
            parse_slice_header(header, nal, reader, {sets, dropped, substreams, first_of_sequence});
        if (sound) {
            EXPECT_EQ(reader.byte_position(), header_size);
        }
        return sound;
    }

    parameter_sets sets{allocator_pair{}};
    slice_header_t header{};
    std::vector<uint8_t> unit;
    size_t header_size = 0;
    std::vector<uint32_t> dropped;
    substream_table substreams{};
    bool first_of_sequence = false;
};

std::vector<int> deltas(const st_ref_pic_set_t& set) {
    return {set.DeltaPoc, set.DeltaPoc + set.num_entries};
}

} // namespace

TEST(nal_header, takes_only_units_of_the_base_layer) {
    const auto parse = [](uint8_t first, uint8_t second, nal_header_t& header) {
        const uint8_t unit[] = {first, second};
        bit_reader reader(unit);
        return parse_nal_header(header, reader);
    };
    nal_header_t header{};
    EXPECT_TRUE(parse(33 << 1, 3, header));
    EXPECT_EQ(header.nal_unit_type, 33);
    EXPECT_EQ(header.TemporalId, 2);
    EXPECT_TRUE(parse(33 << 1, 0, header));
    EXPECT_EQ(header.TemporalId, -1);
    EXPECT_FALSE(parse(0x80 | 33 << 1, 1, header)); // forbidden_zero_bit
    EXPECT_FALSE(parse(33 << 1, 1 << 3 | 1, header));
    EXPECT_FALSE(parse(33 << 1 | 1, 1, header));
}

TEST_F(slice_header_test, picture_order_counts) {
    store_sets({});
    const struct {
        uint8_t nal_unit_type;
        int lsb, expected, previous; // `previous` counts for the next one
        bool first_of_sequence = false;
    } pictures[] = {
        {idr_n_lp, 0, 0, 0},       {trail_r, 200, -56, -56}, {cra, 250, 250 - 256, -6},
        {bla_w_lp, 250, 250, 250}, {trail_r, 2, 258, 258},   {tsa_n, 100, 356, 258},
        {rasl_r, 100, 356, 258},   {trail_r, 240, 240, 240}, {cra, 10, 266, 266},
        {cra, 10, 10, 10, true},
    };
    for (const auto& picture : pictures) {
        first_of_sequence = picture.first_of_sequence;
        ASSERT_TRUE(read(picture.nal_unit_type, i, {{"slice_pic_order_cnt_lsb", picture.lsb}}));
        EXPECT_EQ(header.PicOrderCntVal, picture.expected);
        EXPECT_EQ(header.prev_tid0_poc, picture.previous);
    }
    // Further slices of a CRA picture do not know that it began the sequence.
    first_of_sequence = false;
    ASSERT_TRUE(read(cra, i, {{"first_slice_segment_in_pic_flag", 0}, {"slice_pic_order_cnt_lsb", 10}}));
    EXPECT_EQ(header.PicOrderCntVal, 10);
}

TEST_F(slice_header_test, p_slice_with_weights_and_modified_list) {
    store_sets({{"num_short_term_ref_pic_sets", 3}, {"num_negative_pics", 3}, {"bit_depth_luma_minus8", 2}},
               {{"weighted_pred_flag", 1},
                {"lists_modification_present_flag", 1},
                {"cabac_init_present_flag", 1},
                {"init_qp_minus26", 4},
                {"pps_slice_chroma_qp_offsets_present_flag", 1},
                {"num_extra_slice_header_bits", 3},
                {"output_flag_present_flag", 1},
                {"slice_segment_header_extension_present_flag", 1}});
    ASSERT_TRUE(read(trail_r, p,
                     {{"slice_pic_order_cnt_lsb", 20},
                      {"short_term_ref_pic_set_sps_flag", 1},
                      {"short_term_ref_pic_set_idx", 2},
                      {"slice_temporal_mvp_enabled_flag", 1},
                      {"slice_sao_chroma_flag", 1},
                      {"num_ref_idx_active_override_flag", 1},
                      {"num_ref_idx_active_minus1", 2},
                      {"ref_pic_list_modification_flag", 1},
                      {"list_entry[0]", 2},
                      {"list_entry[1]", 1},
                      {"cabac_init_flag", 1},
                      {"collocated_ref_idx", 2},
                      {"delta_chroma_log2_weight_denom", -1},
                      {"luma_weight_flag[1]", 1},
                      {"delta_luma_weight", -20},
                      {"luma_offset", -3},
                      {"chroma_weight_flag[2]", 1},
                      {"delta_chroma_weight[0]", -32},
                      {"delta_chroma_offset[0]", 100}, // with the weight 0 in place of 32: 228, clipped
                      {"delta_chroma_weight[1]", 16},
                      {"delta_chroma_offset[1]", 10},
                      {"five_minus_max_num_merge_cand", 4},
                      {"slice_qp_delta", -7},
                      {"slice_cb_qp_offset", -12},
                      {"slice_cr_qp_offset", 12},
                      {"slice_segment_header_extension_length", 3}}));
    EXPECT_EQ(header.slice_type, p);
    EXPECT_EQ(header.pic_output_flag, 0);
    EXPECT_EQ(header.ref_pic_set, &sets.sps.current(0)->st_ref_pic_set[2]);
    EXPECT_EQ(header.slice_sao_luma_flag, 0);
    EXPECT_EQ(header.slice_sao_chroma_flag, 1);
    EXPECT_EQ(header.num_ref_idx_active[0], 3);
    EXPECT_EQ(header.num_ref_idx_active[1], 0);
    EXPECT_EQ(header.list_entry[0][0], 2);
    EXPECT_EQ(header.list_entry[0][1], 1);
    EXPECT_EQ(header.cabac_init_flag, 1);
    EXPECT_EQ(header.collocated_from_l0_flag, 1);
    EXPECT_EQ(header.collocated_ref_idx, 2);
    EXPECT_EQ(header.MaxNumMergeCand, 1);
    EXPECT_EQ(header.SliceQpY, 23);
    EXPECT_EQ(header.slice_cb_qp_offset, -12);
    EXPECT_EQ(header.slice_cr_qp_offset, 12);

    const auto weight = [this](int reference, int component) {
        const pred_weight_t& w = header.weights.entry[0][reference][component];
        return std::vector<int>{w.offset, w.shift, w.rounding, w.weight, w.weight_flag, w.log2_weight_denom};
    };
    EXPECT_EQ(weight(0, 0), (std::vector{0, 10, 512, 64, 0, 6})); // 10 bits
    EXPECT_EQ(weight(1, 0), (std::vector{-12, 10, 512, 44, 1, 6}));
    EXPECT_EQ(weight(1, 1), (std::vector{0, 11, 1024, 32, 0, 5})); // 8 bits
    EXPECT_EQ(weight(2, 1), (std::vector{127, 11, 1024, 0, 1, 5}));
    EXPECT_EQ(weight(2, 2), (std::vector{-54, 11, 1024, 48, 1, 5}));
}

TEST_F(slice_header_test, b_slice_with_long_term_pictures_and_overrides) {
    store_sets({{"long_term_ref_pics_present_flag", 1},
                {"num_long_term_ref_pics_sps", 2},
                {"lt_ref_pic_poc_lsb_sps[0]", 7},
                {"lt_ref_pic_poc_lsb_sps[1]", 9},
                {"used_by_curr_pic_lt_sps_flag[1]", 1}},
               {{"num_ref_idx_l1_default_active_minus1", 1},
                {"deblocking_filter_control_present_flag", 1},
                {"deblocking_filter_override_enabled_flag", 1},
                {"pps_beta_offset_div2", 1}});
    ASSERT_TRUE(read(idr_n_lp, i));
    EXPECT_EQ(header.slice_beta_offset, 2);
    header.prev_tid0_poc = 1024;
    ASSERT_TRUE(read(trail_n, b,
                     {{"slice_pic_order_cnt_lsb", 20},
                      {"num_negative_pics", 1},
                      {"num_positive_pics", 1},
                      {"num_long_term_sps", 2},
                      {"lt_idx_sps[0]", 1},
                      {"num_long_term_pics", 2},
                      {"poc_lsb_lt", 30},
                      // Cycles add up within each of the two groups.
                      {"delta_poc_msb_present_flag", 1},
                      {"delta_poc_msb_present_flag[1]", 0},
                      {"delta_poc_msb_cycle_lt[0]", 1},
                      {"delta_poc_msb_cycle_lt[1]", 2},
                      {"delta_poc_msb_cycle_lt[2]", 1},
                      {"slice_temporal_mvp_enabled_flag", 1},
                      {"mvd_l1_zero_flag", 1},
                      {"collocated_from_l0_flag", 0},
                      {"collocated_ref_idx", 1},
                      {"deblocking_filter_override_flag", 1},
                      {"slice_tc_offset_div2", -6}}));
    EXPECT_EQ(header.PicOrderCntVal, 1044);
    EXPECT_EQ(header.ref_pic_set, &header.own_set);
    // The long-term pictures lie behind the others in reverse: 30 - 3 * 256, 30 - 2 * 256, 7 and 9 - 256.
    // Only the LSBs of 7 are known.
    EXPECT_EQ(deltas(header.own_set), (std::vector{-1, 1, 10 - 768, 10 - 512, 7 - 1044, -11 - 256}));
    EXPECT_EQ(header.own_set.delta_poc_msb_present_flag[4], 0);
    EXPECT_EQ(header.own_set.delta_poc_msb_present_flag[5], 1);
    EXPECT_EQ(header.own_set.UsedByCurrPic[4], 0);
    EXPECT_EQ(header.own_set.UsedByCurrPic[5], 1);
    EXPECT_EQ(header.own_set.num_long_term_or_flags, 4);
    EXPECT_EQ(header.num_ref_idx_active[0], 1);
    EXPECT_EQ(header.num_ref_idx_active[1], 2);
    EXPECT_EQ(header.mvd_l1_zero_flag, 1);
    EXPECT_EQ(header.collocated_from_l0_flag, 0);
    EXPECT_EQ(header.collocated_ref_idx, 1);
    EXPECT_EQ(header.slice_beta_offset, 0);
    EXPECT_EQ(header.slice_tc_offset, -12);
}

TEST_F(slice_header_test, substreams_start_where_the_received_bytes_say) {
    store_sets({}, {{"entropy_coding_sync_enabled_flag", 1}, {"dependent_slice_segments_enabled_flag", 1}});
    const elements two_rows{{"num_entry_point_offsets", 2},
                            {"entry_point_offset_minus1[0]", 99},
                            {"entry_point_offset_minus1[1]", 49}};
    const std::vector<uint8_t> data(160, 1);
    ASSERT_TRUE(read(idr_n_lp, i, two_rows, data));
    EXPECT_EQ(header.substream_start[1], 100u);
    EXPECT_EQ(header.substream_start[2], 150u);

    // One byte was dropped inside the header, two in the first substream and one in the last.
    const auto first = uint32_t(header_size) + 1;
    dropped = {3, first + 2, first + 50, first + 150};
    ASSERT_TRUE(read(idr_n_lp, i, two_rows, data));
    EXPECT_EQ(header.substream_start[1], 98u);
    EXPECT_EQ(header.substream_start[2], 148u);
    dropped.clear();

    // Where the end is lost, the last ones are empty.
    ASSERT_TRUE(read(idr_n_lp, i, two_rows, std::vector<uint8_t>(120, 1)));
    EXPECT_EQ(header.substream_start[1], 100u);
    EXPECT_EQ(header.substream_start[2], 120u);
    ASSERT_TRUE(read(idr_n_lp, i,
                     {{"num_entry_point_offsets", 2},
                      {"offset_len_minus1", 31},
                      {"entry_point_offset_minus1", 0xFFFFFFFF}},
                     data));
    EXPECT_EQ(header.substream_start[1], 160u);
    EXPECT_EQ(header.substream_start[2], 160u);
    EXPECT_FALSE(read(idr_n_lp, i, {{"num_entry_point_offsets", 2048}}, std::vector<uint8_t>(3000, 1)));
    EXPECT_TRUE(read(idr_n_lp, i, {{"num_entry_point_offsets", 2047}}, std::vector<uint8_t>(3000, 1)));
    EXPECT_EQ(substreams.starts[2047], 2047u);
    EXPECT_EQ(header.num_entry_point_offsets, 439) << "as many as the record tells of";

    // A dependent slice segment has its own substreams and the rest from the segment before.
    ASSERT_TRUE(read(idr_n_lp, i, {{"slice_qp_delta", 5}}));
    ASSERT_TRUE(read(idr_n_lp, i,
                     {{"first_slice_segment_in_pic_flag", 0},
                      {"dependent_slice_segment_flag", 1},
                      {"slice_segment_address", 27}}));
    EXPECT_EQ(header.slice_segment_address, 27u);
    EXPECT_EQ(header.num_entry_point_offsets, 0);
    EXPECT_EQ(header.SliceQpY, 31);
}

TEST_F(slice_header_test, damaged_headers_change_nothing) {
    store_sets({{"num_short_term_ref_pic_sets", 3},
                {"num_negative_pics", 3},
                {"long_term_ref_pics_present_flag", 1},
                {"num_long_term_ref_pics_sps", 3}},
               {{"weighted_pred_flag", 1},
                {"lists_modification_present_flag", 1},
                {"pps_slice_chroma_qp_offsets_present_flag", 1},
                {"slice_segment_header_extension_present_flag", 1}});
    const elements sound{{"short_term_ref_pic_set_sps_flag", 1}, {"slice_temporal_mvp_enabled_flag", 1}};
    ASSERT_TRUE(read(trail_r, p, sound));
    const slice_header_t before = header;

    for (const elements& e : std::initializer_list<elements>{
             {{"slice_pic_parameter_set_id", 1}},
             {{"first_slice_segment_in_pic_flag", 0}, {"slice_segment_address", 28}},
             {{"slice_type", 3}},
             {{"short_term_ref_pic_set_idx", 3}},
             {{"num_long_term_sps", 1}, {"lt_idx_sps", 3}},
             {{"num_long_term_pics", 14}},
             {{"num_ref_idx_active_override_flag", 1}, {"num_ref_idx_active_minus1", 16}},
             {{"ref_pic_list_modification_flag", 1}, {"list_entry", 3}},
             {{"num_ref_idx_active_override_flag", 1},
              {"num_ref_idx_active_minus1", 1},
              {"collocated_ref_idx", 2}},
             {{"luma_log2_weight_denom", 8}},
             {{"delta_chroma_log2_weight_denom", 2}},
             {{"five_minus_max_num_merge_cand", 5}},
             {{"slice_qp_delta", 26}},
             {{"slice_qp_delta", -27}},
             {{"slice_cb_qp_offset", 13}},
             {{"slice_segment_header_extension_length", 1000}}}) {
        elements chosen = sound;
        chosen.insert(e.begin(), e.end());
        EXPECT_FALSE(read(trail_r, p, chosen)) << e.begin()->first;
        EXPECT_EQ(header.PicOrderCntVal, before.PicOrderCntVal);
    }
    // Cut off anywhere.
    ASSERT_TRUE(read(trail_r, p, sound));
    for (unit.resize(header_size - 1); !unit.empty(); unit.pop_back()) EXPECT_FALSE(parse()) << unit.size();
    EXPECT_EQ(std::memcmp(&header, &before, sizeof header), 0);
}

TEST_F(slice_header_test, no_set_index_without_sets) {
    store_sets({});
    EXPECT_FALSE(read(trail_r, i, {{"short_term_ref_pic_set_sps_flag", 1}}));
}

TEST_F(slice_header_test, a_changed_sps_takes_effect_with_the_next_picture) {
    store_sets({}, {{"tiles_enabled_flag", 1}});
    ASSERT_TRUE(read(idr_n_lp, i));
    const pps_t& old_pps = *sets.pps.current(0);
    const sps_t& old_sps = *sets.sps.current(0);
    sets.pps.hold(old_pps); // as the picture does
    sets.sps.hold(old_sps);

    store(parse_sps, sets.sps, write_sps());
    EXPECT_TRUE(read(idr_n_lp, i, {{"first_slice_segment_in_pic_flag", 0}})) << "only repeated";
    store(parse_sps, sets.sps, write_sps({{"pic_width_in_luma_samples", 1280}}));
    EXPECT_FALSE(read(idr_n_lp, i, {{"first_slice_segment_in_pic_flag", 0}}));

    ASSERT_TRUE(read(idr_n_lp, i));
    EXPECT_NE(sets.pps.current(0), &old_pps);
    EXPECT_EQ(sets.pps.current(0)->column_width[1], 10);
    EXPECT_EQ(old_pps.column_width[1], 4);
    EXPECT_EQ(old_sps.PicWidthInCtbsY, 7);
    sets.pps.release(old_pps);
    sets.sps.release(old_sps);
}
