// Brings samples to another bit depth, from one range of levels to another.
#pragma once

#include "convert/format_layout.hpp"

#include <cstdint>

namespace hevc::convert {

struct range_map {
    // (sample * scale + offset) >> shift counts from the black of the result. Samples are first brought to
    // where that neither goes below 0 nor needs more than 16 bits.
    uint16_t in_first, in_last, scale;
    uint32_t offset;
    int shift;
    uint16_t out_black, out_range;

    // Of one component. Chroma has a neutral sample in the middle, which stays there.
    struct range {
        sample_levels levels;
        int depth;
        bool has_neutral = false;
    };
    static range_map make(const range& in, const range& out);

    // Samples take 1 byte up to 8 bits, else 2.
    using row_function = void (*)(uint8_t* out, const uint8_t* in, int count, const range_map& map);
};

} // namespace hevc::convert
