#include "convert/slice_rows.hpp"

#include <algorithm>
#include <cstring>
#include <limits>

namespace hevc::convert {

namespace {

constexpr size_t alignment = 64;
constexpr size_t widening = 64; // room between rows, for the samples that widen them

size_t stride_of(const conversion_plane& plane) {
    return round_up(size_t(plane.row_bytes), alignment) + widening;
}

} // namespace

slice_rows::slice_rows(const allocator_pair& memory, const conversion_planes& planes)
    : planes_(planes), kept_(planes.size(), kept_plane{}, memory), buffer_(memory) {
    size_t size = widening;
    for (const conversion_plane& plane : planes) size += stride_of(plane) * kept_rows;
    buffer_.reserve(size);

    uint8_t* place = buffer_.data() + widening;
    for (int i = 0; i < int(planes.size()); ++i) {
        const conversion_plane& plane = planes[i];
        kept_plane& kept = kept_[i];
        kept.first_y = -plane.above;
        kept.last_y = plane.rows - 1 + plane.below;
        kept.made_with = plane.made_with_last ? kept_[i - 1].made_with : i;
        ++kept_[kept.made_with].together;
        kept.buffer = place;
        kept.stride = stride_of(plane);
        place += kept.stride * kept_rows;
    }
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
    return own_place_of(row);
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
    const kept_plane& kept = kept_[plane];
    const uint8_t* const in = row(plane, y);
    uint8_t* const first = kept.own_place_of(std::clamp(y, kept.first_y, kept.last_y));
    uint8_t* const end = first + planes_[plane].row_bytes;
    if (in != first) std::memcpy(first, in, end - first); // others have no room around them
    for (int i = 0; i < samples * sample_size; ++i) {
        first[-1 - i] = first[-1 - i + sample_size];
        end[i] = end[i - sample_size];
    }
    return first;
}

} // namespace hevc::convert
