#include "core/decoder.hpp"
#include "core/threading.hpp"
#include "pipeline/multi_threaded.hpp"
#include "pipeline/single_threaded.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

type choose_type(const picture_c& picture) {
    const dec_settings_t& settings = picture.decoder.settings();
    const pps_t& pps = *picture.pps;
    constexpr type threads[] = {type::single_threaded, type::one_picture, type::several_pictures};
    const type threading = threads[int(choose_threading(settings, *picture.sps))];

    type division = type::plain;
    if (pps.entropy_coding_sync_enabled_flag)
        division = type::wavefront;
    else if (pps.tiles_enabled_flag && pps.num_tile_columns * pps.num_tile_rows > 1)
        division = type::tiles;

    return division | threading | (settings.pipeline_variant ? type::leave_undecoded : type::decode);
}

picture_division division_of(type type) {
    switch (type & type::division) {
    case type::tiles:
        return picture_division::tiles;
    case type::wavefront:
        return picture_division::wavefront;
    default:
        return picture_division::plain;
    }
}

std::unique_ptr<queue> create_pipeline(const picture_c& first) {
    const allocator_pair& memory = first.memory();
    const type asked = choose_type(first);
    if ((asked & type::threading) != type::single_threaded) {
        try {
            SharedThreadPool& pool = first.decoder.thread_pool();
            if (pool.worker_count()) return make_object<mtp>(memory, asked, first, pool);
        } catch (const std::bad_alloc&) {
            // It takes less without them.
        }
        // Without threads to be had, or memory for them, the one that pushes the stream does it all.
    }
    return make_object<stp>(memory, asked, first);
}

} // namespace hevc::decoder::pipeline
