// What a picture keeps besides its samples: its slice segments, the records of its CTBs while it is decoded,
// and motion for later pictures.
#pragma once

#include "core/ctu_records.hpp"
#include "core/segments.hpp"

namespace dec_hevc_core {

// Memory for the records of a picture while it is decoded. The next picture finds it in the caches.
class record_storage {
public:
    explicit record_storage(const allocator_pair& memory) : bytes_(memory) {}

    // Room for so many records, as the last picture with this geometry left them, or zeroed.
    std::byte* reserve(const ctu_storage_layout::geometry& geometry, size_t size);

private:
    ctu_storage_layout::geometry geometry_{};
    aligned_buffer_c<std::byte, 64> bytes_;
};

class coding_tree_c : public CExtAllacator {
public:
    coding_tree_c(const allocator_pair& memory, picture_c& picture, const sps_t& sps);

    static ctu_storage_layout::geometry storage_geometry(const sps_t& sps);

    // Written by syntax decoding, CTB by CTB.
    ctu_data_record record(uint32_t ctb_address) { return layout.record(records_, ctb_address); }
    std::byte* records() { return records_; }
    // Before the first CTU. Nobody looks at the record of a CTB any more when `kept` others have followed in
    // raster order: so they share a few places, which stay in the caches.
    void place_records(record_storage& storage, uint32_t kept);

    // What later pictures may ask for: the motion of every 16x16 samples. x, y: inside the CTB.
    void keep_motion(uint32_t ctb_address);
    const mv_field& kept_motion(uint32_t ctb_address, int x, int y) const {
        return kept_motion_[(ctb_address << 2 * kept_log2_) + (y >> 4 << kept_log2_) + (x >> 4)];
    }
    void clear_kept_motion(uint32_t ctb_address);
    // For a CTB that is lost, that of another picture is the best guess.
    void borrow_motion(uint32_t ctb_address, const coding_tree_c& from);

    // Makes a CTB intra, without motion, coefficients and SAO.
    void clear_record(uint32_t ctb_address);

    picture_c& picture;
    const ctu_storage_layout::geometry geometry;
    ctu_storage_layout layout;
    Segments segments;
    const Tiles* tiles = nullptr; // of the picture's PPS; set before its first CTU is decoded

private:
    const unsigned kept_log2_; // of the side of a CTB in 16x16 samples
    std::byte* records_ = nullptr;
    aligned_buffer_c<mv_field> kept_motion_;
};

} // namespace dec_hevc_core
