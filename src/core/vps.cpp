#include "core/parameter_set_syntax.hpp"
#include "core/parameter_sets.hpp"
#include "platform/recovery.hpp"

namespace dec_hevc_core {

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
        vps.vps_num_ticks_poc_diff_one_minus1 = static_cast<uint8_t>(reader.read_ue());

    const uint32_t structures = reader.read_ue(layer_sets);
    vps.vps_num_hrd_parameters = static_cast<uint8_t>(structures);
    // Nothing of them is kept, but a structure without the common part is read by that of the one before.
    hrd_parameters_t hrd{};
    for (uint32_t i = 0; i < structures; ++i) {
        vps.hrd_layer_set_idx[i] = static_cast<uint8_t>(reader.read_ue());
        vps.cprms_present_flag[i] = i == 0 || reader.read_bit();
        parse_hrd_parameters(hrd, vps.cprms_present_flag[i], vps.vps_max_sub_layers, reader);
    }
}

void read_vps(vps_t& vps, bit_reader& reader) {
    vps.vps_video_parameter_set_id = static_cast<uint8_t>(reader.read_bits(4));
    vps.vps_reserved_three_2bits = static_cast<uint8_t>(reader.read_bits(2));
    vps.vps_reserved_zero_6bits = static_cast<uint8_t>(reader.read_bits(6));
    require(vps.vps_reserved_three_2bits == 3 && vps.vps_reserved_zero_6bits == 0);
    vps.vps_max_sub_layers = static_cast<uint8_t>(reader.read_bits(3) + 1);
    require(vps.vps_max_sub_layers <= 7);
    vps.vps_temporal_id_nesting_flag = reader.read_bit();
    require(reader.read_bits(16) == 0xFFFF); // vps_reserved_0xffff_16bits
    parse_profile_tier_level(vps.profile_tier_level, vps.vps_max_sub_layers, reader);

    vps.vps_sub_layer_ordering_info_present_flag = reader.read_bit();
    parse_sub_layer_ordering(
        {vps.vps_max_dec_pic_buffering, vps.vps_max_num_reorder_pics, vps.vps_max_latency_increase},
        vps.vps_sub_layer_ordering_info_present_flag, vps.vps_max_sub_layers, reader);

    vps.vps_max_layer_id = static_cast<uint8_t>(reader.read_bits(6));
    const uint32_t layer_sets = reader.read_ue(1023) + 1;
    vps.vps_num_layer_sets = static_cast<uint8_t>(layer_sets);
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

} // namespace dec_hevc_core
