#pragma once

#include <cstdint>

// Residual of one transform block, from coefficient levels to samples (8.6.2 to 8.6.5), except for
// cu_transquant_bypass_flag, whose blocks go through bypass_add_table.
namespace dec_hevc_core {

// The scaling lists in force for a picture. The pointers are valid even when scaling lists are off.
struct scaling_list_view {
    const uint8_t (*factors)[6][64]; // [log2 N - 2][matrixId]: 4x4 or 8x8 factors in raster order
    const uint8_t (*dc_factors)[6];  // [log2 N - 2][matrixId], used for N = 16 and 32
    uint8_t enabled;                 // scaling_list_enabled_flag
};

// The quantiser of one colour component of a transform unit.
struct dequant_params {
    uint16_t level_scale; // levelScale[qP % 6]
    uint8_t qp_per;       // qP / 6
    uint8_t bd_shift;     // BitDepth + log2 N - 5
};

inline constexpr uint8_t level_scale_table[6] = {40, 45, 51, 57, 64, 72};

// levels, coded and dst: see residual_tables.hpp. log2_size 2 to 5, c_idx 0 to 2, bit_depth 8 to 14. intra:
// the coding unit is predicted by intra prediction.
void residual_reconstruct(const int16_t* levels, uint64_t coded, void* dst, const scaling_list_view& view,
                          const dequant_params& params, uint8_t log2_size, uint16_t stride, uint8_t c_idx,
                          bool intra, bool transform_skip, uint8_t bit_depth);

// The same, faster, for a block whose first level is the only one that is not 0.
void residual_reconstruct_dc(const int16_t* levels, uint64_t coded, void* dst, const scaling_list_view& view,
                             const dequant_params& params, uint8_t log2_size, uint16_t stride, uint8_t c_idx,
                             bool intra, bool transform_skip, uint8_t bit_depth);

} // namespace dec_hevc_core
