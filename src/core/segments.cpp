#include "core/segments.hpp"

#include "core/picture.hpp"
#include "platform/bitstream_error.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>

namespace dec_hevc_core {

Segment::Segment(const allocator_pair& memory, picture_c& owner)
    : CExtAllacator(memory), picture(owner), data_(memory), substreams_(memory) {}

bool Segment::assign(const slice_header_t& parsed, std::span<const uint8_t> bytes,
                     const substream_table& substreams) {
    data_size_ = 0;
    copy_slice_header(header, parsed);

    cabac_init_type = header.slice_type;
    if (header.cabac_init_flag && header.slice_type != slice_i) cabac_init_type ^= 1;
    references = {};
    substreams_.assign(substreams.span().begin(), substreams.span().end());

    data_.reserve(bytes.size());
    std::copy(bytes.begin(), bytes.end(), data_.data());
    data_size_ = bytes.size();
    return data_size_ != 0;
}

std::span<const uint8_t> Segment::substream(uint32_t k) const {
    const auto last = uint32_t(substreams_.size() - 1);
    if (k > last) throw_bitstream_error();
    const size_t begin = substreams_[k], end = k < last ? substreams_[k + 1] : data_size_;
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

bool Segments::add_segment(const slice_header_t& header, std::span<const uint8_t> data,
                           const substream_table& substreams) {
    if (count_ == max_count) return false;
    if (count_ ? !follows(header, *segments_[count_ - 1]) : !header.first_slice_segment_in_pic_flag)
        return false;
    if (count_ == segments_.size()) segments_.push_back(make_object<Segment>(picture_.memory(), picture_));
    const bool sound = segments_[count_]->assign(header, data, substreams);
    // Later segments belong to the picture that the first header began, even when its data are lost.
    if (sound || count_ == 0) ++count_;
    return sound;
}

// Where the first segment of the next picture is lost, its others seem to go on with this one.
bool Segments::follows(const slice_header_t& header, const Segment& segment) const {
    const slice_header_t& last = segment.header;
    if (header.PicOrderCntVal != picture_.poc || header.nal.nal_unit_type != last.nal.nal_unit_type)
        return false;
    const Tiles& tiles = Tiles::of(*picture_.pps);
    const uint32_t start = tiles.to_tile_scan(header.slice_segment_address);
    if (start <= tiles.to_tile_scan(last.slice_segment_address)) return false;

    // The last one has a substream for each tile or row of CTBs in which it lies.
    const uint32_t width = picture_.sps->PicWidthInCtbsY;
    const auto part = [&](uint32_t address) {
        return picture_.pps->tiles_enabled_flag ? tiles.regions.region_of[address] : address / width;
    };
    return segment.substream_count() - 1 <=
           part(tiles.to_raster(start - 1)) - part(last.slice_segment_address);
}

bool Segments::holds(const slice_header_t& header, std::span<const uint8_t> data) const {
    const auto end = segments_.begin() + count_;
    const auto same_place = std::find_if(segments_.begin(), end, [&](const auto& segment) {
        return segment->header.slice_segment_address == header.slice_segment_address;
    });
    return same_place != end && (*same_place)->header.PicOrderCntVal == header.PicOrderCntVal &&
           std::ranges::equal((*same_place)->data(), data);
}

void Segments::prepare(const Tiles& tiles) {
    const auto end_of_picture = uint32_t(tiles.regions.region_of.size());
    by_segment.region_of.clear(); // and stay empty where there is no memory to decode the picture
    by_segment.starts.clear();
    by_slice.starts.clear();
    slice_of_segment.clear();
    first_segment_of_slice.clear();
    for (uint32_t i = 0; i < count_; ++i) {
        const slice_header_t& header = segments_[i]->header;
        by_segment.starts.push_back(header.slice_segment_address);
        if (!header.dependent_slice_segment_flag) {
            by_slice.starts.push_back(header.slice_segment_address);
            first_segment_of_slice.push_back(uint16_t(i));
        }
        slice_of_segment.push_back(uint16_t(by_slice.count() - 1));
    }
    first_segment_of_slice.push_back(uint16_t(count_));

    for (Breakdown* regions : {&by_segment, &by_slice}) {
        regions->ends.assign(regions->starts.begin() + (count_ != 0), regions->starts.end());
        if (count_) regions->ends.push_back(end_of_picture);
        regions->region_of.resize(end_of_picture);
        for (uint32_t region = 0; region < regions->count(); ++region) {
            const uint32_t end = tiles.to_tile_scan(regions->ends[region]);
            for (uint32_t at = tiles.to_tile_scan(regions->starts[region]); at < end; ++at)
                regions->region_of[tiles.to_raster(at)] = uint16_t(region);
        }
    }
}

} // namespace dec_hevc_core
