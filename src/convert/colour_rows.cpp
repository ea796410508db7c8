#include "convert/colour_rows.hpp"

#include "convert/colour_parameters.hpp"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

// Planes may lie at any address.
template <class Sample> Sample sample_at(const uint8_t* row, int column) {
    Sample sample;
    std::memcpy(&sample, row + column * sizeof sample, sizeof sample);
    return sample;
}
template <class Sample> void put_sample(uint8_t* row, int column, Sample sample) {
    std::memcpy(row + column * sizeof sample, &sample, sizeof sample);
}

} // namespace

template <class Sample>
void matrix_row(row_outputs out, row_inputs in, int count, const colour_parameters& colours) {
    const std::array from{in[0], in[1], in[2]};
    for (int c = 0; c < 3; ++c) {
        const auto [base, factors, black, white] = colours.planes[c];
        uint8_t* const to = out[c];
        for (int i = 0; i < count; ++i) {
            const float value = base + factors[0] * sample_at<Sample>(from[0], i) +
                                factors[1] * sample_at<Sample>(from[1], i) +
                                factors[2] * sample_at<Sample>(from[2], i);
            put_sample(to, i, static_cast<Sample>(std::min(std::max(value, black), white) + 0.5f));
        }
    }
}
template void matrix_row<uint8_t>(row_outputs, row_inputs, int, const colour_parameters&);
template void matrix_row<uint16_t>(row_outputs, row_inputs, int, const colour_parameters&);
