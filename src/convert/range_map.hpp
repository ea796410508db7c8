// Brings samples to another bit depth, from one range of levels to another.
#pragma once

#include "convert/format_layout.hpp"

#include <cstdint>

struct range_map {
    // (max(sample, in_black) * scale + offset) >> shift counts from the black of the result.
    uint16_t in_black, scale;
    uint32_t offset;
    int shift;
    uint16_t out_black, out_range;

    struct range {
        sample_levels levels;
        int depth;
    };
    static range_map make(const range& in, const range& out);

    // Samples take 1 byte up to 8 bits, else 2.
    using row_function = void (*)(uint8_t* out, const uint8_t* in, int count, const range_map& map);
    static row_function row(int in_depth, int out_depth);
};
