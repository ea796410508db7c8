// One slice segment of a picture, kept for as long as the picture is decoded or may be a collocated picture.
#pragma once

#include "hevcin_records.h"
#include "platform/allocator.hpp"

#include <array>
#include <cstdint>
#include <span>

namespace dec_hevc_core {

class picture_c;

class Segment : public CExtAllacator {
public:
    static constexpr int16_t no_picture = -1;

    // RefPicList0 or RefPicList1. What H.265 calls a missing reference picture keeps its place: `picture` is
    // null there and `identity` no_picture. Pictures are referenced only until this one is decoded; the other
    // fields stay for later pictures.
    struct reference_list {
        uint8_t count = 0;
        std::array<picture_c*, 16> picture{};
        std::array<int16_t, 16>
            identity{}; // equal numbers name the same picture, in all lists of the picture
        std::array<int32_t, 16> poc{};
        std::array<bool, 16> long_term{};
    };

    Segment(const allocator_pair& memory, picture_c& picture);

    // Takes copies of the parsed header and of the slice segment data that follow it. False when there are
    // none.
    bool assign(const slice_header_t& header, std::span<const uint8_t> data);

    // The bytes of substream k (9.3.1): the whole data without tiles and wavefronts. Throws a bitstream_error
    // when the segment has no such substream.
    std::span<const uint8_t> substream(uint32_t k) const;
    std::span<const uint8_t> data() const { return {data_.data(), data_size_}; }

    picture_c& picture;
    slice_header_t header{};     // of a dependent slice segment: with the fields of its slice
    uint8_t cabac_init_type = 0; // 2 - initType (9.3.2.2)
    std::array<reference_list, 2> references;

private:
    aligned_buffer_c<uint8_t> data_;
    size_t data_size_ = 0;
};

} // namespace dec_hevc_core
