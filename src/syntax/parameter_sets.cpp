#include "syntax/parameter_sets.hpp"

#include "platform/recovery.hpp"
#include "syntax/parameter_set_syntax.hpp"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace dec_hevc_core {

// ---- Sets that are received again ----

namespace {

bool same_content(const sps_t& a, const sps_t& b) {
    return std::memcmp(&a, &b, offsetof(sps_t, sequence_number)) == 0;
}

// `received` is as it was read; `stored` may have its tile sizes completed.
bool same_content(const pps_t& stored, const pps_t& received) {
    pps_t completed = received;
    const auto complete = [&](auto& sizes, const auto& from, unsigned count) {
        for (unsigned i = received.uniform_spacing_flag ? 0 : count - 1; i < count; ++i) sizes[i] = from[i];
    };
    complete(completed.column_width, stored.column_width, received.num_tile_columns);
    complete(completed.row_height, stored.row_height, received.num_tile_rows);
    return stored.extension_tools == received.extension_tools &&
           std::memcmp(&stored, &completed, offsetof(pps_t, sps_sequence_number)) == 0;
}

// Encoders repeat their sets, some even between the slices of a picture. Pictures, and PPSs that refer to an
// SPS, need not notice.
template <class Store, class Set> bool store_unless_repeated(Store& store, unsigned id, const Set& set) {
    if (const Set* current = store.current(id); current && same_content(*current, set)) {
        store.repeat(id);
        return true;
    }
    return store.store(id, set) != nullptr;
}

} // namespace

// ---- Video parameter set (7.3.2.1) ----

namespace {

void read_layer_sets(vps_t& vps, unsigned layer_sets, bit_reader& reader) {
    for (unsigned i = 1; i < layer_sets; ++i)
        for (unsigned j = 0; j <= vps.vps_max_layer_id; ++j)
            if (reader.read_bit() && j < 8) vps.layer_id_included_flags[i] |= 1u << j;
}

void read_timing(vps_t& vps, unsigned layer_sets, bit_reader& reader) {
    vps.vps_num_units_in_tick = reader.read_bits(32);
    vps.vps_time_scale = reader.read_bits(32);
    vps.vps_poc_proportional_to_timing_flag = reader.read_bit();
    if (vps.vps_poc_proportional_to_timing_flag)
        vps.vps_num_ticks_poc_diff_one_minus1 = uint8_t(reader.read_ue());

    const uint32_t structures = reader.read_ue(layer_sets);
    vps.vps_num_hrd_parameters = uint8_t(structures);
    // Nothing of them is kept, but a structure without the common part is read by that of the one before.
    hrd_parameters_t hrd{};
    for (uint32_t i = 0; i < structures; ++i) {
        vps.hrd_layer_set_idx[i] = uint8_t(reader.read_ue());
        vps.cprms_present_flag[i] = i == 0 || reader.read_bit();
        parse_hrd_parameters(hrd, vps.cprms_present_flag[i], vps.vps_max_sub_layers, reader);
    }
}

void read_vps(vps_t& vps, bit_reader& reader) {
    vps.vps_video_parameter_set_id = uint8_t(reader.read_bits(4));
    vps.vps_reserved_three_2bits = uint8_t(reader.read_bits(2));
    vps.vps_reserved_zero_6bits = uint8_t(reader.read_bits(6));
    require(vps.vps_reserved_three_2bits == 3);
    vps.vps_max_sub_layers = uint8_t(reader.read_bits(3) + 1);
    require(vps.vps_max_sub_layers <= 7);
    vps.vps_temporal_id_nesting_flag = reader.read_bit();
    require(reader.read_bits(16) == 0xFFFF); // vps_reserved_0xffff_16bits
    parse_profile_tier_level(vps.profile_tier_level, vps.vps_max_sub_layers, reader);

    vps.vps_sub_layer_ordering_info_present_flag = reader.read_bit();
    parse_sub_layer_ordering(
        {vps.vps_max_dec_pic_buffering, vps.vps_max_num_reorder_pics, vps.vps_max_latency_increase},
        vps.vps_sub_layer_ordering_info_present_flag, vps.vps_max_sub_layers, reader);

    vps.vps_max_layer_id = uint8_t(reader.read_bits(6));
    const uint32_t layer_sets = reader.read_ue(1023) + 1;
    vps.vps_num_layer_sets = uint8_t(layer_sets);
    read_layer_sets(vps, layer_sets, reader);

    vps.vps_timing_info_present_flag = reader.read_bit();
    if (vps.vps_timing_info_present_flag) read_timing(vps, layer_sets, reader);
    vps.vps_extension_flag = reader.read_bit();
    reader.check_end();
}

} // namespace

bool parse_vps(parameter_set_store_t<vps_t>& store, bit_reader& reader) {
    vps_t vps{};
    return run_guarded([&] { read_vps(vps, reader); }) && store.store(vps.vps_video_parameter_set_id, vps);
}

// ---- Sequence parameter set (7.3.2.2) ----

namespace {

void read_picture_format(sps_t& sps, bit_reader& reader) {
    sps.chroma_format_idc = uint8_t(reader.read_ue(3));
    if (sps.chroma_format_idc == 3) sps.separate_colour_plane_flag = reader.read_bit();
    sps.pic_width_in_luma_samples = uint16_t(reader.read_ue(32768));
    sps.pic_height_in_luma_samples = uint16_t(reader.read_ue(32768));
    require(sps.pic_width_in_luma_samples != 0 && sps.pic_height_in_luma_samples != 0);

    sps.conformance_window_flag = reader.read_bit();
    if (sps.conformance_window_flag) {
        const auto offset = [&reader] { return uint16_t(reader.read_ue(UINT16_MAX)); };
        sps.conf_win_left_offset = offset();
        sps.conf_win_right_offset = offset();
        sps.conf_win_top_offset = offset();
        sps.conf_win_bottom_offset = offset();
        const int unit_x = sps.chroma_format_idc == 1 || sps.chroma_format_idc == 2 ? 2 : 1; // SubWidthC
        const int unit_y = sps.chroma_format_idc == 1 ? 2 : 1;                               // SubHeightC
        require(
            unit_x * (sps.conf_win_left_offset + sps.conf_win_right_offset) < sps.pic_width_in_luma_samples &&
            unit_y * (sps.conf_win_top_offset + sps.conf_win_bottom_offset) < sps.pic_height_in_luma_samples);
    }

    sps.QpBdOffsetY = uint8_t(6 * reader.read_ue(8));
    sps.QpBdOffsetC = uint8_t(6 * reader.read_ue(8));
    sps.BitDepthY = 8 + sps.QpBdOffsetY / 6;
    sps.BitDepthC = 8 + sps.QpBdOffsetC / 6;
}

void read_block_sizes(sps_t& sps, bit_reader& reader) {
    const uint32_t min_cb = reader.read_ue(3) + 3, cb_range = reader.read_ue(3);
    const uint32_t min_tb = reader.read_ue(3) + 2, tb_range = reader.read_ue(3);
    const uint32_t ctb = min_cb + cb_range;
    require(ctb >= 4 && ctb <= 6 && min_tb < min_cb && min_tb + tb_range <= std::min(ctb, 5u));
    const uint32_t inside_cb = (1u << min_cb) - 1;
    require((sps.pic_width_in_luma_samples & inside_cb) == 0 &&
            (sps.pic_height_in_luma_samples & inside_cb) == 0);
    sps.MinCbLog2SizeY = uint8_t(min_cb);
    sps.log2_diff_max_min_luma_coding_block_size = uint8_t(cb_range);
    sps.MinTbLog2SizeY = uint8_t(min_tb);
    sps.log2_diff_max_min_luma_transform_block_size = uint8_t(tb_range);
    sps.max_transform_hierarchy_depth_inter = uint8_t(reader.read_ue(255));
    sps.max_transform_hierarchy_depth_intra = uint8_t(reader.read_ue(255));
}

void read_pcm(sps_t& sps, bit_reader& reader) {
    sps.PcmBitDepthY = uint8_t(reader.read_bits(4) + 1);
    sps.PcmBitDepthC = uint8_t(reader.read_bits(4) + 1);
    require(sps.PcmBitDepthY <= sps.BitDepthY && sps.PcmBitDepthC <= sps.BitDepthC);
    const uint32_t smallest = reader.read_ue(2) + 3, range = reader.read_ue(2);
    const uint32_t ctb = sps.MinCbLog2SizeY + sps.log2_diff_max_min_luma_coding_block_size;
    require(smallest >= std::min<uint32_t>(sps.MinCbLog2SizeY, 5) && smallest + range <= std::min(ctb, 5u));
    sps.Log2MinIpcmCbSizeY = uint8_t(smallest);
    sps.log2_diff_max_min_pcm_luma_coding_block_size = uint8_t(range);
    sps.pcm_loop_filter_disabled_flag = reader.read_bit();
}

void read_reference_sets(sps_t& sps, bit_reader& reader) {
    sps.num_short_term_ref_pic_sets = uint8_t(reader.read_ue(64));
    const std::span<st_ref_pic_set_t> sets(sps.st_ref_pic_set, sps.num_short_term_ref_pic_sets);
    for (unsigned i = 0; i < sets.size(); ++i) parse_st_ref_pic_set(sets[i], sets, i, reader);

    sps.long_term_ref_pics_present_flag = reader.read_bit();
    if (!sps.long_term_ref_pics_present_flag) return;
    sps.num_long_term_ref_pics_sps = uint8_t(reader.read_ue(32));
    for (unsigned i = 0; i < sps.num_long_term_ref_pics_sps; ++i) {
        sps.lt_ref_pic_poc_lsb_sps[i] = uint16_t(reader.read_bits(sps.log2_max_pic_order_cnt_lsb));
        sps.used_by_curr_pic_lt_sps_flag[i] = reader.read_bit();
    }
}

// An extension of which no tool is on begins with these bits.
struct idle_extension {
    unsigned bits;
    uint32_t value;
};

// Extension data begin with a flag for each extension: for the format range, two for layers that are not
// decoded, for screen content, and four to be ignored. Does one of them ask for a tool that this decoder
// lacks?
bool asks_for_tools(bit_reader reader, idle_extension range, idle_extension screen_content) {
    const bool has_range = reader.read_bit(), has_layers = reader.read_bits(2) != 0;
    const bool has_screen_content = reader.read_bit();
    reader.read_bits(4);
    const auto is_idle = [&reader](idle_extension idle) { return reader.read_bits(idle.bits) == idle.value; };
    if (has_range && !is_idle(range)) return true;
    // What layers need has no fixed length, so that nothing behind it can be found.
    return has_screen_content && (has_layers || !is_idle(screen_content));
}

void read_sps(sps_t& sps, bit_reader& reader) {
    sps.sps_video_parameter_set_id = uint8_t(reader.read_bits(4));
    sps.sps_max_sub_layers = uint8_t(reader.read_bits(3) + 1);
    require(sps.sps_max_sub_layers <= 7);
    sps.sps_temporal_id_nesting_flag = reader.read_bit();
    sps.profile_reserved_bits =
        parse_profile_tier_level(sps.profile_tier_level, sps.sps_max_sub_layers, reader);
    sps.sps_seq_parameter_set_id = uint8_t(reader.read_ue(15));

    read_picture_format(sps, reader);
    sps.log2_max_pic_order_cnt_lsb = uint8_t(reader.read_ue(12) + 4);
    sps.sps_sub_layer_ordering_info_present_flag = reader.read_bit();
    sps.latency_limited_layers = parse_sub_layer_ordering(
        {sps.sps_max_dec_pic_buffering, sps.sps_max_num_reorder_pics, sps.sps_max_latency_increase},
        sps.sps_sub_layer_ordering_info_present_flag, sps.sps_max_sub_layers, reader);
    read_block_sizes(sps, reader);

    sps.scaling_list_enabled_flag = reader.read_bit();
    if (sps.scaling_list_enabled_flag) {
        sps.sps_scaling_list_data_present_flag = reader.read_bit();
        if (sps.sps_scaling_list_data_present_flag)
            parse_scaling_list_data(sps.scaling_list, reader);
        else
            set_default_scaling_lists(sps.scaling_list);
    }
    sps.amp_enabled_flag = reader.read_bit();
    sps.sample_adaptive_offset_enabled_flag = reader.read_bit();
    sps.pcm_enabled_flag = reader.read_bit();
    if (sps.pcm_enabled_flag) read_pcm(sps, reader);
    read_reference_sets(sps, reader);
    sps.sps_temporal_mvp_enabled_flag = reader.read_bit();
    sps.strong_intra_smoothing_enabled_flag = reader.read_bit();

    sps.vui_parameters_present_flag = reader.read_bit();
    if (sps.vui_parameters_present_flag) parse_vui_parameters(sps.vui, sps.sps_max_sub_layers, reader);
    sps.sps_extension_flag = reader.read_bit();
    sps.extension_tools = sps.sps_extension_flag && asks_for_tools(reader, {9, 0}, {5, 0});
    if (sps.sps_extension_flag)
        while (reader.more_rbsp_data()) sps.sps_extension_data_flag = reader.read_bit();
    reader.check_end();
}

} // namespace

bool parse_sps(parameter_set_store_t<sps_t>& store, bit_reader& reader) {
    sps_t sps;
    std::memset(&sps, 0, sizeof sps); // padding too: sets are compared as bytes
    return run_guarded([&] { read_sps(sps, reader); }) &&
           store_unless_repeated(store, sps.sps_seq_parameter_set_id, sps);
}

// ---- Picture parameter set (7.3.2.3) ----

namespace {

void read_tiles(pps_t& pps, bit_reader& reader) {
    pps.num_tile_columns = uint8_t(reader.read_ue(19) + 1);
    pps.num_tile_rows = uint8_t(reader.read_ue(21) + 1);
    pps.uniform_spacing_flag = reader.read_bit();
    if (!pps.uniform_spacing_flag) {
        const auto size = [&reader] { return uint16_t(reader.read_ue(UINT16_MAX - 1) + 1); };
        for (unsigned i = 0; i + 1 < pps.num_tile_columns; ++i) pps.column_width[i] = size();
        for (unsigned i = 0; i + 1 < pps.num_tile_rows; ++i) pps.row_height[i] = size();
    }
    pps.loop_filter_across_tiles_enabled_flag = reader.read_bit();
}

void read_deblocking_control(pps_t& pps, bit_reader& reader) {
    pps.deblocking_filter_override_enabled_flag = reader.read_bit();
    pps.pps_deblocking_filter_disabled_flag = reader.read_bit();
    if (pps.pps_deblocking_filter_disabled_flag) return;
    pps.pps_beta_offset = int8_t(2 * reader.read_se(-6, 6));
    pps.pps_tc_offset = int8_t(2 * reader.read_se(-6, 6));
}

void read_pps(pps_t& pps, bit_reader& reader) {
    pps.pps_pic_parameter_set_id = uint8_t(reader.read_ue(63));
    pps.pps_seq_parameter_set_id = uint8_t(reader.read_ue(15));
    pps.dependent_slice_segments_enabled_flag = reader.read_bit();
    pps.output_flag_present_flag = reader.read_bit();
    pps.num_extra_slice_header_bits = uint8_t(reader.read_bits(3));
    pps.sign_data_hiding_enabled_flag = reader.read_bit();
    pps.cabac_init_present_flag = reader.read_bit();
    pps.num_ref_idx_l0_default_active = uint8_t(reader.read_ue(14) + 1);
    pps.num_ref_idx_l1_default_active = uint8_t(reader.read_ue(14) + 1);
    pps.init_qp = int8_t(26 + reader.read_se(-(26 + 36), 25)); // QpBdOffsetY is 36 at most
    pps.constrained_intra_pred_flag = reader.read_bit();
    pps.transform_skip_enabled_flag = reader.read_bit();
    pps.cu_qp_delta_enabled_flag = reader.read_bit();
    if (pps.cu_qp_delta_enabled_flag) pps.diff_cu_qp_delta_depth = uint8_t(reader.read_ue(3));
    pps.pps_cb_qp_offset = int8_t(reader.read_se(-12, 12));
    pps.pps_cr_qp_offset = int8_t(reader.read_se(-12, 12));
    pps.pps_slice_chroma_qp_offsets_present_flag = reader.read_bit();
    pps.weighted_pred_flag = reader.read_bit();
    pps.weighted_bipred_flag = reader.read_bit();
    pps.transquant_bypass_enabled_flag = reader.read_bit();
    pps.tiles_enabled_flag = reader.read_bit();
    pps.entropy_coding_sync_enabled_flag = reader.read_bit();
    pps.num_tile_columns = pps.num_tile_rows = 1;
    if (pps.tiles_enabled_flag) read_tiles(pps, reader);

    pps.pps_loop_filter_across_slices_enabled_flag = reader.read_bit();
    pps.deblocking_filter_control_present_flag = reader.read_bit();
    if (pps.deblocking_filter_control_present_flag) read_deblocking_control(pps, reader);
    pps.pps_scaling_list_data_present_flag = reader.read_bit();
    if (pps.pps_scaling_list_data_present_flag)
        parse_scaling_list_data(pps.scaling_list, reader);
    else
        set_default_scaling_lists(pps.scaling_list);

    pps.lists_modification_present_flag = reader.read_bit();
    pps.Log2ParMrgLevel = uint8_t(reader.read_ue(4) + 2);
    pps.slice_segment_header_extension_present_flag = reader.read_bit();
    pps.pps_extension_flag = reader.read_bit();
    // The ones are codes ue(v) of 0, the first of them only there with transform_skip_enabled_flag.
    const idle_extension range =
        pps.transform_skip_enabled_flag ? idle_extension{5, 0b10011} : idle_extension{4, 0b0011};
    pps.extension_tools = pps.pps_extension_flag && asks_for_tools(reader, range, {3, 0});
    if (pps.pps_extension_flag)
        while (reader.more_rbsp_data()) pps.pps_extension_data_flag = reader.read_bit();
    reader.check_end();
}

} // namespace

bool parse_pps(pps_history_t& history, bit_reader& reader) {
    pps_t pps;
    std::memset(&pps, 0, sizeof pps);
    return run_guarded([&] { read_pps(pps, reader); }) &&
           store_unless_repeated(history, pps.pps_pic_parameter_set_id, pps);
}

} // namespace dec_hevc_core
