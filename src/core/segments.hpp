// The slice segments of a picture and the CTBs that they cover.
#pragma once

#include "core/reference_list.hpp"
#include "hevcin_records.h"
#include "platform/allocator.hpp"
#include "syntax/slice_header.hpp"
#include "syntax/tiles.hpp"

#include <array>
#include <cstdint>
#include <memory>
#include <span>

namespace dec_hevc_core {

class picture_c;

// One slice segment, kept for as long as its picture is decoded or may be a collocated picture.
class Segment : public CExtAllacator {
public:
    Segment(const allocator_pair& memory, picture_c& picture);

    // Takes copies of the parsed header, of the slice segment data that follow it, and of where their
    // substreams start. False when there are no data.
    bool assign(const slice_header_t& header, std::span<const uint8_t> data,
                const substream_table& substreams);

    // The bytes of substream k (9.3.1): the whole data without tiles and wavefronts. Throws a bitstream_error
    // when the segment has no such substream.
    std::span<const uint8_t> substream(uint32_t k) const;
    uint32_t substream_count() const { return uint32_t(substreams_.size()); }
    std::span<const uint8_t> data() const { return {data_.data(), data_size_}; }

    picture_c& picture;
    slice_header_t header{};                  // of a dependent slice segment: with the fields of its slice
    uint8_t cabac_init_type = 0;              // 2 - initType (9.3.2.2)
    std::array<reference_list, 2> references; // RefPicList0 and RefPicList1

private:
    aligned_buffer_c<uint8_t> data_;
    host_vector<uint32_t> substreams_;
    size_t data_size_ = 0;
};

class Segments {
public:
    static constexpr uint32_t max_count = 600; // Table A.6

    Segments(const allocator_pair& memory, picture_c& picture);

    // In the order of arrival. False for a segment that belongs to another picture, comes out of order, has
    // no data or is one too many.
    bool add_segment(const slice_header_t& header, std::span<const uint8_t> data,
                     const substream_table& substreams);

    // Has the same segment been added before?
    bool holds(const slice_header_t& header, std::span<const uint8_t> data) const;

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
    bool follows(const slice_header_t& header, const Segment& last) const;

    picture_c& picture_;
    host_vector<std::unique_ptr<Segment>> segments_;
    uint32_t count_ = 0;
};

} // namespace dec_hevc_core
