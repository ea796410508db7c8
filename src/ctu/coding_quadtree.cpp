#include "core/picture.hpp"
#include "ctu/entropy.hpp"
#include "platform/prefetch.hpp"
#include "syntax/bit_reader.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>

namespace dec_hevc_core {

void entropy_c::set_segment(const Segment& segment) {
    header_ = &segment.header;
    if (header_->slice_type != slice_i) motion_.begin_segment(segment);
}

void entropy_c::reset_qp_predictor() { qp_ = header_->SliceQpY; }

// 7.3.8.2
bool entropy_c::decode_coding_tree_unit(const ctu_context& ctu) {
    ctu_ = &ctu;
    sps_ = ctu.sps;
    pps_ = ctu.pps;
    levels_.clear();
    // The next record will be written soon, and lies behind this one.
    const auto record_size = ptrdiff_t(ctu.tree->layout.record_size());
    prefetch_rows_to_write(reinterpret_cast<uintptr_t>(ctu.data.units) + uintptr_t(record_size), record_size,
                           0, 1);
    if (header_->slice_type != slice_i) motion_.begin_ctu(ctu);
    if (header_->slice_sao_luma_flag || header_->slice_sao_chroma_flag)
        decode_sao_syntax();
    else
        *ctu.data.sao = {};
    decode_coding_quadtree(0, 0, 0);
    return cabac.decode_terminate();
}

// The unit at a place in this CTB, or just left of or above it. Null when that may not be used.
const cu_record* entropy_c::unit_at(int x, int y) const {
    const cu_record* units = x < 0 ? ctu_->left.units : y < 0 ? ctu_->above.units : ctu_->data.units;
    if (!units) return nullptr;
    const int inside = sps_->CtbSizeY - 1;
    return &units[unit_index(*sps_, x & inside, y & inside)];
}

// 7.3.8.4
void entropy_c::decode_coding_quadtree(int x, int y, unsigned depth) {
    const int size = sps_->CtbSizeY >> depth;
    const int right = sps_->pic_width_in_luma_samples - ctu_->luma_x;
    const int bottom = sps_->pic_height_in_luma_samples - ctu_->luma_y;
    const cu_record *left = unit_at(x - 1, y), *above = unit_at(x, y - 1);

    bool split = depth < sps_->log2_diff_max_min_luma_coding_block_size;
    if (split && x + size <= right && y + size <= bottom)
        split = cabac.decode_decision(context::split_cu_flag + (left && left->depth > depth) +
                                      (above && above->depth > depth));

    // A group starts with a node of its size, or with a larger coding unit.
    if (pps_->cu_qp_delta_enabled_flag &&
        (size == pps_->qp_group_size || (size > pps_->qp_group_size && !split)))
        begin_quantization_group(x, y);

    if (split) {
        const int half = size / 2;
        decode_coding_quadtree(x, y, depth + 1);
        if (x + half < right) decode_coding_quadtree(x + half, y, depth + 1);
        if (y + half < bottom) decode_coding_quadtree(x, y + half, depth + 1);
        if (x + half < right && y + half < bottom) decode_coding_quadtree(x + half, y + half, depth + 1);
        return;
    }

    coding_unit cu{};
    cu.x = x, cu.y = y;
    cu.log2_size = sps_->CtbLog2SizeY - depth;
    cu.depth = depth;
    cu.unit = unit_index(*sps_, x, y);
    cu.unit_count = sps_->min_cbs_in_ctb >> 2 * depth;
    cu.block = cu.unit << sps_->log2_min_tbs_in_min_cb;
    cu.block_count = cu.unit_count << sps_->log2_min_tbs_in_min_cb;
    cu.record.depth = uint8_t(depth);
    cu.skip_context = (left && left->is(cu_record::skipped)) + (above && above->is(cu_record::skipped));
    decode_coding_unit(cu);
    fill_records(ctu_->data.units + cu.unit, cu.unit_count, cu.record);
}

// 7.3.8.5
void entropy_c::decode_coding_unit(coding_unit& cu) {
    uint32_t& flags = cu.record.flags;
    const bool intra_slice = header_->slice_type == slice_i;
    const int size = 1 << cu.log2_size;

    if (pps_->transquant_bypass_enabled_flag && cabac.decode_decision(context::cu_transquant_bypass_flag))
        flags |= cu_record::transquant_bypass, cu.filter_exempt = 1;

    if (!intra_slice && cabac.decode_decision(context::cu_skip_flag + cu.skip_context)) {
        flags |= cu_record::skipped | 1u << cu_record::merge_shift;
        const prediction_block whole = part(cu, part_2Nx2N, 0);
        motion_.store(whole, motion_.merge(whole, decode_merge_idx()));
        return mark_uncoded(cu);
    }

    if (intra_slice || cabac.decode_decision(context::pred_mode_flag)) flags |= cu_record::intra;
    const bool intra = cu.record.is(cu_record::intra);
    const bool smallest = cu.log2_size == sps_->MinCbLog2SizeY;
    const part_mode mode = !intra || smallest ? decode_part_mode(cu) : part_2Nx2N;
    flags |= uint32_t{mode} << cu_record::part_mode_shift;

    if (!intra) {
        decode_prediction_units(cu, mode);
    } else {
        if (!intra_slice) motion_.store(cu.x, cu.y, size, size, no_motion);
        if (mode == part_2Nx2N && sps_->pcm_enabled_flag && size >= sps_->MinIpcmCbSizeY &&
            size <= sps_->MaxIpcmCbSizeY && cabac.decode_terminate()) {
            flags |= cu_record::pcm;
            cu.filter_exempt |= sps_->pcm_loop_filter_disabled_flag;
            decode_pcm_samples(cu);
            return mark_uncoded(cu);
        }
        decode_intra_modes(cu);
    }
    decode_transform_tree(cu);
}

part_mode entropy_c::decode_part_mode(const coding_unit& cu) {
    if (cabac.decode_decision(context::part_mode)) return part_2Nx2N;
    if (cu.record.is(cu_record::intra)) return part_NxN;

    const bool rows = cabac.decode_decision(context::part_mode + 1);
    const part_mode halves = rows ? part_2NxN : part_Nx2N;
    if (cu.log2_size == sps_->MinCbLog2SizeY) {
        // Four parts would be too small in an 8x8 block.
        const bool four = !rows && cu.log2_size > 3 && !cabac.decode_decision(context::part_mode + 2);
        return four ? part_NxN : halves;
    }
    if (!sps_->amp_enabled_flag || cabac.decode_decision(context::part_mode_amp)) return halves;
    return part_mode((rows ? part_2NxnU : part_nLx2N) + cabac.decode_bypass());
}

// 7.3.8.7
void entropy_c::decode_pcm_samples(const coding_unit& cu) {
    bit_reader reader(cabac.rest());
    const unsigned luma_start = coeff_buffers::luma_position(cu.block, sps_->log2_samples_in_min_tb);
    const unsigned luma_count = 1u << 2 * cu.log2_size;
    levels_.highest.fill(coeff_buffers::size - 1);
    for (unsigned c = 0; c < 3; ++c) {
        const unsigned coded_depth = c ? sps_->PcmBitDepthC : sps_->PcmBitDepthY;
        const unsigned shift = (c ? sps_->BitDepthC : sps_->BitDepthY) - coded_depth;
        int16_t* const first = levels_.level[c].data() + (c ? luma_start / 4 : luma_start);
        std::generate_n(first, c ? luma_count / 4 : luma_count,
                        [&] { return int16_t(reader.read_bits(coded_depth) << shift); });
    }
    reader.check_end();
    cabac.start(reader.rest());
}

// No transform tree: one block as large as the coding unit.
void entropy_c::mark_uncoded(const coding_unit& cu) {
    const block_info info{cu.record.depth, 0, cu.filter_exempt, int8_t(qp_)};
    fill_records(ctu_->data.blocks + cu.block, cu.block_count, info);
}

} // namespace dec_hevc_core
