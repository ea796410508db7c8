#include "syntax/parameter_set_syntax.hpp"

#include "syntax/scan_order.hpp"

#include <algorithm>
#include <array>
#include <cstring>

namespace dec_hevc_core {

// ---- Profile, tier, level and DPB sizes ----

namespace {

bool parse_profile(profile_tier_level_entry_t& entry, bit_reader& reader) {
    entry.profile_space = uint8_t(reader.read_bits(2));
    entry.tier_flag = reader.read_bit();
    entry.profile_idc = uint8_t(reader.read_bits(5));
    entry.profile_compatibility_flags = reader.read_bits(32);
    entry.progressive_source_flag = reader.read_bit();
    entry.interlaced_source_flag = reader.read_bit();
    entry.non_packed_constraint_flag = reader.read_bit();
    entry.frame_only_constraint_flag = reader.read_bit();
    return (reader.read_bits(32) | reader.read_bits(12)) != 0;
}

} // namespace

bool parse_profile_tier_level(profile_tier_level_t& ptl, unsigned sub_layers, bit_reader& reader) {
    const bool reserved_bits = parse_profile(ptl.general, reader);
    ptl.general.level_idc = uint8_t(reader.read_bits(8));

    const unsigned lower = sub_layers - 1;
    for (unsigned i = 0; i < lower; ++i) {
        ptl.sub_layer_profile_present_flag[i] = reader.read_bit();
        ptl.sub_layer_level_present_flag[i] = reader.read_bit();
    }
    if (lower) reader.read_bits(2 * (8 - lower)); // reserved_zero_2bits
    for (unsigned i = 0; i < lower; ++i) {
        if (ptl.sub_layer_profile_present_flag[i]) parse_profile(ptl.sub_layer[i], reader);
        if (ptl.sub_layer_level_present_flag[i]) ptl.sub_layer[i].level_idc = uint8_t(reader.read_bits(8));
    }
    return reserved_bits;
}

uint8_t parse_sub_layer_ordering(const sub_layer_ordering& out, bool each_layer, unsigned sub_layers,
                                 bit_reader& reader) {
    const unsigned top = sub_layers - 1;
    unsigned limited = 0;
    for (unsigned i = each_layer ? 0 : top; i <= top; ++i) {
        out.max_dec_pic_buffering[i] = uint8_t(reader.read_ue(254) + 1);
        out.max_num_reorder_pics[i] = uint8_t(reader.read_ue(255));
        const uint32_t plus1 = reader.read_ue();
        out.max_latency_increase[i] = plus1 ? plus1 - 1 : 0;
        limited |= (plus1 != 0) << i;
    }
    if (each_layer) return uint8_t(limited);
    std::fill_n(out.max_dec_pic_buffering.begin(), top, out.max_dec_pic_buffering[top]);
    std::fill_n(out.max_num_reorder_pics.begin(), top, out.max_num_reorder_pics[top]);
    std::fill_n(out.max_latency_increase.begin(), top, out.max_latency_increase[top]);
    return limited ? 0x7F : 0;
}

// ---- VUI and HRD ----

namespace {

constexpr unsigned kept_cpbs = 8;

void parse_common_hrd(hrd_parameters_t& hrd, bit_reader& reader) {
    hrd.nal_hrd_parameters_present_flag = reader.read_bit();
    hrd.vcl_hrd_parameters_present_flag = reader.read_bit();
    hrd.sub_pic_hrd_params_present_flag = 0;
    if (!hrd.nal_hrd_parameters_present_flag && !hrd.vcl_hrd_parameters_present_flag) return;

    const auto length = [&reader] { return uint8_t(reader.read_bits(5) + 1); };
    const auto scale = [&reader] { return uint8_t(reader.read_bits(4)); };
    hrd.sub_pic_hrd_params_present_flag = reader.read_bit();
    if (hrd.sub_pic_hrd_params_present_flag) {
        hrd.tick_divisor = uint16_t(reader.read_bits(8) + 2);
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
            hrd.elemental_duration_in_tc[i] = uint16_t(reader.read_ue(2047) + 1);
        else
            hrd.low_delay_hrd_flag[i] = reader.read_bit();
        hrd.CpbCnt[i] = hrd.low_delay_hrd_flag[i] ? 1 : uint8_t(reader.read_ue(31) + 1);
        if (hrd.nal_hrd_parameters_present_flag) parse_sub_layer_hrd(hrd, i, 0, reader);
        if (hrd.vcl_hrd_parameters_present_flag) parse_sub_layer_hrd(hrd, i, 1, reader);
    }
}

void parse_vui_parameters(vui_parameters_t& vui, unsigned sub_layers, bit_reader& reader) {
    const auto byte = [&reader] { return uint8_t(reader.read_bits(8)); };
    const auto low_byte = [&reader] { return uint8_t(reader.read_ue()); };

    vui.aspect_ratio_info_present_flag = reader.read_bit();
    if (vui.aspect_ratio_info_present_flag) {
        vui.aspect_ratio_idc = byte();
        if (vui.aspect_ratio_idc == 255) { // EXTENDED_SAR
            vui.sar_width = uint16_t(reader.read_bits(16));
            vui.sar_height = uint16_t(reader.read_bits(16));
        }
    }
    vui.overscan_info_present_flag = reader.read_bit();
    if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = reader.read_bit();
    vui.video_signal_type_present_flag = reader.read_bit();
    if (vui.video_signal_type_present_flag) {
        vui.video_format = uint8_t(reader.read_bits(3));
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
        vui.chroma_sample_loc_type_top_field = uint16_t(reader.read_ue());
        vui.chroma_sample_loc_type_bottom_field = uint16_t(reader.read_ue());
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
            vui.vui_num_ticks_poc_diff_one = uint16_t(reader.read_ue() + 1);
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

// ---- Scaling lists ----

namespace {

// Raster positions in up-right diagonal order.
template <unsigned Side> constexpr scan_places<Side> diagonal_scan() {
    scan_places<Side> scan = make_scan<Side>(scan_diagonal);
    for (uint8_t& place : scan) place = uint8_t((place >> 3) * Side + (place & 7));
    return scan;
}

constexpr auto scan_4x4 = diagonal_scan<4>();
constexpr auto scan_8x8 = diagonal_scan<8>();

using coefficients = std::array<uint8_t, 64>;

constexpr coefficients in_raster_order(const coefficients& diagonal) {
    coefficients raster{};
    for (size_t i = 0; i < raster.size(); ++i) raster[scan_8x8[i]] = diagonal[i];
    return raster;
}

// Table 7-6
constexpr coefficients intra_default =
    in_raster_order({16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 16, 17, 16, 17, 18, 17, 18, 18, 17, 18, 21,
                     19, 20, 21, 20, 19, 21, 24, 22, 22, 24, 24, 22, 22, 24, 25, 25, 27, 30, 27, 25, 25, 29,
                     31, 35, 35, 31, 29, 36, 41, 44, 41, 36, 47, 54, 54, 47, 65, 70, 65, 88, 88, 115});
constexpr coefficients inter_default =
    in_raster_order({16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 17, 17, 17, 17, 18, 18, 18, 18, 18, 18, 20,
                     20, 20, 20, 20, 20, 20, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 28,
                     28, 28, 28, 28, 28, 33, 33, 33, 33, 33, 41, 41, 41, 41, 54, 54, 54, 71, 71, 91});

constexpr unsigned matrix_count(unsigned size_id) { return size_id == 3 ? 2 : 6; }

void set_default_list(scaling_list_t& lists, unsigned size_id, unsigned matrix_id) {
    uint8_t* const list = lists.list[size_id][matrix_id];
    lists.dc[size_id][matrix_id] = 16;
    if (size_id == 0)
        std::fill_n(list, 16, uint8_t{16});
    else
        std::ranges::copy(matrix_id < matrix_count(size_id) / 2 ? intra_default : inter_default, list);
}

void parse_coefficients(scaling_list_t& lists, unsigned size_id, unsigned matrix_id, bit_reader& reader) {
    int32_t next = 8;
    if (size_id > 1) {
        next = reader.read_se(-7, 247) + 8; // scaling_list_dc_coef_minus8
        lists.dc[size_id][matrix_id] = uint8_t(next);
    }
    const std::span<const uint8_t> scan = size_id ? std::span<const uint8_t>(scan_8x8) : scan_4x4;
    for (const uint8_t position : scan) {
        next += reader.read_se(-128, 127); // scaling_list_delta_coef
        lists.list[size_id][matrix_id][position] = uint8_t(next);
    }
}

} // namespace

void set_default_scaling_lists(scaling_list_t& lists) {
    std::memset(&lists.dc, 16, sizeof lists.dc);
    for (unsigned size_id = 0; size_id < 4; ++size_id)
        for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id)
            set_default_list(lists, size_id, matrix_id);
}

void parse_scaling_list_data(scaling_list_t& lists, bit_reader& reader) {
    std::memset(&lists.dc, 16, sizeof lists.dc);
    for (unsigned size_id = 0; size_id < 4; ++size_id)
        for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id) {
            if (reader.read_bit()) { // scaling_list_pred_mode_flag
                parse_coefficients(lists, size_id, matrix_id, reader);
            } else if (const uint32_t delta =
                           reader.read_ue(matrix_id)) { // scaling_list_pred_matrix_id_delta
                std::memcpy(lists.list[size_id][matrix_id], lists.list[size_id][matrix_id - delta], 64);
                lists.dc[size_id][matrix_id] = lists.dc[size_id][matrix_id - delta];
            } else {
                set_default_list(lists, size_id, matrix_id);
            }
        }
}

// ---- Reference picture sets ----

namespace {

constexpr unsigned max_entries = 16;
constexpr uint32_t max_delta_minus1 = 0x7FFF; // of picture order counts (7.4.8)

void add_entry(st_ref_pic_set_t& set, int32_t delta_poc, bool used) {
    if (set.num_entries == max_entries) throw_bitstream_error();
    set.DeltaPoc[set.num_entries] = delta_poc;
    set.UsedByCurrPic[set.num_entries++] = used;
}

// Every picture of `from`, and `from`'s own picture, moved by a common distance (7-61, 7-62).
void predict(st_ref_pic_set_t& set, const st_ref_pic_set_t& from, bit_reader& reader) {
    set.delta_rps_sign = reader.read_bit();
    const auto distance = int32_t(reader.read_ue(max_delta_minus1) + 1);
    set.abs_delta_rps = uint8_t(distance);
    const int32_t delta_rps = set.delta_rps_sign ? -distance : distance;

    struct entry {
        int32_t delta_poc;
        bool used;
    } entries[max_entries + 1];
    unsigned count = 0;
    for (unsigned j = 0; j <= from.num_entries; ++j) {
        const bool used = reader.read_bit();         // used_by_curr_pic_flag
        const bool kept = used || reader.read_bit(); // use_delta_flag
        set.inter_rps_flags[j] = used ? 1 : kept ? 2 : 0;
        const int32_t delta_poc = (j < from.num_entries ? from.DeltaPoc[j] : 0) + delta_rps;
        if (kept && delta_poc != 0) entries[count++] = {delta_poc, used};
    }
    set.num_long_term_or_flags = from.num_entries + 1;

    const auto end = entries + count;
    std::sort(entries, end, [](const entry& a, const entry& b) { return a.delta_poc < b.delta_poc; });
    const auto positive = std::find_if(entries, end, [](const entry& e) { return e.delta_poc > 0; });
    std::reverse(entries, positive);
    for (auto e = entries; e != end; ++e) add_entry(set, e->delta_poc, e->used);
    set.NumNegativePics = uint8_t(positive - entries);
    set.NumPositivePics = uint8_t(end - positive);
}

} // namespace

void parse_st_ref_pic_set(st_ref_pic_set_t& set, std::span<const st_ref_pic_set_t> sps_sets, unsigned index,
                          bit_reader& reader) {
    set.inter_ref_pic_set_prediction_flag = index > 0 && reader.read_bit();
    if (set.inter_ref_pic_set_prediction_flag) {
        const bool in_slice_header = index == sps_sets.size();
        const uint32_t delta_idx = in_slice_header ? reader.read_ue(index - 1) + 1 : 1;
        return predict(set, sps_sets[index - delta_idx], reader);
    }
    set.NumNegativePics = uint8_t(reader.read_ue(max_entries));
    set.NumPositivePics = uint8_t(reader.read_ue(max_entries));
    int32_t delta_poc = 0;
    for (unsigned i = 0; i < set.NumNegativePics; ++i) {
        delta_poc -= int32_t(reader.read_ue(max_delta_minus1) + 1); // delta_poc_s0_minus1
        add_entry(set, delta_poc, reader.read_bit());
    }
    delta_poc = 0;
    for (unsigned i = 0; i < set.NumPositivePics; ++i) {
        delta_poc += int32_t(reader.read_ue(max_delta_minus1) + 1); // delta_poc_s1_minus1
        add_entry(set, delta_poc, reader.read_bit());
    }
}

} // namespace dec_hevc_core
