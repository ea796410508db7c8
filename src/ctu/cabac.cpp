#include "ctu/cabac.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

// initValue (Tables 9-5 to 9-37) in the order of the context variables. Rows are B, P and I slices.
constexpr uint8_t unused = 154;
constexpr context_bytes init_values[3] = {
    {107, 139,    126,                    // split_cu_flag
     154,                                 // cu_transquant_bypass_flag
     197, 185,    201,                    // cu_skip_flag
     134,                                 // pred_mode_flag
     154, 139,    154,    unused, 154,    // part_mode
     183,                                 // prev_intra_luma_pred_flag
     152, unused,                         // intra_chroma_pred_mode
     224, 167,    122,                    // split_transform_flag
     153, 111,    unused, unused, unused, // cbf_luma
     149, 92,     167,    154,    154,    // cbf_cb, cbf_cr
     79,                                  // rqt_root_cbf
     154, 154,    unused,                 // cu_qp_delta_abs
     139, 139,                            // transform_skip_flag
     125, 110,    124,    110,    95,     94,  125, 111, 111, 79,  125, 126, 111, 111,
     79, // last_sig_coeff_x_prefix
     108, 123,    93,     154,    154,    154, 154, 154, 154, 154, 154, 154, 154, 154,
     154, //
     125, 110,    124,    110,    95,     94,  125, 111, 111, 79,  125, 126, 111, 111,
     79, // last_sig_coeff_y_prefix
     108, 123,    93,     154,    154,    154, 154, 154, 154, 154, 154, 154, 154, 154,
     154,                                                                              //
     121, 140,    61,     154,                                                         // coded_sub_block_flag
     170, 154,    139,    153,    139,    123, 123, 63,  124, 166, 183, 140, 136, 153, // sig_coeff_flag
     154, 166,    183,    140,    136,    153, 154, 166, 183, 140, 136, 153, 154, 170, //
     153, 138,    138,    122,    121,    122, 121, 167, 151, 183, 140, 151, 183, 140, //
     154, 196,    167,    167,    154,    152, 167, 182, 182, 134, 149, 136, // coeff_abs_level_greater1_flag
     153, 121,    136,    122,    169,    208, 166, 167, 154, 152, 167, 182, //
     107, 167,    91,     107,    107,    167,                               // coeff_abs_level_greater2_flag
     153, 160,                                                               // sao_merge, sao_type_idx
     154, 137,                                                               // merge_flag, merge_idx
     95,  79,     63,     31,     31,                                        // inter_pred_idc
     169, 198,                                                               // abs_mvd_greater0, greater1
     153, 153,    168,    unused},                                           // ref_idx, mvp_flag
    {107, 139, 126, 154, 197,    185,    201,    149, 154, 139, 154, unused, 154, 154, 152, unused, 124,
     138, 94,  153, 111, unused, unused, unused, 149, 107, 167, 154, 154,    79,  154, 154, unused, 139,
     139, 125, 110, 94,  110,    95,     79,     125, 111, 110, 78,  110,    111, 111, 95,  94,     108,
     123, 108, 154, 154, 154,    154,    154,    154, 154, 154, 154, 154,    154, 154, 125, 110,    94,
     110, 95,  79,  125, 111,    110,    78,     110, 111, 111, 95,  94,     108, 123, 108, 154,    154,
     154, 154, 154, 154, 154,    154,    154,    154, 154, 154, 121, 140,    61,  154, 155, 154,    139,
     153, 139, 123, 123, 63,     153,    166,    183, 140, 136, 153, 154,    166, 183, 140, 136,    153,
     154, 166, 183, 140, 136,    153,    154,    170, 153, 123, 123, 107,    121, 107, 121, 167,    151,
     183, 140, 151, 183, 140,    154,    196,    196, 167, 154, 152, 167,    182, 182, 134, 149,    136,
     153, 121, 136, 137, 169,    194,    166,    167, 154, 167, 137, 182,    107, 167, 91,  122,    107,
     167, 153, 185, 110, 122,    95,     79,     63,  31,  31,  140, 198,    153, 153, 168, unused},
    {139,    141,    157,    154,    unused, unused, unused, unused, 184,    unused, unused, unused, unused,
     184,    63,     unused, 153,    138,    138,    111,    141,    unused, unused, unused, 94,     138,
     182,    154,    154,    unused, 154,    154,    unused, 139,    139,    110,    110,    124,    125,
     140,    153,    125,    127,    140,    109,    111,    143,    127,    111,    79,     108,    123,
     63,     154,    154,    154,    154,    154,    154,    154,    154,    154,    154,    154,    154,
     110,    110,    124,    125,    140,    153,    125,    127,    140,    109,    111,    143,    127,
     111,    79,     108,    123,    63,     154,    154,    154,    154,    154,    154,    154,    154,
     154,    154,    154,    154,    91,     171,    134,    141,    111,    111,    125,    110,    110,
     94,     124,    108,    124,    107,    125,    141,    179,    153,    125,    107,    125,    141,
     179,    153,    125,    107,    125,    141,    179,    153,    125,    140,    139,    182,    182,
     152,    136,    152,    136,    153,    136,    139,    111,    136,    139,    111,    140,    92,
     137,    138,    140,    152,    138,    139,    153,    74,     149,    92,     139,    107,    122,
     152,    140,    179,    166,    182,    140,    227,    122,    197,    138,    153,    136,    167,
     152,    152,    153,    200,    unused, unused, unused, unused, unused, unused, unused, unused, unused,
     unused, unused, unused, unused}};

} // namespace

void cabac_decoder::init_contexts(unsigned init_type, int slice_qp) {
    const int qp = std::clamp(slice_qp, 0, 51);
    std::transform(init_values[init_type].begin(), init_values[init_type].end(), contexts.begin(),
                   [qp](int value) {
                       const int slope = (value >> 4) * 5 - 45, offset = ((value & 15) << 3) - 16;
                       const int state = std::clamp((slope * qp >> 4) + offset, 1, 126);
                       return uint8_t(state >= 64 ? 2 * (state - 64) + 1 : 2 * (63 - state));
                   });
}

} // namespace dec_hevc_core
