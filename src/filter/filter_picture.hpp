// What the in-loop filter needs to know about a picture. Filled once, before its first CTU is filtered.
#pragma once

#include "core/ctu_records.hpp"
#include "filter/margins.hpp"

#include <array>
#include <cstdint>

namespace hevc::decoder::Filter {

// What the filter reads of a slice's header and lists.
struct filter_slice {
    bool deblocking; // slice_deblocking_filter_disabled_flag == 0
    bool across;     // slice_loop_filter_across_slices_enabled_flag
    int8_t beta_offset, tc_offset;
    // Identity of each reference picture: equal numbers mean the same picture, whatever list it stands in.
    std::array<std::array<int16_t, 16>, 2> references;
};

// Maps are in raster order. A region is what one task decodes; parallel pictures have several.
struct filter_picture {
    std::array<picture_plane, 3> planes;
    uint8_t ctb_log2, min_cb_log2, min_tb_log2;
    uint16_t columns, rows;            // in CTBs
    int8_t cb_qp_offset, cr_qp_offset; // of the PPS

    bool deblocking, sao_luma, sao_chroma; // in any slice
    bool exempt_blocks; // lossless blocks, or PCM blocks that the filters leave alone, may occur
    bool several_slices;
    bool open_tiles; // loop_filter_across_tiles_enabled_flag, or one tile
    bool parallel;   // several regions, filtered by tasks of their own
    bool padding;    // the picture may be a reference

    const filter_slice* slices;
    const uint16_t *slice_of, *tile_of, *region_of;
    const uint32_t* decoding_order; // CtbAddrRsToTs; null with one tile

    const dec_hevc_core::ctu_storage_layout* layout;
    std::byte* storage;

    uint32_t order(uint32_t ctb) const { return decoding_order ? decoding_order[ctb] : ctb; }
    dec_hevc_core::ctu_data_record record(uint32_t ctb) const { return layout->record(storage, ctb); }

    // A tile whose borders the filters may not cross is a picture of its own.
    bool apart(uint32_t a, uint32_t b) const { return !open_tiles && tile_of[a] != tile_of[b]; }
    bool foreign(uint32_t a, uint32_t b) const {
        return parallel && region_of[a] != region_of[b] && !apart(a, b);
    }
    // Of two slices, the one that comes later in decoding order says whether filters cross their border.
    bool may_cross(uint32_t a, uint32_t b) const {
        if (apart(a, b)) return false;
        if (!several_slices || slice_of[a] == slice_of[b]) return true;
        return slices[slice_of[order(a) > order(b) ? a : b]].across;
    }
};

} // namespace hevc::decoder::Filter
