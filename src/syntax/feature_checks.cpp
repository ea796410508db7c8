#include "syntax/feature_checks.hpp"

#include "syntax/limits.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

// Counts the features of one parameter set that are not supported, and says so.
class report {
public:
    explicit report(print_fn print) : print_(print) {}

    void line(const char* text) { print_(text); }
    void unsupported(const char* text) {
        line(text);
        ++count_;
    }
    bool supported(const char* summary) {
        if (count_) print_(summary, count_);
        return count_ == 0;
    }

private:
    print_fn print_;
    int count_ = 0;
};

} // namespace

bool check_sps_support(print_fn print, const sps_t& sps) {
    report report(print);
    const profile_tier_level_entry_t& general = sps.profile_tier_level.general;
    if (general.profile_space != 0)
        report.unsupported("ERROR: For 'general_profile_space' flag values other than 0 aren't supported.");
    const bool compatible = general.profile_compatibility_flags >> (31 - general.profile_idc) & 1;
    if (!max_luma_ps(general.level_idc) && !compatible) {
        report.line("ERROR: Unsupported level ID.");
        report.unsupported("ERROR: For 'general_profile_compatibility_flag[general_profile_idc]' flag values "
                           "other than 0 aren't supported.");
    }
    if (sps.chroma_format_idc != 1) report.unsupported("ERROR: Only chroma_format_idc 1 is supported.");
    constexpr uint32_t largest_level = 142606336; // MaxLumaPs of levels 7 to 7.2
    if (uint32_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples > largest_level)
        report.unsupported("ERROR: Pictures with more luma samples than level 7.2 allows aren't supported.");
    const uint8_t depth = std::max(sps.BitDepthY, sps.BitDepthC);
    if (depth > 14) report.unsupported("ERROR: More than 14 bits aren't supported.");
    // Such a profile is of a later edition of H.265. What follows is decoded differently there.
    if (sps.profile_reserved_bits) {
        if (depth == 13 || depth == 14)
            report.unsupported("ERROR: More than 12 bits aren't supported for this profile.");
        if (sps.extension_tools) report.unsupported("ERROR: SPS extensions aren't supported.");
    }
    return report.supported("ERROR: SPS contains %d unsupported feature(s). Unable to decode such stream.");
}

bool check_pps_support(print_fn print, const pps_t& pps, const sps_t* sps) {
    report report(print);
    if (pps.tiles_enabled_flag && pps.entropy_coding_sync_enabled_flag)
        report.unsupported("ERROR: Tiles with entropy_coding_sync_enabled_flag aren't supported.");
    if (pps.extension_tools && sps && sps->profile_reserved_bits)
        report.unsupported("ERROR: PPS extensions aren't supported.");
    return report.supported("ERROR: PPS contains %d unsupported feature(s). Unable to decode such stream.");
}

bool explain_refused_vps(print_fn print, bit_reader vps) {
    const uint32_t start = vps.read_bits(32); // it ends with vps_reserved_0xffff_16bits
    // vps_base_layer_internal_flag and vps_base_layer_available_flag in later editions
    const bool own_base_layer = (start >> 26 & 3) == 3;
    if ((start & 0xFFFF) != 0xFFFF || own_base_layer) return false;
    print("ERROR: Streams without a base layer of their own aren't supported.");
    return true;
}

bool explain_refused_slices(print_fn print, const parameter_sets& sets, unsigned pps_id) {
    const pps_t* const pps = sets.pps.current(pps_id);
    const sps_t* const sps = pps ? sets.sps.current(pps->pps_seq_parameter_set_id) : nullptr;
    const vps_t* const vps = sps ? sets.vps.current(sps->sps_video_parameter_set_id) : nullptr;
    if (vps) return !check_pps_support(print, *pps, sps); // the PPS may have come before its SPS
    const char* const missing = sps ? "VPS" : pps ? "SPS" : "PPS";
    print("ERROR: The %s that slices refer to is missing or was refused.", missing);
    return true;
}

} // namespace dec_hevc_core
