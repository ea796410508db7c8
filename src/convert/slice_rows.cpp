#include "convert/slice_rows.hpp"

#include <algorithm>
#include <cstring>
#include <limits>

namespace hevc::convert {

namespace {

constexpr size_t alignment = 64;
constexpr size_t widening = 64; // room on each side of a widened row

} // namespace

slice_rows::slice_rows(const allocator_pair& memory, const conversion_planes& planes)
    : planes_(planes), kept_(planes.size(), kept_plane{}, memory), buffer_(memory) {
    size_t size = 0, longest = 0;
    for (size_t i = 0; i < planes.size(); ++i) {
        const size_t row_bytes = round_up(size_t(planes[i].row_bytes), alignment);
        longest = std::max(longest, row_bytes);
        if (i >= source_planes) size += row_bytes * kept_rows;
    }
    buffer_.reserve(size + widening + longest + widening);

    uint8_t* place = buffer_.data();
    for (int i = 0; i < int(planes.size()); ++i) {
        const conversion_plane& plane = planes[i];
        kept_plane& kept = kept_[i];
        kept.first_y = -plane.above;
        kept.last_y = plane.rows - 1 + plane.below;
        kept.made_with = plane.made_with_last ? kept_[i - 1].made_with : i;
        ++kept_[kept.made_with].together;
        if (i < source_planes) continue;
        kept.buffer = place;
        kept.stride = round_up(size_t(plane.row_bytes), alignment);
        place += kept.stride * kept_rows;
    }
    widened_ = place + widening;
}

void slice_rows::begin(const frame_descriptor& source) {
    source_ = &source;
    for (kept_plane& plane : kept_) {
        plane.y.fill(std::numeric_limits<int>::min());
        plane.destination_end = plane.destination_begin = 0;
    }
}

void slice_rows::set_destination(int plane, uint8_t* first, ptrdiff_t stride, int begin, int end) {
    kept_plane& kept = kept_[plane];
    kept.destination = first;
    kept.destination_stride = stride;
    kept.destination_begin = begin;
    kept.destination_end = end;
    if (plane >= source_planes) return;
    for (int y = begin; y < end; ++y)
        std::memcpy(first + y * stride, row(plane, y), planes_[plane].row_bytes);
}

// Rows of the destination are made where they belong.
uint8_t* slice_rows::kept_plane::place_of(int row) const {
    if (row >= destination_begin && row < destination_end) return destination + row * destination_stride;
    return buffer + place_in_ring(row) * stride;
}

void slice_rows::make_row(int plane, int y) {
    kept_plane* const kept = &kept_[plane];
    const int place = place_in_ring(y), count = kept->together;
    std::array<uint8_t*, 3> out;
    for (int i = 0; i < count; ++i) {
        kept[i].y[place] = y;
        kept[i].rows[place] = out[i] = kept[i].place_of(y);
    }
    planes_[plane].stage->make_row(*this, y, out.data());
}

const uint8_t* slice_rows::widened_row(int plane, int y, int samples, int sample_size) {
    const uint8_t* in = row(plane, y);
    const int size = planes_[plane].row_bytes;
    std::memcpy(widened_, in, size);
    for (int i = 1; i <= samples; ++i) {
        std::memcpy(widened_ - i * sample_size, in, sample_size);
        std::memcpy(widened_ + size + (i - 1) * sample_size, in + size - sample_size, sample_size);
    }
    return widened_;
}

} // namespace hevc::convert
