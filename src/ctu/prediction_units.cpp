#include "core/segments.hpp"
#include "ctu/entropy.hpp"
#include "syntax/slice_type.hpp"

namespace dec_hevc_core {

prediction_block entropy_c::part(const coding_unit& cu, part_mode mode, unsigned index) const {
    const int size = 1 << cu.log2_size, half = size / 2, quarter = size / 4;
    prediction_block block{.x = cu.x,
                           .y = cu.y,
                           .width = size,
                           .height = size,
                           .mode = mode,
                           .index = index,
                           .unit = cu.unit,
                           .coding_x = cu.x,
                           .coding_y = cu.y,
                           .coding_size = size};
    // The first part's size in the directions that are cut.
    int width = 0, height = 0;
    switch (mode) {
    case part_2Nx2N:
        break;
    case part_2NxN:
        height = half;
        break;
    case part_Nx2N:
        width = half;
        break;
    case part_NxN:
        width = height = half;
        break;
    case part_2NxnU:
        height = quarter;
        break;
    case part_2NxnD:
        height = size - quarter;
        break;
    case part_nLx2N:
        width = quarter;
        break;
    case part_nRx2N:
        width = size - quarter;
        break;
    }
    if (width) {
        const bool second = index & 1;
        block.x += second ? width : 0;
        block.width = second ? size - width : width;
    }
    if (height) {
        const bool second = width ? index & 2 : index & 1;
        block.y += second ? height : 0;
        block.height = second ? size - height : height;
    }
    return block;
}

// 7.3.8.6
void entropy_c::decode_prediction_units(coding_unit& cu, part_mode mode) {
    const unsigned count = mode == part_2Nx2N ? 1 : mode == part_NxN ? 4 : 2;
    for (unsigned k = 0; k < count; ++k) {
        const prediction_block block = part(cu, mode, k);
        if (k == 0 && block.width < block.coding_size) cu.record.split_x = uint8_t(block.width);
        if (k == 0 && block.height < block.coding_size) cu.record.split_y = uint8_t(block.height);
        mv_field motion;
        if (cabac.decode_decision(context::merge_flag)) {
            cu.record.flags |= 1u << (cu_record::merge_shift + k);
            motion = motion_.merge(block, decode_merge_idx());
        } else {
            motion = decode_motion(block, cu.depth);
        }
        motion_.store(block, motion);
    }
}

unsigned entropy_c::decode_merge_idx() {
    const unsigned last = header_->MaxNumMergeCand - 1u;
    if (last == 0 || !cabac.decode_decision(context::merge_idx)) return 0;
    unsigned index = 1;
    while (index < last && cabac.decode_bypass()) ++index;
    return index;
}

mv_field entropy_c::decode_motion(const prediction_block& block, unsigned depth) {
    unsigned lists = 1; // bit X: list X is used
    if (header_->slice_type == slice_b) {
        const bool small = block.width + block.height == 12;
        if (!small && cabac.decode_decision(context::inter_pred_idc + depth))
            lists = 3;
        else
            lists = cabac.decode_decision(context::inter_pred_idc + 4) ? 2 : 1;
    }

    int ref_idx[2]{-1, -1};
    motion_vector difference[2]{};
    bool mvp_flag[2]{};
    for (unsigned x = 0; x < 2; ++x) {
        if (!(lists >> x & 1)) continue;
        ref_idx[x] = int(decode_ref_idx(header_->num_ref_idx_active[x]));
        if (x == 0 || lists != 3 || !header_->mvd_l1_zero_flag) difference[x] = decode_mvd();
        mvp_flag[x] = cabac.decode_decision(context::mvp_flag);
    }

    mv_field motion{{}, {}, {int16_t(ref_idx[0]), int16_t(ref_idx[1])}};
    for (unsigned x = 0; x < 2; ++x) {
        if (ref_idx[x] < 0) continue;
        const motion_vector predictor = motion_.predict(block, x, ref_idx[x], mvp_flag[x]);
        motion.x[x] = int16_t(predictor.x + difference[x].x); // modulo 2^16 (8-94 to 8-97)
        motion.y[x] = int16_t(predictor.y + difference[x].y);
    }
    return motion;
}

unsigned entropy_c::decode_ref_idx(unsigned active) {
    unsigned index = 0;
    while (index + 1 < active &&
           (index < 2 ? cabac.decode_decision(context::ref_idx + index) : cabac.decode_bypass()))
        ++index;
    return index;
}

// 7.3.8.9
motion_vector entropy_c::decode_mvd() {
    const bool x_coded = cabac.decode_decision(context::abs_mvd_greater0_flag);
    const bool y_coded = cabac.decode_decision(context::abs_mvd_greater0_flag);
    const bool x_large = x_coded && cabac.decode_decision(context::abs_mvd_greater1_flag);
    const bool y_large = y_coded && cabac.decode_decision(context::abs_mvd_greater1_flag);
    const auto component = [this](bool coded, bool large) {
        if (!coded) return int16_t{0};
        const uint32_t magnitude = large ? cabac.decode_exp_golomb(1) + 2 : 1;
        return int16_t(cabac.decode_bypass() ? -magnitude : magnitude);
    };
    const int16_t x = component(x_coded, x_large);
    return {x, component(y_coded, y_large)};
}

} // namespace dec_hevc_core
