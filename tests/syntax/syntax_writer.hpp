// Writes parameter sets and slice headers element by element. Every element has a default, and a test names
// those that it wants otherwise.
#pragma once

#include <bit>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

class bit_writer {
public:
    void u(unsigned bits, uint64_t value) {
        while (bits--) {
            if (used_++ % 8 == 0) bytes_.push_back(0);
            bytes_.back() |= (value >> bits & 1) << (7 - (used_ - 1) % 8);
        }
    }
    void ue(uint64_t value) {
        const unsigned length = std::bit_width(value + 1);
        u(length - 1, 0);
        u(length, value + 1);
    }
    void se(int64_t value) { ue(value > 0 ? 2 * value - 1 : -2 * value); }

    // With rbsp_trailing_bits() or byte_alignment(), which are the same bits.
    std::vector<uint8_t> finish() {
        u(1, 1);
        return bytes_;
    }

private:
    std::vector<uint8_t> bytes_;
    size_t used_ = 0;
};

// Values by the name of the syntax element; "name[i]" is the i-th one of that name in the structure.
using elements = std::map<std::string, int64_t>;

class syntax_writer {
public:
    explicit syntax_writer(elements chosen) : chosen_(std::move(chosen)) {}

    int64_t u(unsigned bits, const std::string& name, int64_t value = 0) {
        bits_.u(bits, value = choose(name, value));
        return value;
    }
    int64_t ue(const std::string& name, int64_t value = 0) {
        bits_.ue(value = choose(name, value));
        return value;
    }
    int64_t se(const std::string& name, int64_t value = 0) {
        bits_.se(value = choose(name, value));
        return value;
    }
    std::vector<uint8_t> finish() { return bits_.finish(); }

    // The common part of the hrd_parameters() written last.
    struct {
        bool nal = false, vcl = false, sub_pic = false;
    } hrd;

private:
    int64_t choose(const std::string& name, int64_t value) {
        const std::string indexed = name + "[" + std::to_string(count_[name]++) + "]";
        if (const auto one = chosen_.find(indexed); one != chosen_.end()) return one->second;
        if (const auto all = chosen_.find(name); all != chosen_.end()) return all->second;
        return value;
    }

    elements chosen_;
    std::map<std::string, int> count_;
    bit_writer bits_;
};

inline void write_profile_tier_level(syntax_writer& w, unsigned sub_layers) {
    const auto profile = [&w](const std::string& of) {
        w.u(2, of + "_profile_space");
        w.u(1, of + "_tier_flag");
        w.u(5, of + "_profile_idc", 1);
        w.u(32, of + "_profile_compatibility_flags", 0x60000000);
        w.u(1, of + "_progressive_source_flag");
        w.u(1, of + "_interlaced_source_flag");
        w.u(1, of + "_non_packed_constraint_flag");
        w.u(1, of + "_frame_only_constraint_flag");
        w.u(44, of + "_reserved_zero_44bits");
    };
    profile("general");
    w.u(8, "general_level_idc", 93);
    std::vector<std::pair<bool, bool>> present;
    for (unsigned i = 1; i < sub_layers; ++i) {
        const bool has_profile = w.u(1, "sub_layer_profile_present_flag") != 0;
        present.emplace_back(has_profile, w.u(1, "sub_layer_level_present_flag") != 0);
    }
    if (sub_layers > 1) w.u(2 * (9 - sub_layers), "reserved_zero_2bits");
    for (const auto& [has_profile, has_level] : present) {
        if (has_profile) profile("sub_layer");
        if (has_level) w.u(8, "sub_layer_level_idc");
    }
}

inline void write_ordering(syntax_writer& w, const std::string& prefix, unsigned sub_layers) {
    const bool each = w.u(1, prefix + "_sub_layer_ordering_info_present_flag") != 0;
    for (unsigned i = each ? 0 : sub_layers - 1; i < sub_layers; ++i) {
        w.ue(prefix + "_max_dec_pic_buffering_minus1", 4);
        w.ue(prefix + "_max_num_reorder_pics", 2);
        w.ue(prefix + "_max_latency_increase_plus1");
    }
}

inline void write_hrd(syntax_writer& w, bool common, unsigned sub_layers) {
    auto& [nal, vcl, sub_pic] = w.hrd;
    if (common) {
        nal = w.u(1, "nal_hrd_parameters_present_flag") != 0;
        vcl = w.u(1, "vcl_hrd_parameters_present_flag") != 0;
        if (nal || vcl) {
            sub_pic = w.u(1, "sub_pic_hrd_params_present_flag") != 0;
            if (sub_pic) {
                w.u(8, "tick_divisor_minus2");
                w.u(5, "du_cpb_removal_delay_increment_length_minus1");
                w.u(1, "sub_pic_cpb_params_in_pic_timing_sei_flag");
                w.u(5, "dpb_output_delay_du_length_minus1");
            }
            w.u(4, "bit_rate_scale");
            w.u(4, "cpb_size_scale");
            if (sub_pic) w.u(4, "cpb_size_du_scale");
            w.u(5, "initial_cpb_removal_delay_length_minus1");
            w.u(5, "au_cpb_removal_delay_length_minus1");
            w.u(5, "dpb_output_delay_length_minus1");
        }
    }
    for (unsigned i = 0; i < sub_layers; ++i) {
        const bool general = w.u(1, "fixed_pic_rate_general_flag", 1) != 0;
        const bool fixed = general || w.u(1, "fixed_pic_rate_within_cvs_flag") != 0;
        bool low_delay = false;
        if (fixed)
            w.ue("elemental_duration_in_tc_minus1");
        else
            low_delay = w.u(1, "low_delay_hrd_flag") != 0;
        const int64_t cpbs = low_delay ? 1 : w.ue("cpb_cnt_minus1") + 1;
        for (int64_t j = 0; j < cpbs * (nal + vcl); ++j) {
            w.ue("bit_rate_value_minus1");
            w.ue("cpb_size_value_minus1");
            if (sub_pic) {
                w.ue("cpb_size_du_value_minus1");
                w.ue("bit_rate_du_value_minus1");
            }
            w.u(1, "cbr_flag");
        }
    }
}

inline std::vector<uint8_t> write_vps(elements chosen = {}) {
    syntax_writer w(std::move(chosen));
    w.u(4, "vps_video_parameter_set_id");
    w.u(2, "vps_reserved_three_2bits", 3);
    w.u(6, "vps_reserved_zero_6bits");
    const auto sub_layers = unsigned(w.u(3, "vps_max_sub_layers_minus1") + 1);
    w.u(1, "vps_temporal_id_nesting_flag");
    w.u(16, "vps_reserved_0xffff_16bits", 0xFFFF);
    write_profile_tier_level(w, sub_layers);
    write_ordering(w, "vps", sub_layers);
    const int64_t max_layer = w.u(6, "vps_max_layer_id");
    const int64_t layer_sets = w.ue("vps_num_layer_sets_minus1") + 1;
    for (int64_t i = 0; i < (layer_sets - 1) * (max_layer + 1); ++i) w.u(1, "layer_id_included_flag");
    if (w.u(1, "vps_timing_info_present_flag")) {
        w.u(32, "vps_num_units_in_tick", 1001);
        w.u(32, "vps_time_scale", 30000);
        if (w.u(1, "vps_poc_proportional_to_timing_flag")) w.ue("vps_num_ticks_poc_diff_one_minus1");
        const int64_t structures = w.ue("vps_num_hrd_parameters");
        for (int64_t i = 0; i < structures; ++i) {
            w.ue("hrd_layer_set_idx");
            write_hrd(w, i == 0 || w.u(1, "cprms_present_flag") != 0, sub_layers);
        }
    }
    w.u(1, "vps_extension_flag");
    return w.finish();
}

inline void write_scaling_lists(syntax_writer& w) {
    for (int size = 0; size < 4; ++size)
        for (int matrix = 0; matrix < (size == 3 ? 2 : 6); ++matrix) {
            if (!w.u(1, "scaling_list_pred_mode_flag")) {
                w.ue("scaling_list_pred_matrix_id_delta");
                continue;
            }
            if (size > 1) w.se("scaling_list_dc_coef_minus8");
            for (int i = 0; i < (size ? 64 : 16); ++i) w.se("scaling_list_delta_coef");
        }
}

// `earlier`: how many entries the set that this one may be predicted from has; returns its own number.
inline int64_t write_st_ref_pic_set(syntax_writer& w, bool may_predict, bool in_slice, int64_t earlier) {
    if (may_predict && w.u(1, "inter_ref_pic_set_prediction_flag")) {
        if (in_slice) w.ue("delta_idx_minus1");
        w.u(1, "delta_rps_sign");
        w.ue("abs_delta_rps_minus1");
        for (int64_t j = 0; j <= earlier; ++j)
            if (!w.u(1, "used_by_curr_pic_flag", 1)) w.u(1, "use_delta_flag");
        return earlier + 1;
    }
    const int64_t negative = w.ue("num_negative_pics"), positive = w.ue("num_positive_pics");
    for (int64_t i = 0; i < negative; ++i) w.ue("delta_poc_s0_minus1"), w.u(1, "used_by_curr_pic_s0_flag", 1);
    for (int64_t i = 0; i < positive; ++i) w.ue("delta_poc_s1_minus1"), w.u(1, "used_by_curr_pic_s1_flag", 1);
    return negative + positive;
}

inline void write_vui(syntax_writer& w, unsigned sub_layers) {
    if (w.u(1, "aspect_ratio_info_present_flag") && w.u(8, "aspect_ratio_idc", 255) == 255)
        w.u(16, "sar_width"), w.u(16, "sar_height");
    if (w.u(1, "overscan_info_present_flag")) w.u(1, "overscan_appropriate_flag");
    if (w.u(1, "video_signal_type_present_flag")) {
        w.u(3, "video_format");
        w.u(1, "video_full_range_flag");
        if (w.u(1, "colour_description_present_flag"))
            w.u(8, "colour_primaries"), w.u(8, "transfer_characteristics"), w.u(8, "matrix_coeffs");
    }
    if (w.u(1, "chroma_loc_info_present_flag"))
        w.ue("chroma_sample_loc_type_top_field"), w.ue("chroma_sample_loc_type_bottom_field");
    w.u(1, "neutral_chroma_indication_flag");
    w.u(1, "field_seq_flag");
    w.u(1, "frame_field_info_present_flag");
    if (w.u(1, "default_display_window_flag"))
        for (const char* side : {"left", "right", "top", "bottom"})
            w.ue("def_disp_win_" + std::string(side) + "_offset");
    if (w.u(1, "vui_timing_info_present_flag")) {
        w.u(32, "vui_num_units_in_tick");
        w.u(32, "vui_time_scale");
        if (w.u(1, "vui_poc_proportional_to_timing_flag")) w.ue("vui_num_ticks_poc_diff_one_minus1");
        if (w.u(1, "vui_hrd_parameters_present_flag")) write_hrd(w, true, sub_layers);
    }
    if (w.u(1, "bitstream_restriction_flag")) {
        w.u(1, "tiles_fixed_structure_flag");
        w.u(1, "motion_vectors_over_pic_boundaries_flag");
        w.u(1, "restricted_ref_pic_lists_flag");
        w.ue("min_spatial_segmentation_idc");
        w.ue("max_bytes_per_pic_denom");
        w.ue("max_bits_per_min_cu_denom");
        w.ue("log2_max_mv_length_horizontal");
        w.ue("log2_max_mv_length_vertical");
    }
}

// 416x240, CTBs of 64, coding blocks from 8, transform blocks from 4 to 32.
inline std::vector<uint8_t> write_sps(elements chosen = {}) {
    syntax_writer w(std::move(chosen));
    w.u(4, "sps_video_parameter_set_id");
    const auto sub_layers = unsigned(w.u(3, "sps_max_sub_layers_minus1") + 1);
    w.u(1, "sps_temporal_id_nesting_flag");
    write_profile_tier_level(w, sub_layers);
    w.ue("sps_seq_parameter_set_id");
    if (w.ue("chroma_format_idc", 1) == 3) w.u(1, "separate_colour_plane_flag");
    w.ue("pic_width_in_luma_samples", 416);
    w.ue("pic_height_in_luma_samples", 240);
    if (w.u(1, "conformance_window_flag"))
        for (const char* side : {"left", "right", "top", "bottom"})
            w.ue("conf_win_" + std::string(side) + "_offset");
    w.ue("bit_depth_luma_minus8");
    w.ue("bit_depth_chroma_minus8");
    const auto lsb_bits = unsigned(w.ue("log2_max_pic_order_cnt_lsb_minus4", 4) + 4);
    write_ordering(w, "sps", sub_layers);
    w.ue("log2_min_luma_coding_block_size_minus3");
    w.ue("log2_diff_max_min_luma_coding_block_size", 3);
    w.ue("log2_min_luma_transform_block_size_minus2");
    w.ue("log2_diff_max_min_luma_transform_block_size", 3);
    w.ue("max_transform_hierarchy_depth_inter", 1);
    w.ue("max_transform_hierarchy_depth_intra", 2);
    if (w.u(1, "scaling_list_enabled_flag") && w.u(1, "sps_scaling_list_data_present_flag"))
        write_scaling_lists(w);
    w.u(1, "amp_enabled_flag", 1);
    w.u(1, "sample_adaptive_offset_enabled_flag", 1);
    if (w.u(1, "pcm_enabled_flag")) {
        w.u(4, "pcm_sample_bit_depth_luma_minus1", 7);
        w.u(4, "pcm_sample_bit_depth_chroma_minus1", 7);
        w.ue("log2_min_pcm_luma_coding_block_size_minus3");
        w.ue("log2_diff_max_min_pcm_luma_coding_block_size");
        w.u(1, "pcm_loop_filter_disabled_flag");
    }
    const int64_t sets = w.ue("num_short_term_ref_pic_sets");
    for (int64_t i = 0, earlier = 0; i < sets; ++i) earlier = write_st_ref_pic_set(w, i > 0, false, earlier);
    if (w.u(1, "long_term_ref_pics_present_flag")) {
        const int64_t candidates = w.ue("num_long_term_ref_pics_sps");
        for (int64_t i = 0; i < candidates; ++i)
            w.u(lsb_bits, "lt_ref_pic_poc_lsb_sps"), w.u(1, "used_by_curr_pic_lt_sps_flag");
    }
    w.u(1, "sps_temporal_mvp_enabled_flag", 1);
    w.u(1, "strong_intra_smoothing_enabled_flag", 1);
    if (w.u(1, "vui_parameters_present_flag")) write_vui(w, sub_layers);
    if (w.u(1, "sps_extension_flag")) w.u(17, "sps_extension_data_flag");
    return w.finish();
}

inline std::vector<uint8_t> write_pps(elements chosen = {}) {
    syntax_writer w(std::move(chosen));
    w.ue("pps_pic_parameter_set_id");
    w.ue("pps_seq_parameter_set_id");
    w.u(1, "dependent_slice_segments_enabled_flag");
    w.u(1, "output_flag_present_flag");
    w.u(3, "num_extra_slice_header_bits");
    w.u(1, "sign_data_hiding_enabled_flag");
    w.u(1, "cabac_init_present_flag");
    w.ue("num_ref_idx_l0_default_active_minus1");
    w.ue("num_ref_idx_l1_default_active_minus1");
    w.se("init_qp_minus26");
    w.u(1, "constrained_intra_pred_flag");
    w.u(1, "transform_skip_enabled_flag");
    if (w.u(1, "cu_qp_delta_enabled_flag")) w.ue("diff_cu_qp_delta_depth");
    w.se("pps_cb_qp_offset");
    w.se("pps_cr_qp_offset");
    w.u(1, "pps_slice_chroma_qp_offsets_present_flag");
    w.u(1, "weighted_pred_flag");
    w.u(1, "weighted_bipred_flag");
    w.u(1, "transquant_bypass_enabled_flag");
    const bool tiles = w.u(1, "tiles_enabled_flag") != 0;
    w.u(1, "entropy_coding_sync_enabled_flag");
    if (tiles) {
        const int64_t columns = w.ue("num_tile_columns_minus1", 1), rows = w.ue("num_tile_rows_minus1");
        if (!w.u(1, "uniform_spacing_flag", 1)) {
            for (int64_t i = 0; i < columns; ++i) w.ue("column_width_minus1");
            for (int64_t i = 0; i < rows; ++i) w.ue("row_height_minus1");
        }
        w.u(1, "loop_filter_across_tiles_enabled_flag", 1);
    }
    w.u(1, "pps_loop_filter_across_slices_enabled_flag");
    if (w.u(1, "deblocking_filter_control_present_flag")) {
        w.u(1, "deblocking_filter_override_enabled_flag");
        if (!w.u(1, "pps_deblocking_filter_disabled_flag"))
            w.se("pps_beta_offset_div2"), w.se("pps_tc_offset_div2");
    }
    if (w.u(1, "pps_scaling_list_data_present_flag")) write_scaling_lists(w);
    w.u(1, "lists_modification_present_flag");
    w.ue("log2_parallel_merge_level_minus2");
    w.u(1, "slice_segment_header_extension_present_flag");
    if (w.u(1, "pps_extension_flag")) w.u(13, "pps_extension_data_flag");
    return w.finish();
}
