#include "convert/luma_rows.hpp"

#include "convert/rows/sample_lane.hpp"

#include <algorithm>

namespace hevc::convert {

namespace {

template <class Sample>
void brighten(uint8_t* out, const std::array<const uint8_t*, 3>& in, int count, const luma_change& change) {
    const int amount = change.amount, white = change.white;
    const auto* from = reinterpret_cast<const Sample*>(in[1]);
    for (int x = 0; x < count; ++x)
        one_sample::store<Sample>(out + x * sizeof(Sample),
                                  std::clamp(one_sample::load(from + x) + amount, 0, white));
}

// Adds how much a sample differs from its eight neighbours. Those beyond the row are like its ends.
template <class Sample>
void sharpen(uint8_t* out, const std::array<const uint8_t*, 3>& in, int count, const luma_change& change) {
    const int amount = change.amount, white = change.white;
    const auto row = [&](int y) { return reinterpret_cast<const Sample*>(in[y]); };
    const Sample *const above = row(0), *const centre = row(1), *const below = row(2);
    const auto column = [&](int x) -> int {
        return one_sample::load(above + x) + one_sample::load(centre + x) + one_sample::load(below + x);
    };
    const auto put = [&](int left, int x, int right) {
        const int sample = one_sample::load(centre + x);
        const int difference = 9 * sample - column(left) - column(x) - column(right);
        one_sample::store<Sample>(out + x * sizeof(Sample),
                                  std::clamp(sample + (difference * amount >> 8), 0, white));
    };
    put(0, 0, std::min(1, count - 1));
    for (int x = 1; x < count - 1; ++x) put(x - 1, x, x + 1);
    if (count > 1) put(count - 2, count - 1, count - 1);
}

} // namespace

luma_change luma_change::brightness(int percent, int depth) {
    const int white = (1 << depth) - 1;
    return {int(float(white >> 1) * float(std::clamp(percent, -100, 100)) / 100), white,
            depth > 8 ? brighten<uint16_t> : brighten<uint8_t>};
}

luma_change luma_change::sharpness(int percent, int depth) {
    return {int(float(std::clamp(percent, -100, 300)) * 0.32f + 0.5f), (1 << depth) - 1,
            depth > 8 ? sharpen<uint16_t> : sharpen<uint8_t>};
}

} // namespace hevc::convert
