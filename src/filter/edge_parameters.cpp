#include "filter/edge_parameters.hpp"

#include "core/block_scans.hpp"
#include "core/chroma_qp.hpp"
#include "filter/deblock_kernels.hpp"

#include <algorithm>
#include <cstdlib>

namespace hevc::decoder::Filter {

using dec_hevc_core::block_info;
using dec_hevc_core::chroma_qp;
using dec_hevc_core::cu_record;
using dec_hevc_core::mv_field;
using dec_hevc_core::z_index;

namespace {

// Table 8-12
constexpr std::array<uint8_t, 52> beta_table{
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
    16, 17, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
constexpr std::array<uint8_t, 54> tc_table{0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                                           1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                                           4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

bool close(const mv_field& a, int list_a, const mv_field& b, int list_b) {
    return std::abs(a.x[list_a] - b.x[list_b]) < 4 && std::abs(a.y[list_a] - b.y[list_b]) < 4;
}

} // namespace

inline int edge_parameters::quadrant::reference(int list) const {
    const int index = motion->ref_idx[list];
    return index < 0 ? -1 : slice->references[list][index];
}

edge_parameters::edge_parameters(const filter_picture& picture) : picture_(&picture) {
    const unsigned ctb = 1u << picture.ctb_log2, motion_log2 = picture.min_cb_log2 - 1u;
    step_mask_ = static_cast<int>(ctb / 8 - 1);
    const auto place = [&](unsigned x, unsigned y) -> grid_place {
        const unsigned motion_row = y >> motion_log2 << (picture.ctb_log2 - motion_log2);
        return {static_cast<uint16_t>(z_index(x >> picture.min_tb_log2, y >> picture.min_tb_log2)),
                static_cast<uint16_t>(z_index(x >> picture.min_cb_log2, y >> picture.min_cb_log2)),
                static_cast<uint16_t>(motion_row + (x >> motion_log2))};
    };
    for (unsigned step = 0; step <= ctb / 8; ++step)
        for (unsigned after = 0; after < 2; ++after) {
            const unsigned at = (8 * step + after - 1) & (ctb - 1);
            columns_[step][after] = place(at, 0);
            rows_[step][after] = place(0, at);
        }
}

// Boundary strength of an edge between p and q, which has the samples after it (8.7.2.4).
unsigned edge_parameters::boundary_strength(const quadrant& p, const quadrant& q, bool transform_edge) {
    if ((p.unit->flags | q.unit->flags) & cu_record::intra) return 2;
    if (transform_edge && (p.block->coded | q.block->coded) & 1) return 1;

    const mv_field &a = *p.motion, &b = *q.motion;
    if (a == b && p.slice == q.slice) return 0;
    const int p0 = p.reference(0), p1 = p.reference(1), q0 = q.reference(0), q1 = q.reference(1);
    const bool straight = p0 == q0 && p1 == q1, crossed = p0 == q1 && p1 == q0;
    const bool same = (straight && close(a, 0, b, 0) && close(a, 1, b, 1)) ||
                      (crossed && close(a, 0, b, 1) && close(a, 1, b, 0));
    return same ? 0 : 1;
}

void edge_parameters::set_thresholds(arm_parameters& arm, const quadrant& p, const quadrant& q,
                                     unsigned strength) const {
    const int qp = (p.block->qp + q.block->qp + 1) >> 1;
    const int tc_offset = q.slice->tc_offset + 2 * (strength == 2);
    const auto tc = [&](int q) { return tc_table[std::clamp(q + tc_offset, 0, 53)]; };
    arm.beta = beta_table[std::clamp(qp + q.slice->beta_offset, 0, 51)];
    arm.tc = tc(qp);
    if (arm.chroma) {
        arm.chroma_tc[0] = tc(chroma_qp(qp + picture_->cb_qp_offset));
        arm.chroma_tc[1] = tc(chroma_qp(qp + picture_->cr_qp_offset));
    }
}

edge_parameters::grid_row::grid_row(const edge_parameters& edges, const ctu_surroundings& around, int row)
    : edges_(edges), row_(row) {
    for (unsigned below = 0; below < 2; ++below)
        for (unsigned own = 0; own < 2; ++own) {
            const unsigned slot = slot_of(own, row != 0 || below);
            const dec_hevc_core::ctu_data_record& data = around.data[slot];
            const grid_place& place = edges.rows_[row][below];
            bases_[below][own] = {data.blocks + place.block, data.units + place.unit,
                                  data.motion + place.motion, around.slice[slot]};
        }
}

edge_arms edge_parameters::grid_row::find(int column, edge_arms arms,
                                          std::array<arm_parameters, 4>& parameters) const {
    const auto quadrant_at = [&](unsigned below, unsigned after) -> quadrant {
        const quadrant& base = bases_[below][column != 0 || after];
        const grid_place& place = edges_.columns_[column][after];
        return {base.block + place.block, base.unit + place.unit, base.motion + place.motion, base.slice};
    };
    const quadrant up_left = quadrant_at(0, 0), up_right = quadrant_at(0, 1), down_left = quadrant_at(1, 0),
                   down_right = quadrant_at(1, 1);

    const bool on_chroma_grid = ((column | row_) & 1) == 0;
    unsigned found = 0;
    // step: the edge's place in q's CTB; split: that of a prediction block's border in q's coding unit.
    const auto examine = [&](edge_arm arm, const quadrant& p, const quadrant& q, int step, int split) {
        const bool transform_edge = (edges_.step_mask_ >> q.block->depth & step) == 0;
        if (!(arms >> arm & 1) ||
            (!transform_edge && (split == 0 || split != 8 * (edges_.step_mask_ >> q.unit->depth & step))))
            return;
        const unsigned strength = boundary_strength(p, q, transform_edge);
        const int sides = (p.block->filter_exempt ? 0 : p_side) | (q.block->filter_exempt ? 0 : q_side);
        if (strength == 0 || sides == 0) return;
        found |= 1u << arm;
        parameters[arm].sides = static_cast<uint8_t>(sides);
        parameters[arm].chroma = on_chroma_grid && strength == 2;
        edges_.set_thresholds(parameters[arm], p, q, strength);
    };
    examine(up_arm, up_left, up_right, column, up_right.unit->split_x);
    examine(down_arm, down_left, down_right, column, down_right.unit->split_x);
    examine(left_arm, up_left, down_left, row_, down_left.unit->split_y);
    examine(right_arm, up_right, down_right, row_, down_right.unit->split_y);
    return static_cast<edge_arms>(found);
}

} // namespace hevc::decoder::Filter
