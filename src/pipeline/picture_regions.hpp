// A picture as tasks see it: regions that can be decoded side by side.
#pragma once

#include "core/picture.hpp"
#include "ctu/segment_start.hpp"
#include "pipeline/filter_view.hpp"

#include <optional>

namespace hevc::decoder::pipeline {

// A run of CTUs in decoding order, that is in tile scan: a slice of a plain picture, a tile, or a wavefront
// row of CTBs.
struct picture_region {
    uint32_t index;
    uint32_t first, end;
};

class picture_regions {
public:
    picture_regions(const allocator_pair& memory, dec_hevc_core::picture_division division)
        : division(division), filter_(memory), records_(memory), saved_contexts_(memory) {}

    // The picture's slices are complete; it stays until the regions are decoded: side by side by several
    // tasks, or one after the other. Throws std::bad_alloc, and has no regions then.
    void begin(dec_hevc_core::picture_c& picture, bool side_by_side);
    void clear() { count_ = 0; }

    bool side_by_side() const { return side_by_side_; }
    dec_hevc_core::picture_c& picture() const { return *picture_; }
    const Filter::filter_picture& filter() const { return filter_.picture(); }

    uint32_t count() const { return count_; }
    picture_region operator[](uint32_t index) const;
    // Do the in-loop filters leave work at the borders between regions to a finishing pass?
    bool need_finishing() const { return filter().parallel && filter().open_tiles; }

    // Where decoding starts in the picture's slice segments.
    dec_hevc_core::segment_position start_of(const picture_region& region) const;

    // What a wavefront row leaves for the next one after its second CTU (9.3.2.4): nothing when that one is
    // lost. Written before that CTU is complete.
    std::optional<dec_hevc_core::context_bytes>& contexts_of_row(uint32_t row) {
        return saved_contexts_[row];
    }

    const dec_hevc_core::picture_division division;

private:
    bool side_by_side_ = false;
    dec_hevc_core::picture_c* picture_ = nullptr;
    uint32_t count_ = 0;
    filter_view filter_;
    dec_hevc_core::record_storage records_;
    host_vector<std::optional<dec_hevc_core::context_bytes>> saved_contexts_;
};

} // namespace hevc::decoder::pipeline
