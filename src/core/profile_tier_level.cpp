#include "core/parameter_set_syntax.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

bool parse_profile(profile_tier_level_entry_t& entry, bit_reader& reader) {
    entry.profile_space = static_cast<uint8_t>(reader.read_bits(2));
    entry.tier_flag = reader.read_bit();
    entry.profile_idc = static_cast<uint8_t>(reader.read_bits(5));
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
    ptl.general.level_idc = static_cast<uint8_t>(reader.read_bits(8));

    const unsigned lower = sub_layers - 1;
    for (unsigned i = 0; i < lower; ++i) {
        ptl.sub_layer_profile_present_flag[i] = reader.read_bit();
        ptl.sub_layer_level_present_flag[i] = reader.read_bit();
    }
    if (lower) reader.read_bits(2 * (8 - lower)); // reserved_zero_2bits
    for (unsigned i = 0; i < lower; ++i) {
        if (ptl.sub_layer_profile_present_flag[i]) parse_profile(ptl.sub_layer[i], reader);
        if (ptl.sub_layer_level_present_flag[i])
            ptl.sub_layer[i].level_idc = static_cast<uint8_t>(reader.read_bits(8));
    }
    return reserved_bits;
}

uint8_t parse_sub_layer_ordering(const sub_layer_ordering& out, bool each_layer, unsigned sub_layers,
                                 bit_reader& reader) {
    const unsigned top = sub_layers - 1;
    unsigned limited = 0;
    for (unsigned i = each_layer ? 0 : top; i <= top; ++i) {
        out.max_dec_pic_buffering[i] = static_cast<uint8_t>(reader.read_ue(254) + 1);
        out.max_num_reorder_pics[i] = static_cast<uint8_t>(reader.read_ue(255));
        const uint32_t plus1 = reader.read_ue();
        out.max_latency_increase[i] = plus1 ? plus1 - 1 : 0;
        limited |= (plus1 != 0) << i;
    }
    if (each_layer) return static_cast<uint8_t>(limited);
    std::fill_n(out.max_dec_pic_buffering.begin(), top, out.max_dec_pic_buffering[top]);
    std::fill_n(out.max_num_reorder_pics.begin(), top, out.max_num_reorder_pics[top]);
    std::fill_n(out.max_latency_increase.begin(), top, out.max_latency_increase[top]);
    return limited ? 0x7F : 0;
}

} // namespace dec_hevc_core
