// Context variables of slice segment data (9.3.2.2) and the decoder that uses them.
#pragma once

#include "ctu/arithmetic_decoder.hpp"

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// Where the context variables of each syntax element start.
namespace context {
enum : uint8_t {
    split_cu_flag = 0,
    cu_transquant_bypass_flag = 3,
    cu_skip_flag = 4,
    pred_mode_flag = 7,
    part_mode = 8, // by bin
    part_mode_amp = 12,
    prev_intra_luma_pred_flag = 13,
    intra_chroma_pred_mode = 14,
    split_transform_flag = 16, // 5 - log2TrafoSize
    cbf_luma = 19,
    cbf_chroma = 24, // trafoDepth
    rqt_root_cbf = 29,
    cu_qp_delta_abs = 30,
    transform_skip_flag = 33,
    last_sig_coeff_x_prefix = 35,
    last_sig_coeff_y_prefix = 65,
    coded_sub_block_flag = 95,
    sig_coeff_flag = 99,
    coeff_abs_level_greater1_flag = 141,
    coeff_abs_level_greater2_flag = 165,
    sao_merge_flag = 171,
    sao_type_idx = 172,
    merge_flag = 173,
    merge_idx = 174,
    inter_pred_idc = 175, // CtDepth; the last one for the choice of the list
    abs_mvd_greater0_flag = 180,
    abs_mvd_greater1_flag = 181,
    ref_idx = 182,
    mvp_flag = 184,
    count = 186,
};
}

// What wavefront rows hand to each other: pStateIdx x 2 + valMps of every context variable.
using context_bytes = std::array<uint8_t, context::count>;

struct cabac_decoder : arithmetic_decoder {
    // init_type: 2 - initType, as Segment has it.
    void init_contexts(unsigned init_type, int slice_qp);

    bool decode_decision(unsigned context) { return arithmetic_decoder::decode_decision(contexts[context]); }

    // Bypass bins in the Exp-Golomb code of this order. Throws a bitstream_error beyond 32 bits.
    uint32_t decode_exp_golomb(unsigned order);

    context_bytes contexts;
};

} // namespace dec_hevc_core
