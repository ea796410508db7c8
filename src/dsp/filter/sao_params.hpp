// Sample adaptive offset as the stream codes it (7.4.9.3.2).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum sao_type : uint8_t { sao_off, sao_band, sao_edge }; // SaoTypeIdx

// SAO of one plane of a CTB.
struct sao_params {
    sao_type type;
    uint8_t band_position; // of sao_band
    uint8_t edge_class;    // of sao_edge
    int16_t offset[5];     // SaoOffsetVal, [0] is 0
    bool operator==(const sao_params&) const = default;
};

} // namespace dec_hevc_core
