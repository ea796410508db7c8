#include "core/segments.hpp"

#include "core/picture.hpp"
#include "core/slice_type.hpp"
#include "platform/bitstream_error.hpp"

#include <algorithm>

namespace dec_hevc_core {

Segment::Segment(const allocator_pair& memory, picture_c& owner)
    : CExtAllacator(memory), picture(owner), data_(memory) {}

bool Segment::assign(const slice_header_t& parsed, std::span<const uint8_t> bytes) {
    data_size_ = 0;
    header = parsed;
    // The slice's own reference picture set moves along with its header.
    if (parsed.ref_pic_set == &parsed.own_set) header.ref_pic_set = &header.own_set;

    cabac_init_type = header.slice_type;
    if (header.cabac_init_flag && header.slice_type != slice_i) cabac_init_type ^= 1;
    references = {};

    data_.reserve(bytes.size());
    std::copy(bytes.begin(), bytes.end(), data_.data());
    data_size_ = bytes.size();
    return data_size_ != 0;
}

std::span<const uint8_t> Segment::substream(uint32_t k) const {
    const uint32_t last = header.num_entry_point_offsets;
    if (k > last) throw_bitstream_error();
    const size_t begin = header.substream_start[k];
    const size_t end = k < last ? header.substream_start[k + 1] : data_size_;
    if (begin > end || end > data_size_) throw_bitstream_error();
    return data().subspan(begin, end - begin);
}

Segments::Segments(const allocator_pair& memory, picture_c& picture)
    : by_segment(memory),
      by_slice(memory),
      slice_of_segment(memory),
      first_segment_of_slice(memory),
      picture_(picture),
      segments_(memory) {}

Segments::placement Segments::add_segment(const slice_header_t& header, std::span<const uint8_t> data) {
    if (count_ == max_count) return placement::refused;
    if (count_ == 0) {
        if (!header.first_slice_segment_in_pic_flag) return placement::foreign;
    } else {
        const slice_header_t& first = segments_[0]->header;
        const slice_header_t& last = segments_[count_ - 1]->header;
        if (header.PicOrderCntVal != picture_.poc || header.nal.nal_unit_type != first.nal.nal_unit_type)
            return placement::foreign;
        const Tiles& tiles = Tiles::of(*picture_.pps);
        if (tiles.to_tile_scan(header.slice_segment_address) <=
            tiles.to_tile_scan(last.slice_segment_address))
            return placement::refused;
    }
    if (count_ == segments_.size()) segments_.push_back(make_object<Segment>(picture_.memory(), picture_));
    const bool sound = segments_[count_]->assign(header, data);
    // Later segments belong to the picture that the first header began, even when its data are lost.
    if (sound || count_ == 0) ++count_;
    return sound ? placement::added : placement::refused;
}

void Segments::prepare(const Tiles& tiles) {
    const auto end_of_picture = static_cast<uint32_t>(tiles.regions.region_of.size());
    by_segment.starts.clear();
    by_slice.starts.clear();
    slice_of_segment.clear();
    first_segment_of_slice.clear();
    for (uint32_t i = 0; i < count_; ++i) {
        const slice_header_t& header = segments_[i]->header;
        by_segment.starts.push_back(header.slice_segment_address);
        if (!header.dependent_slice_segment_flag) {
            by_slice.starts.push_back(header.slice_segment_address);
            first_segment_of_slice.push_back(static_cast<uint16_t>(i));
        }
        slice_of_segment.push_back(static_cast<uint16_t>(by_slice.count() - 1));
    }
    first_segment_of_slice.push_back(static_cast<uint16_t>(count_));

    for (Breakdown* regions : {&by_segment, &by_slice}) {
        regions->ends.assign(regions->starts.begin() + (count_ != 0), regions->starts.end());
        if (count_) regions->ends.push_back(end_of_picture);
        regions->region_of.resize(end_of_picture);
        for (uint32_t region = 0; region < regions->count(); ++region) {
            const uint32_t end = tiles.to_tile_scan(regions->ends[region]);
            for (uint32_t at = tiles.to_tile_scan(regions->starts[region]); at < end; ++at)
                regions->region_of[tiles.to_raster(at)] = static_cast<uint16_t>(region);
        }
    }
}

} // namespace dec_hevc_core
