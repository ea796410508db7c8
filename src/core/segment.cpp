#include "core/segment.hpp"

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

} // namespace dec_hevc_core
