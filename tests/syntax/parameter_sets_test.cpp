#include "syntax/feature_checks.hpp"
#include "syntax/parameter_sets.hpp"

#include "syntax_writer.hpp"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>

using namespace dec_hevc_core;

namespace {

using bytes = std::vector<uint8_t>;

struct parameter_sets_test : testing::Test {
    bool vps(const elements& e = {}) { return read(parse_vps, sets.vps, write_vps(e)); }
    bool sps(const elements& e = {}) { return read(parse_sps, sets.sps, write_sps(e)); }
    bool pps(const elements& e = {}) { return read(parse_pps, sets.pps, write_pps(e)); }

    template <class Parse, class Store> static bool read(Parse parse, Store& store, const bytes& payload) {
        bit_reader reader(payload);
        return parse(store, reader);
    }

    allocator_pair memory;
    parameter_sets sets{memory};
};

std::vector<std::string> lines;
int print_line(const char* format, ...) {
    char text[200];
    va_list arguments;
    va_start(arguments, format);
    const int size = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    lines.emplace_back(text);
    return size;
}

} // namespace

TEST_F(parameter_sets_test, vps) {
    ASSERT_TRUE(vps({{"vps_video_parameter_set_id", 9},
                     {"vps_max_sub_layers_minus1", 2},
                     {"vps_temporal_id_nesting_flag", 1},
                     {"sub_layer_profile_present_flag[1]", 1},
                     {"sub_layer_level_present_flag", 1},
                     {"sub_layer_profile_idc", 2},
                     {"sub_layer_level_idc[0]", 60},
                     {"sub_layer_level_idc[1]", 63},
                     {"vps_max_latency_increase_plus1", 5},
                     {"vps_max_layer_id", 1},
                     {"vps_num_layer_sets_minus1", 2},
                     {"layer_id_included_flag[1]", 1},
                     {"layer_id_included_flag[2]", 1},
                     {"vps_timing_info_present_flag", 1},
                     {"vps_poc_proportional_to_timing_flag", 1},
                     {"vps_num_ticks_poc_diff_one_minus1", 7},
                     // The second structure has no common part: its CPBs are read by that of the first.
                     {"vps_num_hrd_parameters", 2},
                     {"hrd_layer_set_idx[1]", 1},
                     {"nal_hrd_parameters_present_flag", 1},
                     {"sub_pic_hrd_params_present_flag", 1},
                     {"cpb_cnt_minus1", 31},
                     {"vps_extension_flag", 1}}));
    const vps_t& v = *sets.vps.current(9);
    EXPECT_EQ(&v, sets.vps.last_stored());
    EXPECT_EQ(v.vps_max_sub_layers, 3);
    EXPECT_EQ(v.vps_temporal_id_nesting_flag, 1);
    const profile_tier_level_t& ptl = v.profile_tier_level;
    EXPECT_EQ(ptl.general.profile_idc, 1);
    EXPECT_EQ(ptl.general.profile_compatibility_flags, 0x60000000u);
    EXPECT_EQ(ptl.general.level_idc, 93);
    EXPECT_EQ(ptl.sub_layer[0].profile_idc, 0);
    EXPECT_EQ(ptl.sub_layer[0].level_idc, 60);
    EXPECT_EQ(ptl.sub_layer[1].profile_idc, 2);
    EXPECT_EQ(ptl.sub_layer[1].level_idc, 63);
    for (int i = 0; i < 3; ++i) { // coded for the highest only
        EXPECT_EQ(v.vps_max_dec_pic_buffering[i], 5);
        EXPECT_EQ(v.vps_max_num_reorder_pics[i], 2);
        EXPECT_EQ(v.vps_max_latency_increase[i], 4u);
    }
    EXPECT_EQ(v.vps_num_layer_sets, 3);
    EXPECT_EQ(v.layer_id_included_flags[1], 2);
    EXPECT_EQ(v.layer_id_included_flags[2], 1);
    EXPECT_EQ(v.vps_num_units_in_tick, 1001u);
    EXPECT_EQ(v.vps_time_scale, 30000u);
    EXPECT_EQ(v.vps_num_ticks_poc_diff_one_minus1, 7);
    EXPECT_EQ(v.vps_num_hrd_parameters, 2);
    EXPECT_EQ(v.hrd_layer_set_idx[1], 1);
    EXPECT_EQ(v.cprms_present_flag[1], 0);
    EXPECT_EQ(v.vps_extension_flag, 1);
}

TEST_F(parameter_sets_test, sps) {
    ASSERT_TRUE(sps({{"sps_video_parameter_set_id", 3},
                     {"sps_max_sub_layers_minus1", 1},
                     {"sps_seq_parameter_set_id", 15},
                     {"pic_width_in_luma_samples", 1920},
                     {"pic_height_in_luma_samples", 1080},
                     {"conformance_window_flag", 1},
                     {"conf_win_left_offset", 1},
                     {"conf_win_right_offset", 2},
                     {"conf_win_top_offset", 3},
                     {"conf_win_bottom_offset", 4},
                     {"bit_depth_luma_minus8", 2},
                     {"bit_depth_chroma_minus8", 6},
                     {"sps_sub_layer_ordering_info_present_flag", 1},
                     {"sps_max_dec_pic_buffering_minus1[0]", 1},
                     {"sps_max_latency_increase_plus1[0]", 1},
                     {"sps_max_latency_increase_plus1[1]", 300},
                     {"log2_diff_max_min_luma_coding_block_size", 2},
                     {"pcm_enabled_flag", 1},
                     {"pcm_sample_bit_depth_luma_minus1", 9},
                     {"log2_diff_max_min_pcm_luma_coding_block_size", 1},
                     {"pcm_loop_filter_disabled_flag", 1},
                     // -1 -3 +2, then that moved by -1: +2 - 1, -1 - 1, -3 - 1 and -1 itself
                     {"num_short_term_ref_pic_sets", 2},
                     {"num_negative_pics", 2},
                     {"num_positive_pics", 1},
                     {"delta_poc_s0_minus1[1]", 1},
                     {"delta_poc_s1_minus1", 1},
                     {"used_by_curr_pic_s0_flag[0]", 0},
                     {"inter_ref_pic_set_prediction_flag", 1},
                     {"delta_rps_sign", 1},
                     {"used_by_curr_pic_flag[1]", 0},
                     {"use_delta_flag", 1},
                     {"long_term_ref_pics_present_flag", 1},
                     {"num_long_term_ref_pics_sps", 2},
                     {"lt_ref_pic_poc_lsb_sps[1]", 200},
                     {"used_by_curr_pic_lt_sps_flag[1]", 1}}));
    sps_t& s = *sets.sps.current(15);
    EXPECT_EQ(s.sps_video_parameter_set_id, 3);
    EXPECT_EQ(s.sps_max_sub_layers, 2);
    EXPECT_EQ(s.pic_width_in_luma_samples, 1920);
    EXPECT_EQ(s.pic_height_in_luma_samples, 1080);
    EXPECT_EQ(s.conf_win_left_offset, 1);
    EXPECT_EQ(s.conf_win_bottom_offset, 4);
    EXPECT_EQ(s.BitDepthY, 10);
    EXPECT_EQ(s.QpBdOffsetY, 12);
    EXPECT_EQ(s.BitDepthC, 14);
    EXPECT_EQ(s.QpBdOffsetC, 36);
    EXPECT_EQ(s.log2_max_pic_order_cnt_lsb, 8);
    EXPECT_EQ(s.sps_max_dec_pic_buffering[0], 2);
    EXPECT_EQ(s.sps_max_dec_pic_buffering[1], 5);
    EXPECT_EQ(s.sps_max_latency_increase[0], 0u);
    EXPECT_EQ(s.sps_max_latency_increase[1], 299u);
    EXPECT_EQ(s.PcmBitDepthY, 10);
    EXPECT_EQ(s.Log2MinIpcmCbSizeY, 3);
    EXPECT_EQ(s.pcm_loop_filter_disabled_flag, 1);
    EXPECT_EQ(s.lt_ref_pic_poc_lsb_sps[1], 200);
    EXPECT_EQ(s.used_by_curr_pic_lt_sps_flag[1], 1);
    EXPECT_EQ(s.strong_intra_smoothing_enabled_flag, 1);

    const st_ref_pic_set_t& coded = s.st_ref_pic_set[0];
    EXPECT_EQ(std::vector(coded.DeltaPoc, coded.DeltaPoc + coded.num_entries), (std::vector{-1, -3, 2}));
    EXPECT_EQ(coded.UsedByCurrPic[0], 0);
    const st_ref_pic_set_t& predicted = s.st_ref_pic_set[1];
    EXPECT_EQ(std::vector(predicted.DeltaPoc, predicted.DeltaPoc + predicted.num_entries),
              (std::vector{-1, -2, -4, 1}));
    EXPECT_EQ(predicted.UsedByCurrPic[2], 0); // kept, as its use_delta_flag says
    EXPECT_EQ(predicted.NumNegativePics, 3);
    EXPECT_EQ(predicted.NumPositivePics, 1);

    activate_sps(s);
    EXPECT_EQ(s.CtbLog2SizeY, 5);
    EXPECT_EQ(s.PicWidthInCtbsY, 60);
    EXPECT_EQ(s.PicHeightInCtbsY, 34);
    EXPECT_EQ(s.PicSizeInCtbsY, 2040u);
    EXPECT_EQ(s.missing_columns, 0);
    EXPECT_EQ(s.missing_rows, 8);
    EXPECT_EQ(s.min_tbs_in_ctb, 64);
    EXPECT_EQ(s.Log2MaxIpcmCbSizeY, 4);
    EXPECT_EQ(s.tb_z_to_raster[6], 10); // x 2, y 1 of 8 columns
    EXPECT_EQ(s.tb_raster_to_z[10], 6);
    // The corner (8, 16) of 5 in a row: blocks of 4x4 at (4, 12), (8, 12), (4, 16), (8, 16) in z-scan order.
    const uint8_t* corner = s.tb_corners[2 * 5 + 1];
    EXPECT_EQ(std::vector(corner, corner + 4), (std::vector<uint8_t>{11, 14, 33, 36}));
    // The corner (0, 0): the other three blocks lie in neighbouring CTBs.
    EXPECT_EQ(std::vector(s.cb_corners[0], s.cb_corners[0] + 4), (std::vector<uint8_t>{15, 10, 5, 0}));
}

TEST_F(parameter_sets_test, vui_and_hrd) {
    ASSERT_TRUE(sps({{"sps_max_sub_layers_minus1", 1},
                     {"vui_parameters_present_flag", 1},
                     {"aspect_ratio_info_present_flag", 1},
                     {"sar_width", 64},
                     {"sar_height", 45},
                     {"video_signal_type_present_flag", 1},
                     {"video_format", 5},
                     {"colour_description_present_flag", 1},
                     {"colour_primaries", 9},
                     {"transfer_characteristics", 16},
                     {"matrix_coeffs", 10},
                     {"chroma_loc_info_present_flag", 1},
                     {"chroma_sample_loc_type_bottom_field", 2},
                     {"default_display_window_flag", 1},
                     {"def_disp_win_bottom_offset", 6},
                     {"vui_timing_info_present_flag", 1},
                     {"vui_num_units_in_tick", 1},
                     {"vui_time_scale", 50},
                     {"vui_hrd_parameters_present_flag", 1},
                     {"nal_hrd_parameters_present_flag", 1},
                     {"vcl_hrd_parameters_present_flag", 1},
                     {"sub_pic_hrd_params_present_flag", 1},
                     {"tick_divisor_minus2", 98},
                     {"bit_rate_scale", 3},
                     {"cpb_size_du_scale", 2},
                     {"dpb_output_delay_length_minus1", 30},
                     {"fixed_pic_rate_general_flag[1]", 0}, // and not within the sequence either
                     {"low_delay_hrd_flag", 1},
                     {"elemental_duration_in_tc_minus1", 3},
                     {"cpb_cnt_minus1", 9}, // two more than are kept
                     {"bit_rate_value_minus1[7]", 70},
                     {"bit_rate_value_minus1[8]", 80},
                     {"bit_rate_value_minus1[10]", 100},
                     {"bit_rate_value_minus1[21]", 210},
                     {"bit_rate_du_value_minus1[0]", 5},
                     {"cbr_flag[20]", 1}}));
    const vui_parameters_t& v = sets.sps.last_stored()->vui;
    EXPECT_EQ(v.sar_width, 64);
    EXPECT_EQ(v.sar_height, 45);
    EXPECT_EQ(v.video_format, 5);
    EXPECT_EQ(v.colour_primaries, 9);
    EXPECT_EQ(v.transfer_characteristics, 16);
    EXPECT_EQ(v.matrix_coeffs, 10);
    EXPECT_EQ(v.chroma_sample_loc_type_bottom_field, 2);
    EXPECT_EQ(v.def_disp_win_bottom_offset, 6);
    EXPECT_EQ(v.vui_time_scale, 50u);
    EXPECT_EQ(v.log2_max_mv_length_vertical, 15); // inferred
    EXPECT_EQ(v.restricted_ref_pic_lists_flag, 1);

    const hrd_parameters_t& h = v.hrd;
    EXPECT_EQ(h.tick_divisor, 100);
    EXPECT_EQ(h.bit_rate_scale, 3);
    EXPECT_EQ(h.cpb_size_du_scale, 2);
    EXPECT_EQ(h.dpb_output_delay_length, 31);
    EXPECT_EQ(h.fixed_pic_rate_within_cvs_flag[0], 1);
    EXPECT_EQ(h.elemental_duration_in_tc[0], 4);
    EXPECT_EQ(h.CpbCnt[0], 10);
    EXPECT_EQ(h.bit_rate_value[0][7][0], 71u);
    EXPECT_EQ(h.bit_rate_value[0][0][1], 101u);
    EXPECT_EQ(h.bit_rate_du_value[0][0][0], 6u);
    EXPECT_EQ(h.low_delay_hrd_flag[1], 1);
    EXPECT_EQ(h.elemental_duration_in_tc[1], 1);
    EXPECT_EQ(h.CpbCnt[1], 1);
    EXPECT_EQ(h.cbr_flag[1][0][0], 1);
    EXPECT_EQ(h.bit_rate_value[1][0][1], 211u);
}

TEST_F(parameter_sets_test, scaling_lists) {
    ASSERT_TRUE(sps({{"scaling_list_enabled_flag", 1}}));
    const scaling_list_t defaults = sets.sps.last_stored()->scaling_list;
    const auto last_row = [](const uint8_t(&list)[64]) { return std::vector<int>(list + 56, list + 64); };
    for (int size = 1; size < 4; ++size) {
        EXPECT_EQ(last_row(defaults.list[size][0]), (std::vector{24, 25, 29, 36, 47, 65, 88, 115}));
        EXPECT_EQ(last_row(defaults.list[size][size == 3 ? 1 : 3]),
                  (std::vector{24, 25, 28, 33, 41, 54, 71, 91}));
    }
    EXPECT_EQ(defaults.list[0][5][15], 16);
    EXPECT_EQ(defaults.dc[3][1], 16);

    // Coded: the second 4x4 list and the first 16x16 list. Predicted: the third 4x4 list from the second one,
    // the second 16x16 list from the first, and all others by default.
    ASSERT_TRUE(sps({{"scaling_list_enabled_flag", 1},
                     {"sps_scaling_list_data_present_flag", 1},
                     {"scaling_list_pred_mode_flag[1]", 1},
                     {"scaling_list_delta_coef[0]", 2},
                     {"scaling_list_delta_coef[1]", -20}, // modulo 256
                     {"scaling_list_delta_coef[2]", 20},
                     {"scaling_list_pred_matrix_id_delta[1]", 1},
                     {"scaling_list_pred_mode_flag[12]", 1},
                     {"scaling_list_dc_coef_minus8", 32},
                     {"scaling_list_pred_matrix_id_delta[11]", 1}}));
    const scaling_list_t& coded = sets.sps.last_stored()->scaling_list;
    for (int matrix : {1, 2}) {
        EXPECT_EQ(coded.list[0][matrix][0], 10);
        EXPECT_EQ(coded.list[0][matrix][4], 246); // up-right scan: below the first one
        EXPECT_EQ(coded.list[0][matrix][1], 10);
    }
    for (int matrix : {0, 1}) {
        EXPECT_EQ(coded.dc[2][matrix], 40);
        EXPECT_EQ(coded.list[2][matrix][63], 40);
    }
    EXPECT_EQ(coded.dc[2][2], 16);
    EXPECT_EQ(std::memcmp(coded.list[2][2], defaults.list[2][2], 64), 0);
}

TEST_F(parameter_sets_test, pps) {
    ASSERT_TRUE(sps({{"pic_width_in_luma_samples", 640}, {"scaling_list_enabled_flag", 1}}));
    ASSERT_TRUE(pps({{"pps_pic_parameter_set_id", 63},
                     {"num_ref_idx_l0_default_active_minus1", 14},
                     {"init_qp_minus26", -38},
                     {"cu_qp_delta_enabled_flag", 1},
                     {"diff_cu_qp_delta_depth", 2},
                     {"pps_cb_qp_offset", -12},
                     {"pps_cr_qp_offset", 12},
                     {"tiles_enabled_flag", 1},
                     {"num_tile_columns_minus1", 2},
                     {"num_tile_rows_minus1", 1},
                     {"deblocking_filter_control_present_flag", 1},
                     {"pps_beta_offset_div2", -6},
                     {"pps_tc_offset_div2", 6},
                     {"pps_scaling_list_data_present_flag", 1},
                     {"log2_parallel_merge_level_minus2", 4}}));
    sps_t& s = *sets.sps.current(0);
    pps_t& p = *sets.pps.current(63);
    EXPECT_EQ(p.num_ref_idx_l0_default_active, 15);
    EXPECT_EQ(p.init_qp, -12);
    EXPECT_EQ(p.pps_cb_qp_offset, -12);
    EXPECT_EQ(p.pps_cr_qp_offset, 12);
    EXPECT_EQ(p.loop_filter_across_tiles_enabled_flag, 1);
    EXPECT_EQ(p.pps_beta_offset, -12);
    EXPECT_EQ(p.pps_tc_offset, 12);
    EXPECT_EQ(p.Log2ParMrgLevel, 6);

    activate_sps(s);
    activate_pps(p, s, memory);
    EXPECT_EQ(std::vector(p.column_width, p.column_width + 3), (std::vector<uint16_t>{3, 3, 4}));
    EXPECT_EQ(std::vector(p.row_height, p.row_height + 2), (std::vector<uint16_t>{2, 2}));
    EXPECT_EQ(p.qp_group_size, 16);
    EXPECT_EQ(p.scaling_factors, p.scaling_list.list);

    // One tile alone is no division, but it is written as any other.
    ASSERT_TRUE(pps({{"tiles_enabled_flag", 1},
                     {"num_tile_columns_minus1", 0},
                     {"log2_parallel_merge_level_minus2", 3}}));
    pps_t& plain = *sets.pps.current(0);
    EXPECT_EQ(plain.Log2ParMrgLevel, 5);
    activate_pps(plain, s, memory);
    EXPECT_EQ(plain.scaling_factors, s.scaling_list.list);
}

TEST_F(parameter_sets_test, damaged_sets_change_nothing) {
    ASSERT_TRUE(vps() && sps() && pps());
    const vps_t* const v = sets.vps.current(0);
    const sps_t* const s = sets.sps.current(0);
    const pps_t* const p = sets.pps.current(0);

    for (const elements& e : std::initializer_list<elements>{
             {{"vps_reserved_three_2bits", 2}},
             {{"vps_reserved_0xffff_16bits", 0xFFFE}},
             {{"vps_max_sub_layers_minus1", 7}},
             {{"vps_num_layer_sets_minus1", 1024}},
             {{"vps_timing_info_present_flag", 1}, {"vps_num_hrd_parameters", 2}},
             {{"vps_timing_info_present_flag", 1}, {"vps_num_hrd_parameters", 1}, {"cpb_cnt_minus1", 32}}})
        EXPECT_FALSE(vps(e)) << e.begin()->first;

    for (const elements& e : std::initializer_list<elements>{
             {{"sps_max_sub_layers_minus1", 7}},
             {{"sps_seq_parameter_set_id", 16}},
             {{"chroma_format_idc", 4}},
             {{"pic_width_in_luma_samples", 0}},
             {{"pic_width_in_luma_samples", 32776}},
             {{"pic_height_in_luma_samples", 244}}, // not a multiple of the smallest coding block
             {{"conformance_window_flag", 1}, {"conf_win_left_offset", 200}, {"conf_win_right_offset", 8}},
             {{"bit_depth_luma_minus8", 9}},
             {{"log2_max_pic_order_cnt_lsb_minus4", 13}},
             {{"log2_min_luma_coding_block_size_minus3", 4}},
             {{"log2_diff_max_min_luma_coding_block_size", 0}}, // CTBs of 8
             {{"log2_min_luma_coding_block_size_minus3", 1}},   // CTBs of 128
             {{"log2_min_luma_transform_block_size_minus2", 1},
              {"log2_diff_max_min_luma_transform_block_size", 2}},
             {{"log2_diff_max_min_luma_transform_block_size", 4}},
             {{"pcm_enabled_flag", 1}, {"pcm_sample_bit_depth_luma_minus1", 8}},
             {{"pcm_enabled_flag", 1}, {"log2_diff_max_min_pcm_luma_coding_block_size", 3}},
             {{"num_short_term_ref_pic_sets", 65}},
             {{"num_short_term_ref_pic_sets", 1}, {"num_negative_pics", 16}, {"num_positive_pics", 1}},
             {{"num_short_term_ref_pic_sets", 2}, // 16 pictures and the one between them
              {"num_negative_pics", 16},
              {"inter_ref_pic_set_prediction_flag", 1},
              {"delta_rps_sign", 1}},
             {{"long_term_ref_pics_present_flag", 1}, {"num_long_term_ref_pics_sps", 33}},
             {{"scaling_list_enabled_flag", 1},
              {"sps_scaling_list_data_present_flag", 1},
              {"scaling_list_pred_matrix_id_delta[3]", 4}},
             {{"vui_parameters_present_flag", 1},
              {"vui_timing_info_present_flag", 1},
              {"vui_hrd_parameters_present_flag", 1},
              {"cpb_cnt_minus1", 32}}})
        EXPECT_FALSE(sps(e)) << e.begin()->first;

    for (const elements& e :
         std::initializer_list<elements>{{{"pps_pic_parameter_set_id", 64}},
                                         {{"pps_seq_parameter_set_id", 16}},
                                         {{"num_ref_idx_l0_default_active_minus1", 15}},
                                         {{"pps_cb_qp_offset", 13}},
                                         {{"pps_cr_qp_offset", -13}},
                                         {{"tiles_enabled_flag", 1}, {"num_tile_columns_minus1", 20}},
                                         {{"tiles_enabled_flag", 1}, {"num_tile_rows_minus1", 22}}})
        EXPECT_FALSE(pps(e)) << e.begin()->first;

    // Cut off anywhere before the trailing bits.
    const bytes whole = write_sps({{"vui_parameters_present_flag", 1}, {"amp_enabled_flag", 0}});
    for (size_t size = 0; size + 1 < whole.size(); ++size)
        EXPECT_FALSE(read(parse_sps, sets.sps, bytes(whole.begin(), whole.begin() + size))) << size;

    EXPECT_EQ(sets.vps.current(0), v);
    EXPECT_EQ(sets.sps.current(0), s);
    EXPECT_EQ(sets.pps.current(0), p);
    EXPECT_EQ(s->amp_enabled_flag, 1);
}

TEST_F(parameter_sets_test, sets_that_do_not_fit_together) {
    // CTBs of 16: 26 x 15 of them
    ASSERT_TRUE(sps({{"log2_diff_max_min_luma_coding_block_size", 1},
                     {"log2_diff_max_min_luma_transform_block_size", 2}}));
    sps_t& s = *sets.sps.current(0);
    activate_sps(s);
    for (const elements& e : std::initializer_list<elements>{
             {{"cu_qp_delta_enabled_flag", 1}, {"diff_cu_qp_delta_depth", 2}},
             {{"log2_parallel_merge_level_minus2", 3}},
             {{"tiles_enabled_flag", 1}, {"num_tile_rows_minus1", 15}},
             {{"tiles_enabled_flag", 1}, {"uniform_spacing_flag", 0}, {"column_width_minus1", 25}},
             {{"tiles_enabled_flag", 1}, // the sum is 4 in 16 bits
              {"uniform_spacing_flag", 0},
              {"num_tile_columns_minus1", 2},
              {"column_width_minus1[0]", 65534},
              {"column_width_minus1[1]", 4}}}) {
        ASSERT_TRUE(pps(e));
        EXPECT_THROW(activate_pps(*sets.pps.current(0), s, memory), bitstream_error) << e.begin()->first;
        EXPECT_EQ(sets.pps.current(0)->activated, 0);
    }
}

TEST_F(parameter_sets_test, pictures_keep_the_sets_they_hold) {
    ASSERT_TRUE(sps());
    const sps_t& first = *sets.sps.current(0);
    sets.sps.hold(first);

    ASSERT_TRUE(sps()); // the same once more
    EXPECT_EQ(sets.sps.current(0), &first);
    EXPECT_EQ(sets.sps.last_stored(), &first);

    // Nobody holds the others, so that they take turns in one other place.
    for (int width = 64; width < 3200; width += 8) ASSERT_TRUE(sps({{"pic_width_in_luma_samples", width}}));
    EXPECT_EQ(first.pic_width_in_luma_samples, 416);
    sets.sps.release(first);

    ASSERT_TRUE(vps());
    sets.vps.show_last_stored(); // and the host its own
    int stored = 0;
    while (vps()) sets.vps.hold(*sets.vps.current(0)), ++stored;
    EXPECT_EQ(stored, 16 + 146);
    EXPECT_NE(sets.vps.current(0), nullptr);
}

TEST_F(parameter_sets_test, unsupported_features) {
    const std::string profile_space =
        "ERROR: For 'general_profile_space' flag values other than 0 aren't supported.";
    const std::string level = "ERROR: Unsupported level ID.";
    const std::string compatibility =
        "ERROR: For 'general_profile_compatibility_flag[general_profile_idc]' flag "
        "values other than 0 aren't supported.";
    const auto summary = [](const char* set, int count) {
        return "ERROR: " + std::string(set) + " contains " + std::to_string(count) +
               " unsupported feature(s). Unable to decode such stream.";
    };
    const struct {
        elements chosen;
        std::vector<std::string> expected;
    } sps_cases[] = {
        {{}, {}},
        {{{"general_profile_space", 1}}, {profile_space, summary("SPS", 1)}},
        {{{"general_level_idc", 255}}, {}}, // compatible with its own profile
        {{{"general_profile_space", 1},
          {"general_level_idc", 255},
          {"general_profile_compatibility_flags", 0}},
         {profile_space, level, compatibility, summary("SPS", 2)}},
        {{{"chroma_format_idc", 2}}, {"ERROR: Only chroma_format_idc 1 is supported.", summary("SPS", 1)}},
        {{{"pic_width_in_luma_samples", 16384}, {"pic_height_in_luma_samples", 8704}}, {}},
        {{{"pic_width_in_luma_samples", 16384}, {"pic_height_in_luma_samples", 8712}},
         {"ERROR: Pictures with more luma samples than level 7.2 allows aren't supported.",
          summary("SPS", 1)}},
        {{{"bit_depth_chroma_minus8", 7}}, {"ERROR: More than 14 bits aren't supported.", summary("SPS", 1)}},
        // Today's encoders set some of the reserved bits.
        {{{"general_reserved_zero_44bits", 1}, {"bit_depth_luma_minus8", 4}}, {}},
        {{{"bit_depth_luma_minus8", 5}, {"sps_extension_flag", 1}}, {}},
        {{{"general_reserved_zero_44bits", int64_t{1} << 43},
          {"bit_depth_luma_minus8", 5},
          {"sps_extension_flag", 1},
          {"sps_extension_data_flag", 0b10000000'100000000}}, // for the format range, and a tool of it
         {"ERROR: More than 12 bits aren't supported for this profile.",
          "ERROR: SPS extensions aren't supported.", summary("SPS", 2)}},
    };
    for (const auto& [chosen, expected] : sps_cases) {
        ASSERT_TRUE(sps(chosen));
        lines.clear();
        EXPECT_EQ(check_sps_support(print_line, *sets.sps.last_stored()), expected.empty());
        EXPECT_EQ(lines, expected);
    }

    for (const bool tiles : {false, true})
        for (const bool wavefront : {false, true}) {
            ASSERT_TRUE(
                pps({{"tiles_enabled_flag", tiles}, {"entropy_coding_sync_enabled_flag", wavefront}}));
            lines.clear();
            EXPECT_EQ(check_pps_support(print_line, *sets.pps.last_stored(), nullptr), !(tiles && wavefront));
            EXPECT_EQ(lines,
                      tiles && wavefront
                          ? (std::vector<std::string>{"ERROR: Tiles with entropy_coding_sync_enabled_flag "
                                                      "aren't supported.",
                                                      summary("PPS", 1)})
                          : std::vector<std::string>{});
        }
}

// Profiles of later editions announce extensions also where none of their tools is on: flags for the format
// range, two for other layers, screen content, four for later ones, and what belongs to them.
TEST_F(parameter_sets_test, idle_extensions) {
    for (const auto& [extension, idle] :
         {std::pair{0b10000000'000000000, true},
          {0b10000000'000000001, false}, // cabac_bypass_alignment_enabled_flag
          {0b00010000'000000000, true},
          {0b00010000'000010000, false}, // intra_boundary_filtering_disabled_flag
          {0b01101111'111111111, true},
          {0b01010000'000000000, false}}) { // behind data of other layers
        ASSERT_TRUE(sps({{"general_reserved_zero_44bits", 1},
                         {"sps_extension_flag", 1},
                         {"sps_extension_data_flag", extension}}));
        EXPECT_EQ(check_sps_support(print_line, *sets.sps.last_stored()), idle) << extension;
    }

    ASSERT_TRUE(sps({{"general_reserved_zero_44bits", 1}}));
    sps_t& s = *sets.sps.current(0);
    activate_sps(s);
    const struct {
        int transform_skip, extension;
        bool idle;
    } cases[] = {
        {0, 0b10000000'00110, true},
        {0, 0b10000000'01110, false}, // chroma_qp_offset_list_enabled_flag
        {1, 0b10000000'10011, true},
        {1, 0b10000000'01000, false}, // log2_max_transform_skip_block_size_minus2 is 1
        {0, 0b00010000'00000, true},
        {0, 0b00010000'01000, false}, // residual_adaptive_colour_transform_enabled_flag
        {0, 0b01101111'11111, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.extension);
        ASSERT_TRUE(pps({{"transform_skip_enabled_flag", c.transform_skip},
                         {"pps_extension_flag", 1},
                         {"pps_extension_data_flag", c.extension}}));
        pps_t& p = *sets.pps.current(0);
        EXPECT_EQ(check_pps_support(print_line, p, &s), c.idle);
        // One that came before its SPS is only found out by the first slice.
        EXPECT_TRUE(check_pps_support(print_line, p, nullptr));
        if (c.idle)
            EXPECT_NO_THROW(activate_pps(p, s, memory));
        else
            EXPECT_THROW(activate_pps(p, s, memory), bitstream_error);
    }
}
