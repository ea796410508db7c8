// Syntax structures that several parameter sets, or slice headers, share. All throw a bitstream_error for
// values that H.265 does not allow, and fill records that are all zero before.
#pragma once

#include "hevcin_records.h"
#include "syntax/bit_reader.hpp"

#include <span>

namespace dec_hevc_core {

inline void require(bool sound) {
    if (!sound) throw_bitstream_error();
}

// profile_tier_level(1, sub_layers - 1) (7.3.3). True when the general profile has any of its reserved bits
// set.
bool parse_profile_tier_level(profile_tier_level_t& ptl, unsigned sub_layers, bit_reader& reader);

// The DPB sizes of the sub-layers, in a VPS as in an SPS. Without `each_layer` all have those of the highest.
struct sub_layer_ordering {
    std::span<uint8_t, 7> max_dec_pic_buffering, max_num_reorder_pics;
    std::span<uint32_t, 7> max_latency_increase;
};
// Returns in bit i whether sub-layer i has a limit to its latency.
uint8_t parse_sub_layer_ordering(const sub_layer_ordering& out, bool each_layer, unsigned sub_layers,
                                 bit_reader& reader);

// hrd_parameters(common, sub_layers - 1) (E.2.2). Without the common part, `hrd` keeps the one it has.
void parse_hrd_parameters(hrd_parameters_t& hrd, bool common, unsigned sub_layers, bit_reader& reader);

// vui_parameters() (E.2.1)
void parse_vui_parameters(vui_parameters_t& vui, unsigned sub_layers, bit_reader& reader);

// scaling_list_data() (7.3.4)
void parse_scaling_list_data(scaling_list_t& lists, bit_reader& reader);
void set_default_scaling_lists(scaling_list_t& lists);

// st_ref_pic_set(index) (7.3.7), which may be predicted from the sets before it. In a slice header, `index`
// is the number of all sets of the SPS.
void parse_st_ref_pic_set(st_ref_pic_set_t& set, std::span<const st_ref_pic_set_t> sps_sets, unsigned index,
                          bit_reader& reader);

} // namespace dec_hevc_core
