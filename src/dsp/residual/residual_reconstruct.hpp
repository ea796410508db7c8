// Residual of one transform block, from coefficient levels to samples (8.6.2 to 8.6.5).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// The scaling lists in force for a picture. The pointers are valid even when scaling lists are off.
struct scaling_list_view {
    const uint8_t (*factors)[6][64]; // [log2 N - 2][matrixId]: 4x4 or 8x8 factors in raster order
    const uint8_t (*dc_factors)[6];  // [log2 N - 2][matrixId], used for N = 16 and 32
    uint8_t enabled;                 // scaling_list_enabled_flag
};

// A transform block of one colour component. levels, coded and dst: see residual_tables.hpp.
struct residual_block {
    const int16_t* levels;
    uint64_t coded;
    void* dst;
    uint16_t stride;

    uint8_t log2_size; // 2 to 5
    uint8_t component; // cIdx
    uint8_t bit_depth; // 8 to 14
    uint8_t qp;        // qP, which is never below 0

    bool intra;          // its coding unit is predicted by intra prediction
    bool dc_only;        // the first level is the only one that is not 0
    bool transform_skip; // transform_skip_flag
    bool lossless;       // cu_transquant_bypass_flag: the levels are the residual
};

void residual_reconstruct(const residual_block& block, const scaling_list_view& lists);

} // namespace dec_hevc_core
