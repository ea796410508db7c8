#include "filter/margins.hpp"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace hevc::decoder::Filter {

namespace {

template <class Sample> void pad(const picture_plane& p, const sample_rect& r) {
    const auto row = [&](int y) { return reinterpret_cast<Sample*>(p.origin) + y * p.stride; };
    const bool left = r.x0 == 0, right = r.x1 == p.width;
    if (left)
        for (int y = r.y0; y < r.y1; ++y) std::fill_n(row(y) - p.margin_x, p.margin_x, row(y)[0]);
    if (right)
        for (int y = r.y0; y < r.y1; ++y) std::fill_n(row(y) + p.width, p.margin_x, row(y)[p.width - 1]);

    // The rows above and below take the side margins along, and with them the corners.
    const int from = left ? -p.margin_x : r.x0, to = right ? p.width + p.margin_x : r.x1;
    const auto repeat = [&](int source, int first) {
        for (int y = first; y < first + p.margin_y; ++y)
            std::memcpy(row(y) + from, row(source) + from, (to - from) * sizeof(Sample));
    };
    if (r.y0 == 0) repeat(0, -p.margin_y);
    if (r.y1 == p.height) repeat(p.height - 1, p.height);
}

} // namespace

void pad_margins(const picture_plane& plane, const sample_rect& final_samples) {
    if (final_samples.empty()) return;
    plane.depth > 8 ? pad<uint16_t>(plane, final_samples) : pad<uint8_t>(plane, final_samples);
}

} // namespace hevc::decoder::Filter
