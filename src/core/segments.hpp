// The slice segments of a picture and the CTBs that they cover.
#pragma once

#include "core/segment.hpp"
#include "core/tiles.hpp"

#include <cstdint>
#include <memory>
#include <span>

namespace dec_hevc_core {

class Segments {
public:
    static constexpr uint32_t max_count = 600; // Table A.6

    Segments(const allocator_pair& memory, picture_c& picture);

    // `foreign`: it belongs to another picture. `refused`: it comes out of order, has no data or is one too
    // many.
    enum class placement { added, foreign, refused };

    // In the order of arrival.
    placement add_segment(const slice_header_t& header, std::span<const uint8_t> data);

    // Builds the maps below, once all segments are there.
    void prepare(const Tiles& tiles);

    // Forgets the segments; their memory stays for the next picture.
    void reset() { count_ = 0; }

    uint32_t count() const { return count_; }
    Segment& operator[](uint32_t index) const { return *segments_[index]; }

    Breakdown by_segment;
    Breakdown by_slice; // a slice: an independent segment and the dependent ones after it
    host_vector<uint16_t> slice_of_segment;
    host_vector<uint16_t> first_segment_of_slice; // and the number of segments as its last entry

private:
    picture_c& picture_;
    host_vector<std::unique_ptr<Segment>> segments_;
    uint32_t count_ = 0;
};

} // namespace dec_hevc_core
