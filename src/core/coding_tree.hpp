// What a picture keeps besides its samples: slice segments and the records of every CTB.
#pragma once

#include "core/ctu_records.hpp"
#include "core/segments.hpp"

#include <algorithm>

namespace dec_hevc_core {

class coding_tree_c : public CExtAllacator {
public:
    coding_tree_c(const allocator_pair& memory, picture_c& picture, const sps_t& sps);

    static ctu_storage_layout::geometry storage_geometry(const sps_t& sps);

    // Written by syntax decoding, CTB by CTB.
    ctu_data_record record(uint32_t ctb_address) { return layout.record(storage(), ctb_address); }
    std::byte* storage() { return block_.data(); }
    void clear_storage() { std::ranges::fill(block_.span(), std::byte{0}); }

    // Makes a CTB intra, without motion, coefficients and SAO.
    void clear_record(uint32_t ctb_address);

    picture_c& picture;
    const ctu_storage_layout::geometry geometry;
    const ctu_storage_layout layout;
    Segments segments;
    const Tiles* tiles = nullptr; // of the picture's PPS; set before its first CTU is decoded

private:
    aligned_buffer_c<std::byte, 64> block_;
};

} // namespace dec_hevc_core
