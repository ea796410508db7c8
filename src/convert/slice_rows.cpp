#include "convert/slice_rows.hpp"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

constexpr size_t alignment = 64;
constexpr size_t widening = 64; // room on each side of a widened row

constexpr int place_in_ring(int y) { return y & (slice_rows::kept_rows - 1); } // y may be below 0

constexpr size_t round_up(size_t size) { return (size + alignment - 1) / alignment * alignment; }

} // namespace

slice_rows::slice_rows(const allocator_pair& memory, const conversion_planes& planes)
    : planes_(planes), kept_(planes.size(), kept_plane{}, memory), buffer_(memory) {
    size_t size = 0, longest = 0;
    for (size_t i = 0; i < planes.size(); ++i) {
        const size_t row_bytes = round_up(static_cast<size_t>(planes[i].row_bytes));
        longest = std::max(longest, row_bytes);
        if (!planes[i].stage && !planes[i].made_with_last) continue;
        kept_[i].first = size;
        kept_[i].stride = row_bytes;
        size += row_bytes * kept_rows;
    }
    widened_ = size + widening;
    buffer_.reserve(widened_ + longest + widening);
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
}

// Rows of the destination are made where they belong.
uint8_t* slice_rows::place_of(const kept_plane& plane, int y) {
    if (y >= plane.destination_begin && y < plane.destination_end)
        return plane.destination + y * plane.destination_stride;
    return buffer_.data() + plane.first + place_in_ring(y) * plane.stride;
}

const uint8_t* slice_rows::row(int plane, int y) {
    y = std::clamp(y, -planes_[plane].above, planes_[plane].rows - 1 + planes_[plane].below);
    if (plane < source_planes) return source_->planes[plane] + y * source_->strides[plane];
    if (kept_[plane].y[place_in_ring(y)] != y) make_row(plane, y);
    return place_of(kept_[plane], y);
}

void slice_rows::make_row(int plane, int y) {
    while (planes_[plane].made_with_last) --plane;
    std::array<uint8_t*, 3> out{};
    size_t count = 0;
    do {
        out[count] = place_of(kept_[plane + count], y);
        ++count;
    } while (plane + count < planes_.size() && planes_[plane + count].made_with_last);
    planes_[plane].stage->make_row(*this, y, out.data());
    for (size_t i = 0; i < count; ++i) kept_[plane + i].y[place_in_ring(y)] = y;
}

const uint8_t* slice_rows::widened_row(int plane, int y, int samples, int sample_size) {
    const uint8_t* in = row(plane, y);
    const int size = planes_[plane].row_bytes;
    uint8_t* out = buffer_.data() + widened_;
    std::memcpy(out, in, size);
    for (int i = 1; i <= samples; ++i) {
        std::memcpy(out - i * sample_size, in, sample_size);
        std::memcpy(out + size + (i - 1) * sample_size, in + size - sample_size, sample_size);
    }
    return out;
}

void slice_rows::write_row(int plane, int y) {
    const uint8_t* made = row(plane, y);
    if (plane < source_planes) std::memcpy(place_of(kept_[plane], y), made, planes_[plane].row_bytes);
}
