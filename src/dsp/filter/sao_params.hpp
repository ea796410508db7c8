#pragma once

#include <cstdint>

namespace dec_hevc_core {

// SAO of one plane of a CTB.
struct sao_params {
    uint8_t type;          // SaoTypeIdx: 0 off, 1 band offset, 2 edge offset
    uint8_t band_position; // of type 1
    uint8_t edge_class;    // of type 2
    int16_t offset[5];     // SaoOffsetVal, [0] is 0
    bool operator==(const sao_params&) const = default;
};

} // namespace dec_hevc_core
