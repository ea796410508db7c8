// Resizes planes, chroma to other subsampling as well as pictures, with four taps in each direction.
#pragma once

#include "convert/format_layout.hpp"
#include "platform/allocator.hpp"

#include <array>
#include <cstdint>

namespace hevc::convert {

struct filter_shape {
    uint32_t weights = 0; // as conversion_options::resample_filter names them
    int taps = 4;         // 3: around the sample; 2 are averaged; 1 is the nearest
    double shift = 0;     // of the output, in input samples
};

// Makes `out` samples of every `in` samples, the centres of both periods on top of each other, unless
// shifted.
struct resampling_filter {
    static constexpr int tap_count = 4;

    using coefficients = std::array<int16_t, tap_count>;
    struct phase {
        int first_tap;
        coefficients taps;
    };

    int in, out;
    int reach = 0; // of the taps past the first and the last sample
    int shift;
    sample_levels levels;
    host_vector<phase> phases; // by output sample of a period
    // The same for four samples at a time, which lead through some periods.
    struct quad {
        std::array<int, 4> first_taps;
        std::array<coefficients, 4> taps;
    };
    host_vector<quad> quads;

    // Taps count as samples of `tap_depth` bits: more than 8 give them a finer scale.
    resampling_filter(const allocator_pair& memory, int in_size, int out_size, int tap_depth,
                      sample_levels levels, const filter_shape& shape);

    // Where the first of the four input samples lies, from the start of the period, without a shift.
    static constexpr int first_tap(int64_t in, int64_t out, int64_t phase) {
        const int64_t centre = 2 * in * phase + in - out; // in units of 1 / (2 * out)
        return int((centre + 2 * out) / (2 * out)) - 2;
    }

    // One row of `count` output samples out of a row whose ends are repeated `reach` times, or out of the
    // rows of the taps.
    using horizontal_row = void (*)(uint8_t* out, const uint8_t* in, int count, const resampling_filter&);
    using vertical_row = void (*)(uint8_t* out, const std::array<const uint8_t*, tap_count>& in, int count,
                                  const coefficients& taps, const resampling_filter&);
};

} // namespace hevc::convert
