#include "ctu/entropy.hpp"
#include "syntax/scan_order.hpp"

#include <algorithm>

namespace dec_hevc_core {

struct entropy_c::transform_node {
    unsigned block, log2_size;         // first minimum transform block, in z-scan order
    unsigned depth = 0, max_depth = 0; // trafoDepth, MaxTrafoDepth
    unsigned part = 0;                 // the prediction block whose luma mode holds
    // cbf_cb and cbf_cr, as in block_info::coded. The root codes its own, as if a parent had them.
    unsigned chroma_coded = block_info::cbf_cb | block_info::cbf_cr;
    bool last_of_four = false;
};

void entropy_c::decode_transform_tree(const coding_unit& cu) {
    transform_node root{cu.block, cu.log2_size};
    const unsigned mode = cu.record.part_mode();
    if (cu.record.is(cu_record::intra)) {
        root.max_depth = sps_->max_transform_hierarchy_depth_intra + (mode == part_NxN);
    } else {
        const bool merged =
            mode == part_2Nx2N && cu.record.merged(0); // else the unit would have been skipped
        if (!merged && !cabac.decode_decision(context::rqt_root_cbf)) return mark_uncoded(cu);
        root.max_depth = sps_->max_transform_hierarchy_depth_inter;
    }
    const int qp = qp_;
    decode_transform_node(cu, root);
    // Blocks without levels may have come before cu_qp_delta.
    if (qp_ != qp)
        std::for_each_n(ctu_->data.blocks + cu.block, cu.block_count,
                        [this](block_info& info) { info.qp = int8_t(qp_); });
}

// 7.3.8.8
void entropy_c::decode_transform_node(const coding_unit& cu, const transform_node& node) {
    const bool intra = cu.record.is(cu_record::intra), cut = cu.record.part_mode() != part_2Nx2N;
    bool split;
    if (node.log2_size > sps_->MaxTbLog2SizeY)
        split = true;
    else if (node.depth == 0 && cut && (intra || sps_->max_transform_hierarchy_depth_inter == 0))
        split = true; // IntraSplitFlag, interSplitFlag
    else if (node.log2_size <= sps_->MinTbLog2SizeY || node.depth >= node.max_depth)
        split = false;
    else
        split = cabac.decode_decision(context::split_transform_flag + 5 - node.log2_size);

    unsigned chroma_coded = node.chroma_coded;
    if (node.log2_size > 2)
        for (const unsigned cbf : {block_info::cbf_cb, block_info::cbf_cr})
            if (chroma_coded & cbf && !cabac.decode_decision(context::cbf_chroma + node.depth))
                chroma_coded &= ~cbf;

    if (split) {
        transform_node child = node;
        --child.log2_size;
        ++child.depth;
        child.chroma_coded = chroma_coded;
        for (unsigned k = 0; k < 4; ++k) {
            if (intra && cut && node.depth == 0) child.part = k;
            child.last_of_four = k == 3;
            decode_transform_node(cu, child);
            child.block += 1u << 2 * (child.log2_size - sps_->MinTbLog2SizeY);
        }
        return;
    }

    const bool luma_coded = (!intra && node.depth == 0 && !chroma_coded) ||
                            cabac.decode_decision(context::cbf_luma + (node.depth == 0));
    transform_node leaf = node;
    leaf.chroma_coded = chroma_coded;
    decode_transform_unit(cu, leaf, luma_coded);
}

// 7.3.8.10
void entropy_c::decode_transform_unit(const coding_unit& cu, const transform_node& node, bool luma_coded) {
    const unsigned coded = node.chroma_coded | (luma_coded ? block_info::cbf_luma : 0);
    if (coded && pps_->cu_qp_delta_enabled_flag && !qp_delta_coded_) decode_cu_qp_delta();

    block_info* const blocks = ctu_->data.blocks + node.block;
    const block_info info{uint8_t(sps_->CtbLog2SizeY - node.log2_size), uint8_t(coded), cu.filter_exempt,
                          int8_t(qp_)};
    fill_records(blocks, size_t{1} << 2 * (node.log2_size - sps_->MinTbLog2SizeY), info);
    if (!coded) return;

    constexpr unsigned diagonal = scan_diagonal;
    const bool directed = cu.record.is(cu_record::intra) && node.log2_size <= 3;
    const unsigned start = coeff_buffers::luma_position(node.block, sps_->log2_samples_in_min_tb);
    if (luma_coded)
        decode_residual(cu, 0, start, node.log2_size, directed ? cu.record.luma_scan(node.part) : diagonal,
                        *blocks);

    // Four 4x4 luma blocks share one of each chroma component. It follows the last and is kept with the
    // first, three blocks of 16 levels before.
    const bool small = node.log2_size == 2;
    if (small && !node.last_of_four) return;
    for (unsigned component : {1, 2})
        if (node.chroma_coded >> component & 1)
            decode_residual(cu, component, (small ? start - 3 * 16 : start) / 4,
                            small ? 2 : node.log2_size - 1, directed ? cu.record.chroma_scan() : diagonal,
                            small ? blocks[-3] : *blocks);
}

} // namespace dec_hevc_core
