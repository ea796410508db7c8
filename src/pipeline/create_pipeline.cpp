#include "core/decoder.hpp"
#include "pipeline/single_threaded.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

type choose_type(const param_set_refs& refs) {
    const dec_settings_t& settings = refs.decoder->settings();
    type threading = type::several_pictures;
    // Regions of such narrow pictures would only wait for each other.
    if (refs.sps->PicWidthInCtbsY <= 3 || settings.threading_mode == 0)
        threading = type::single_threaded;
    else if (settings.threading_mode == 2)
        threading = type::one_picture;

    type division = type::plain;
    if (refs.pps->entropy_coding_sync_enabled_flag)
        division = type::wavefront;
    else if (refs.pps->tiles_enabled_flag && refs.pps->num_tile_columns * refs.pps->num_tile_rows > 1)
        division = type::tiles;

    return division | threading | (settings.pipeline_variant ? type::leave_undecoded : type::decode);
}

std::unique_ptr<queue> create_pipeline(const param_set_refs& refs) {
    return make_object<stp>(refs.decoder->memory(), choose_type(refs), refs);
}

} // namespace hevc::decoder::pipeline
