#include "interface/stream_information.hpp"

#include "interface/native_frame.hpp"

#include <array>
#include <cstring>
#include <numeric>

static_assert(sizeof(sequence_info) == 48 && offsetof(sequence_info, sub_layers) == 44);
static_assert(sizeof(picture_info) == 116 && offsetof(picture_info, field) == 52 &&
              offsetof(picture_info, progressive) == 88 && offsetof(picture_info, field_seq) == 100);

namespace {

struct aspect_ratio {
    uint32_t width, height;
};

aspect_ratio sample_aspect_ratio(const sps_t& sps) {
    // Table E.1, by aspect_ratio_idc
    static constexpr std::array<aspect_ratio, 17> ratios{{{1, 1},
                                                          {1, 1},
                                                          {12, 11},
                                                          {10, 11},
                                                          {16, 11},
                                                          {40, 33},
                                                          {24, 11},
                                                          {20, 11},
                                                          {32, 11},
                                                          {80, 33},
                                                          {18, 11},
                                                          {15, 11},
                                                          {64, 33},
                                                          {160, 99},
                                                          {4, 3},
                                                          {3, 2},
                                                          {2, 1}}};
    const vui_parameters_t& vui = sps.vui;
    if (!sps.vui_parameters_present_flag || !vui.aspect_ratio_info_present_flag) return {1, 1};
    if (vui.aspect_ratio_idc == 255)
        return {vui.sar_width ? vui.sar_width : 1u, vui.sar_height ? vui.sar_height : 1u};
    return vui.aspect_ratio_idc < ratios.size() ? ratios[vui.aspect_ratio_idc] : aspect_ratio{1, 1};
}

bool may_be_either(const profile_tier_level_t& profile) {
    return profile.general.progressive_source_flag && profile.general.interlaced_source_flag;
}

// pic_struct of the picture timing SEI message (D.3.3), 0 without one.
unsigned picture_structure(const picture_frame_info& picture, const sei_message_list& messages) {
    const sps_t& sps = *picture.sps;
    const bool is_sent = may_be_either(sps.profile_tier_level) ||
                         may_be_either(picture.vps->profile_tier_level) ||
                         (sps.vui_parameters_present_flag && sps.vui.frame_field_info_present_flag);
    if (!is_sent) return 0;

    constexpr uint32_t pic_timing = 1;
    auto at = reinterpret_cast<const uint8_t*>(messages.first);
    for (uint32_t i = 0; i < messages.count; ++i) {
        sei_message_record message;
        std::memcpy(&message, at, sizeof message);
        if (message.payload_type == pic_timing) return message.payload_size ? message.payload[0] >> 4 : 0;
        at += sizeof message + message.payload_size;
    }
    return 0;
}

} // namespace

void describe_sequence(const sps_t& sps, sequence_info& out) {
    const picture_size size = cropped_size(sps);
    out.width = size.width;
    out.height = size.height;
    const bool has_ratio = sps.vui_parameters_present_flag && sps.vui.aspect_ratio_info_present_flag;
    out.aspect_ratio_idc = has_ratio ? sps.vui.aspect_ratio_idc : 0;
    // Constants that hosts may look for.
    out.reserved12 = 0;
    out.reserved16 = 0x3FFFF;
    out.reserved20 = 1;
    out.reserved24 = 0;
}

void describe_sequence_details(const sps_t& sps, const vps_t* vps, sequence_info& out) {
    const aspect_ratio sample = sample_aspect_ratio(sps);
    const uint32_t width = out.width * sample.width, height = out.height * sample.height;
    const uint32_t divisor = std::max(std::gcd(width, height), 1u);
    out.display_aspect_width = width / divisor;
    out.display_aspect_height = height / divisor;

    if (sps.vui_parameters_present_flag && sps.vui.vui_timing_info_present_flag) {
        out.time_scale = sps.vui.vui_time_scale;
        out.num_units_in_tick = sps.vui.vui_num_units_in_tick;
    } else if (vps && vps->vps_timing_info_present_flag) {
        out.time_scale = vps->vps_time_scale;
        out.num_units_in_tick = vps->vps_num_units_in_tick;
    } else {
        out.time_scale = out.num_units_in_tick = UINT32_MAX;
    }
    out.sub_layers = sps.sps_max_sub_layers;
}

void describe_picture(const picture_frame_info& picture, picture_info& out) {
    out.poc = picture.PicOrderCntVal;
    // A picture whose slices were all lost has no type of its own.
    out.type = picture.slice_segment_count ? picture.slice_header[0]->slice_type : 2;
    out.type_again = out.type;
}

void describe_picture_details(const picture_frame_info& picture, const sei_message_list& messages,
                              picture_info& out) {
    struct presentation {
        uint8_t field, top_field_first, repeat, progressive;
    };
    // Table D.2, by pic_struct
    static constexpr std::array<presentation, 13> presentations{{{0, 0, 0, 1},
                                                                 {1, 1, 0, 0},
                                                                 {2, 0, 0, 0},
                                                                 {0, 1, 0, 0},
                                                                 {0, 0, 0, 0},
                                                                 {0, 1, 1, 0},
                                                                 {0, 0, 1, 0},
                                                                 {0, 0, 1, 1},
                                                                 {0, 1, 1, 1},
                                                                 {1, 0, 0, 0},
                                                                 {2, 1, 0, 0},
                                                                 {1, 1, 0, 0},
                                                                 {2, 0, 0, 0}}};
    const unsigned structure = picture_structure(picture, messages);
    if (structure < presentations.size()) {
        const presentation& shown = presentations[structure];
        out.field = shown.field;
        out.top_field_first = shown.top_field_first;
        out.repeat = shown.repeat;
        out.progressive = shown.progressive;
    }
    out.reserved32[4] = 8;
    out.field_seq = picture.sps->vui_parameters_present_flag && picture.sps->vui.field_seq_flag;
}
