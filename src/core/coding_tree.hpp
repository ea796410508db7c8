// What a picture keeps besides its samples: slice segments and the records of every CTB.
#pragma once

#include "core/ctu_records.hpp"
#include "core/segments.hpp"

#include <mutex>

namespace dec_hevc_core {

// Memory for the records of all CTBs of a picture, which needs them only while it is decoded. The next
// picture finds it in the caches.
struct record_storage {
    aligned_buffer_c<std::byte, large_page> bytes;
    ctu_storage_layout::geometry geometry{};
};

class record_pool {
public:
    // Room for as many pictures as there can be: giving back must not fail.
    record_pool(const allocator_pair& memory, size_t pictures) : memory_(memory), free_(memory) {
        free_.reserve(pictures);
    }
    // As the last picture with this geometry left it, or zeroed.
    record_storage take(const ctu_storage_layout::geometry& geometry, size_t size);
    void give_back(record_storage&& storage) noexcept;

private:
    const allocator_pair memory_;
    std::mutex mutex_;
    host_vector<record_storage> free_;
};

class coding_tree_c : public CExtAllacator {
public:
    coding_tree_c(const allocator_pair& memory, picture_c& picture, const sps_t& sps);

    static ctu_storage_layout::geometry storage_geometry(const sps_t& sps);

    // Written by syntax decoding, CTB by CTB.
    ctu_data_record record(uint32_t ctb_address) { return layout.record(storage(), ctb_address); }
    std::byte* storage() { return storage_.bytes.data(); }
    // Around the decoding of the picture.
    void take_storage();
    void give_back_storage() noexcept;

    // What later pictures may ask for: the motion of every 16x16 samples. x, y: inside the CTB.
    void keep_motion(uint32_t ctb_address);
    const mv_field& kept_motion(uint32_t ctb_address, int x, int y) const {
        return kept_motion_[(ctb_address << 2 * kept_log2_) + (y >> 4 << kept_log2_) + (x >> 4)];
    }
    void clear_kept_motion(uint32_t ctb_address);

    // Makes a CTB intra, without motion, coefficients and SAO.
    void clear_record(uint32_t ctb_address);

    picture_c& picture;
    const ctu_storage_layout::geometry geometry;
    ctu_storage_layout layout;
    Segments segments;
    const Tiles* tiles = nullptr; // of the picture's PPS; set before its first CTU is decoded

private:
    const unsigned kept_log2_; // of the side of a CTB in 16x16 samples
    record_storage storage_;
    aligned_buffer_c<mv_field> kept_motion_;
};

} // namespace dec_hevc_core
