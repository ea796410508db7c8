#include "core/parameter_set_syntax.hpp"

namespace dec_hevc_core {

namespace {

constexpr unsigned kept_cpbs = 8;

void parse_common_hrd(hrd_parameters_t& hrd, bit_reader& reader) {
    hrd.nal_hrd_parameters_present_flag = reader.read_bit();
    hrd.vcl_hrd_parameters_present_flag = reader.read_bit();
    hrd.sub_pic_hrd_params_present_flag = 0;
    if (!hrd.nal_hrd_parameters_present_flag && !hrd.vcl_hrd_parameters_present_flag) return;

    const auto length = [&reader] { return static_cast<uint8_t>(reader.read_bits(5) + 1); };
    const auto scale = [&reader] { return static_cast<uint8_t>(reader.read_bits(4)); };
    hrd.sub_pic_hrd_params_present_flag = reader.read_bit();
    if (hrd.sub_pic_hrd_params_present_flag) {
        hrd.tick_divisor = static_cast<uint16_t>(reader.read_bits(8) + 2);
        hrd.du_cpb_removal_delay_increment_length = length();
        hrd.sub_pic_cpb_params_in_pic_timing_sei_flag = reader.read_bit();
        hrd.dpb_output_delay_du_length = length();
    }
    hrd.bit_rate_scale = scale();
    hrd.cpb_size_scale = scale();
    if (hrd.sub_pic_hrd_params_present_flag) hrd.cpb_size_du_scale = scale();
    hrd.initial_cpb_removal_delay_length = length();
    hrd.au_cpb_removal_delay_length = length();
    hrd.dpb_output_delay_length = length();
}

// sub_layer_hrd_parameters(i) (E.2.3); kind: 0 NAL, 1 VCL
void parse_sub_layer_hrd(hrd_parameters_t& hrd, unsigned i, unsigned kind, bit_reader& reader) {
    for (unsigned j = 0; j < hrd.CpbCnt[i]; ++j) {
        const uint32_t bit_rate = reader.read_ue() + 1;
        const uint32_t cpb_size = reader.read_ue() + 1;
        uint32_t cpb_size_du = 0, bit_rate_du = 0;
        if (hrd.sub_pic_hrd_params_present_flag) {
            cpb_size_du = reader.read_ue() + 1;
            bit_rate_du = reader.read_ue() + 1;
        }
        const bool cbr = reader.read_bit();
        if (j >= kept_cpbs) continue;
        hrd.bit_rate_value[i][j][kind] = bit_rate;
        hrd.cpb_size_value[i][j][kind] = cpb_size;
        hrd.cpb_size_du_value[i][j][kind] = cpb_size_du;
        hrd.bit_rate_du_value[i][j][kind] = bit_rate_du;
        hrd.cbr_flag[i][j][kind] = cbr;
    }
}

} // namespace

void parse_hrd_parameters(hrd_parameters_t& hrd, bool common, unsigned sub_layers, bit_reader& reader) {
    if (common) parse_common_hrd(hrd, reader);
    for (unsigned i = 0; i < sub_layers; ++i) {
        hrd.fixed_pic_rate_general_flag[i] = reader.read_bit();
        hrd.fixed_pic_rate_within_cvs_flag[i] = hrd.fixed_pic_rate_general_flag[i] || reader.read_bit();
        hrd.elemental_duration_in_tc[i] = 1;
        hrd.low_delay_hrd_flag[i] = 0;
        if (hrd.fixed_pic_rate_within_cvs_flag[i])
            hrd.elemental_duration_in_tc[i] = static_cast<uint16_t>(reader.read_ue(2047) + 1);
        else
            hrd.low_delay_hrd_flag[i] = reader.read_bit();
        hrd.CpbCnt[i] = hrd.low_delay_hrd_flag[i] ? 1 : static_cast<uint8_t>(reader.read_ue(31) + 1);
        if (hrd.nal_hrd_parameters_present_flag) parse_sub_layer_hrd(hrd, i, 0, reader);
        if (hrd.vcl_hrd_parameters_present_flag) parse_sub_layer_hrd(hrd, i, 1, reader);
    }
}

void parse_vui_parameters(vui_parameters_t& vui, unsigned sub_layers, bit_reader& reader) {
    const auto byte = [&reader] { return static_cast<uint8_t>(reader.read_bits(8)); };
    const auto low_byte = [&reader] { return static_cast<uint8_t>(reader.read_ue()); };

    vui.aspect_ratio_info_present_flag = reader.read_bit();
    if (vui.aspect_ratio_info_present_flag) {
        vui.aspect_ratio_idc = byte();
        if (vui.aspect_ratio_idc == 255) { // EXTENDED_SAR
            vui.sar_width = static_cast<uint16_t>(reader.read_bits(16));
            vui.sar_height = static_cast<uint16_t>(reader.read_bits(16));
        }
    }
    vui.overscan_info_present_flag = reader.read_bit();
    if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = reader.read_bit();
    vui.video_signal_type_present_flag = reader.read_bit();
    if (vui.video_signal_type_present_flag) {
        vui.video_format = static_cast<uint8_t>(reader.read_bits(3));
        vui.video_full_range_flag = reader.read_bit();
        vui.colour_description_present_flag = reader.read_bit();
        if (vui.colour_description_present_flag) {
            vui.colour_primaries = byte();
            vui.transfer_characteristics = byte();
            vui.matrix_coeffs = byte();
        }
    }
    vui.chroma_loc_info_present_flag = reader.read_bit();
    if (vui.chroma_loc_info_present_flag) {
        vui.chroma_sample_loc_type_top_field = static_cast<uint16_t>(reader.read_ue());
        vui.chroma_sample_loc_type_bottom_field = static_cast<uint16_t>(reader.read_ue());
    }
    vui.neutral_chroma_indication_flag = reader.read_bit();
    vui.field_seq_flag = reader.read_bit();
    vui.frame_field_info_present_flag = reader.read_bit();
    vui.default_display_window_flag = reader.read_bit();
    if (vui.default_display_window_flag) {
        vui.def_disp_win_left_offset = low_byte();
        vui.def_disp_win_right_offset = low_byte();
        vui.def_disp_win_top_offset = low_byte();
        vui.def_disp_win_bottom_offset = low_byte();
    }

    vui.vui_timing_info_present_flag = reader.read_bit();
    if (vui.vui_timing_info_present_flag) {
        vui.vui_num_units_in_tick = reader.read_bits(32);
        vui.vui_time_scale = reader.read_bits(32);
        vui.vui_poc_proportional_to_timing_flag = reader.read_bit();
        if (vui.vui_poc_proportional_to_timing_flag)
            vui.vui_num_ticks_poc_diff_one = static_cast<uint16_t>(reader.read_ue() + 1);
        vui.vui_hrd_parameters_present_flag = reader.read_bit();
        if (vui.vui_hrd_parameters_present_flag) parse_hrd_parameters(vui.hrd, true, sub_layers, reader);
    }

    vui.bitstream_restriction_flag = reader.read_bit();
    if (vui.bitstream_restriction_flag) {
        vui.tiles_fixed_structure_flag = reader.read_bit();
        vui.motion_vectors_over_pic_boundaries_flag = reader.read_bit();
        vui.restricted_ref_pic_lists_flag = reader.read_bit();
        vui.min_spatial_segmentation_idc = low_byte();
        vui.max_bytes_per_pic_denom = low_byte();
        vui.max_bits_per_min_cu_denom = low_byte();
        vui.log2_max_mv_length_horizontal = low_byte();
        vui.log2_max_mv_length_vertical = low_byte();
    } else {
        vui.motion_vectors_over_pic_boundaries_flag = 1;
        vui.restricted_ref_pic_lists_flag = 1;
        vui.max_bytes_per_pic_denom = 2;
        vui.max_bits_per_min_cu_denom = 1;
        vui.log2_max_mv_length_horizontal = 15;
        vui.log2_max_mv_length_vertical = 15;
    }
}

} // namespace dec_hevc_core
