// Syntax decoding of coding-tree units (7.3.8): from slice segment data to the records of a CTU.
#pragma once

#include "ctu/cabac.hpp"
#include "ctu/coeff_buffers.hpp"
#include "ctu/ctu_context.hpp"
#include "ctu/motion_prediction.hpp"
#include "hevcin_records.h"

#include <cstdint>

namespace dec_hevc_core {

class Segment;

// What one decoding task knows between CTUs: the arithmetic decoder, its slice segment and the QP predictor.
class entropy_c {
public:
    // The buffers get the levels of one CTU after the other.
    explicit entropy_c(coeff_buffers& levels) : levels_(levels) {}

    // The slice segment whose header and reference lists the next CTUs follow.
    void set_segment(const Segment& segment);
    // At the start of a slice, a tile or a wavefront row: qPY_PREV is SliceQpY (8.6.1).
    void reset_qp_predictor();

    // Fills the CTU's units, blocks, motion (P and B slices), SAO parameters and levels. Returns
    // end_of_slice_segment_flag; throws bitstream_error.
    bool decode_coding_tree_unit(const ctu_context& ctu);

    cabac_decoder cabac;

private:
    // A coding unit while it is parsed. Positions count luma samples inside the CTB.
    struct coding_unit {
        int x, y;
        unsigned log2_size, depth;
        unsigned unit, unit_count;   // minimum coding blocks in z-scan order
        unsigned block, block_count; // minimum transform blocks likewise
        unsigned skip_context;       // skipped units beside it
        uint8_t filter_exempt;
        cu_record record; // what all of its units will hold
    };
    struct transform_node;

    // coding_quadtree.cpp
    void decode_coding_quadtree(int x, int y, unsigned depth);
    void decode_coding_unit(coding_unit& cu);
    const cu_record* unit_at(int x, int y) const;
    part_mode decode_part_mode(const coding_unit& cu);
    void decode_pcm_samples(const coding_unit& cu);
    void mark_uncoded(const coding_unit& cu);

    // quantization.cpp
    void begin_quantization_group(int x, int y);
    void decode_cu_qp_delta();

    // intra_mode_syntax.cpp
    void decode_intra_modes(coding_unit& cu);
    unsigned intra_mode_at(int x, int y) const;

    // prediction_units.cpp
    prediction_block part(const coding_unit& cu, part_mode mode, unsigned index) const;
    void decode_prediction_units(coding_unit& cu, part_mode mode);
    mv_field decode_motion(const prediction_block& block, unsigned depth);
    unsigned decode_merge_idx();
    unsigned decode_ref_idx(unsigned active);
    motion_vector decode_mvd();

    // sao_syntax.cpp
    void decode_sao_syntax();
    void decode_sao_offsets(sao_params& sao, unsigned bit_depth);

    // transform_tree.cpp
    void decode_transform_tree(const coding_unit& cu);
    void decode_transform_node(const coding_unit& cu, const transform_node& node);
    void decode_transform_unit(const coding_unit& cu, const transform_node& node, bool luma_coded);

    // residual_coding.cpp: fills a block's levels and its flags in `info`.
    void decode_residual(const coding_unit& cu, unsigned component, unsigned start, unsigned log2_size,
                         unsigned scan, block_info& info);

    coeff_buffers& levels_;
    const ctu_context* ctu_ = nullptr;
    const sps_t* sps_ = nullptr;
    const pps_t* pps_ = nullptr;
    const slice_header_t* header_ = nullptr;
    motion_predictor motion_;

    int qp_ = 0;                  // QpY: of the coding unit decoded last, and of the current one
    bool qp_delta_coded_ = false; // IsCuQpDeltaCoded
};

} // namespace dec_hevc_core
