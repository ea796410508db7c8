#include "core/parameter_set_syntax.hpp"
#include "core/parameter_sets.hpp"
#include "platform/recovery.hpp"

namespace dec_hevc_core {

namespace {

void read_tiles(pps_t& pps, bit_reader& reader) {
    pps.num_tile_columns = static_cast<uint8_t>(reader.read_ue(19) + 1);
    pps.num_tile_rows = static_cast<uint8_t>(reader.read_ue(21) + 1);
    pps.uniform_spacing_flag = reader.read_bit();
    if (!pps.uniform_spacing_flag) {
        const auto size = [&reader] { return static_cast<uint16_t>(reader.read_ue(UINT16_MAX - 1) + 1); };
        for (unsigned i = 0; i + 1 < pps.num_tile_columns; ++i) pps.column_width[i] = size();
        for (unsigned i = 0; i + 1 < pps.num_tile_rows; ++i) pps.row_height[i] = size();
    }
    if (pps.num_tile_columns > 1 || pps.num_tile_rows > 1)
        pps.loop_filter_across_tiles_enabled_flag = reader.read_bit();
}

void read_deblocking_control(pps_t& pps, bit_reader& reader) {
    pps.deblocking_filter_override_enabled_flag = reader.read_bit();
    pps.pps_deblocking_filter_disabled_flag = reader.read_bit();
    if (pps.pps_deblocking_filter_disabled_flag) return;
    pps.pps_beta_offset = static_cast<int8_t>(2 * reader.read_se(-6, 6));
    pps.pps_tc_offset = static_cast<int8_t>(2 * reader.read_se(-6, 6));
}

void read_pps(pps_t& pps, bit_reader& reader) {
    pps.pps_pic_parameter_set_id = static_cast<uint8_t>(reader.read_ue(63));
    pps.pps_seq_parameter_set_id = static_cast<uint8_t>(reader.read_ue(15));
    pps.dependent_slice_segments_enabled_flag = reader.read_bit();
    pps.output_flag_present_flag = reader.read_bit();
    pps.num_extra_slice_header_bits = static_cast<uint8_t>(reader.read_bits(3));
    pps.sign_data_hiding_enabled_flag = reader.read_bit();
    pps.cabac_init_present_flag = reader.read_bit();
    pps.num_ref_idx_l0_default_active = static_cast<uint8_t>(reader.read_ue(14) + 1);
    pps.num_ref_idx_l1_default_active = static_cast<uint8_t>(reader.read_ue(14) + 1);
    pps.init_qp = static_cast<int8_t>(26 + reader.read_se(-(26 + 36), 25)); // QpBdOffsetY is 36 at most
    pps.constrained_intra_pred_flag = reader.read_bit();
    pps.transform_skip_enabled_flag = reader.read_bit();
    pps.cu_qp_delta_enabled_flag = reader.read_bit();
    if (pps.cu_qp_delta_enabled_flag) pps.diff_cu_qp_delta_depth = static_cast<uint8_t>(reader.read_ue(3));
    pps.pps_cb_qp_offset = static_cast<int8_t>(reader.read_se(-12, 12));
    pps.pps_cr_qp_offset = static_cast<int8_t>(reader.read_se(-12, 12));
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
    pps.Log2ParMrgLevel = static_cast<uint8_t>(reader.read_ue(4) + 2);
    pps.slice_segment_header_extension_present_flag = reader.read_bit();
    pps.pps_extension_flag = reader.read_bit();
    if (pps.pps_extension_flag)
        while (reader.more_rbsp_data()) pps.pps_extension_data_flag = reader.read_bit();
    reader.check_end();
}

} // namespace

bool parse_pps(pps_history_t& history, bit_reader& reader) {
    pps_t pps{};
    return run_guarded([&] { read_pps(pps, reader); }) && history.store(pps.pps_pic_parameter_set_id, pps);
}

} // namespace dec_hevc_core
