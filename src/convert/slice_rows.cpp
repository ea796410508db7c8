#include "convert/slice_rows.hpp"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t alignment = 64;
constexpr size_t widening = 64; // room on each side of a widened row

constexpr size_t round_up(size_t size) { return (size + alignment - 1) / alignment * alignment; }

} // namespace

slice_rows::slice_rows(const allocator_pair& memory, const conversion_planes& planes)
    : planes_(planes), kept_(planes.size(), kept_plane{}, memory), buffer_(memory) {
    size_t size = 0, longest = 0;
    for (size_t i = 0; i < planes.size(); ++i) {
        const size_t row_bytes = round_up(static_cast<size_t>(planes[i].row_bytes));
        longest = std::max(longest, row_bytes);
        if (!planes[i].stage) continue;
        kept_[i].first = size;
        kept_[i].stride = row_bytes;
        size += row_bytes * kept_rows;
    }
    widened_ = size + widening;
    buffer_.reserve(widened_ + longest + widening);
}

void slice_rows::begin(const frame_descriptor& source) {
    source_ = &source;
    for (kept_plane& plane : kept_) plane.y.fill(-1);
}

const uint8_t* slice_rows::row(int plane, int y) {
    const conversion_plane& made = planes_[plane];
    y = std::clamp(y, 0, made.rows - 1);
    if (!made.stage) return source_->planes[plane] + y * source_->strides[plane];

    kept_plane& kept = kept_[plane];
    const int place = y % kept_rows;
    uint8_t* row = buffer_.data() + kept.first + place * kept.stride;
    if (kept.y[place] != y) {
        made.stage->make_row(*this, y, row);
        kept.y[place] = y;
    }
    return row;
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

void slice_rows::write_row(int plane, int y, uint8_t* out) {
    const conversion_plane& made = planes_[plane];
    if (made.stage)
        made.stage->make_row(*this, y, out);
    else
        std::memcpy(out, row(plane, y), made.row_bytes);
}
