#include "filter/edge_parameters.hpp"

#include "filter/deblock_kernels.hpp"

#include <algorithm>
#include <cstdlib>

namespace hevc::decoder::Filter {

using dec_hevc_core::block_info;
using dec_hevc_core::cu_record;
using dec_hevc_core::mv_field;

namespace {

// Table 8-12
constexpr std::array<uint8_t, 52> beta_table{
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
    16, 17, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
constexpr std::array<uint8_t, 54> tc_table{0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                                           1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                                           4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

// Table 8-10, from qPi 30 on
constexpr std::array<uint8_t, 14> chroma_qp_table{29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};

constexpr int chroma_qp(int qpi) { return qpi < 30 ? qpi : qpi < 44 ? chroma_qp_table[qpi - 30] : qpi - 6; }

bool close(const mv_field& a, int list_a, const mv_field& b, int list_b) {
    return std::abs(a.x[list_a] - b.x[list_b]) < 4 && std::abs(a.y[list_a] - b.y[list_b]) < 4;
}

} // namespace

struct edge_parameters::quadrant {
    const block_info* block;
    const cu_record* unit;
    const mv_field* motion;
    const filter_slice* slice;

    int reference(int list) const {
        const int index = motion->ref_idx[list];
        return index < 0 ? -1 : slice->references[list][index];
    }
};

edge_parameters::edge_parameters(const filter_picture& picture) : picture_(&picture) {
    const unsigned ctb = 1u << picture.ctb_log2, motion_log2 = picture.min_cb_log2 - 1u;
    step_mask_ = static_cast<uint8_t>(ctb / 8 - 1);
    motion_row_shift_ = static_cast<uint8_t>(picture.ctb_log2 - motion_log2);
    for (unsigned step = 0; step <= ctb / 8; ++step)
        for (unsigned after = 0; after < 2; ++after) {
            const unsigned x = (8 * step + after - 1) & (ctb - 1);
            places_[step][after] = {static_cast<uint8_t>(z_index(x >> picture.min_tb_log2)),
                                    static_cast<uint8_t>(z_index(x >> picture.min_cb_log2)),
                                    static_cast<uint8_t>(x >> motion_log2)};
        }
}

// Boundary strength of an edge whose samples after it belong to q; `step` is its place in q's CTB
// (8.7.2.3, 8.7.2.4).
unsigned edge_parameters::boundary_strength(const quadrant& p, const quadrant& q, bool vertical,
                                            int step) const {
    const bool intra = p.unit->is(cu_record::intra) || q.unit->is(cu_record::intra);
    const unsigned strength = intra ? 2 : 1;
    const bool coded = (p.block->coded | q.block->coded) & 1;
    const int in_unit = (step_mask_ >> q.unit->depth) & step; // 0: the edge is a border of q's coding unit
    if (in_unit == 0) {
        if (intra || coded) return strength;
    } else {
        const bool transform_edge = ((step_mask_ >> q.block->depth) & step) == 0;
        if (transform_edge && (intra || coded)) return strength;
        if (q.unit->is(cu_record::skipped)) return 0;
        const int split = vertical ? q.unit->split_x : q.unit->split_y;
        if (split != 8 * in_unit) return 0;
        if (intra) return 2;
    }

    const int p0 = p.reference(0), p1 = p.reference(1), q0 = q.reference(0), q1 = q.reference(1);
    const mv_field &a = *p.motion, &b = *q.motion;
    const bool straight = p0 == q0 && p1 == q1, crossed = p0 == q1 && p1 == q0;
    const bool same = (straight && close(a, 0, b, 0) && close(a, 1, b, 1)) ||
                      (crossed && close(a, 0, b, 1) && close(a, 1, b, 0));
    return same ? 0 : 1;
}

std::array<arm_parameters, 4> edge_parameters::at(const ctu_surroundings& around, int column, int row,
                                                  edge_arms which) const {
    // up left, up right, down left, down right
    std::array<quadrant, 4> q;
    for (unsigned k = 0; k < 4; ++k) {
        const grid_place &x = places_[column][k & 1], &y = places_[row][k >> 1];
        const unsigned slot = slot_of(column != 0 || (k & 1), row != 0 || (k >> 1));
        const dec_hevc_core::ctu_data_record& data = around.data[slot];
        q[k] = {data.blocks + (x.block | y.block << 1), data.units + (x.unit | y.unit << 1),
                data.motion + (x.motion | y.motion << motion_row_shift_), around.slice[slot]};
    }

    struct sides {
        uint8_t p, q;
    };
    static constexpr std::array<sides, 4> sides_of{{{0, 1}, {2, 3}, {0, 2}, {1, 3}}}; // by edge_arm

    std::array<arm_parameters, 4> result{};
    for (unsigned arm = 0; arm < 4; ++arm) {
        if (!(which >> arm & 1)) continue;
        const quadrant &before = q[sides_of[arm].p], &after = q[sides_of[arm].q];
        unsigned sides = p_side | q_side;
        if (picture_->exempt_blocks) {
            sides = (before.block->filter_exempt ? 0 : p_side) | (after.block->filter_exempt ? 0 : q_side);
            if (sides == 0) continue;
        }
        const bool vertical = arm == up_arm || arm == down_arm;
        const unsigned strength = boundary_strength(before, after, vertical, vertical ? column : row);
        if (strength == 0) continue;

        const int qp = (before.block->qp + after.block->qp + 1) >> 1;
        const int tc_offset = after.slice->tc_offset + 2 * (strength == 2);
        const auto tc = [&](int q) { return tc_table[std::clamp(q + tc_offset, 0, 53)]; };
        arm_parameters& r = result[arm];
        r.luma_sides = static_cast<uint8_t>(sides);
        r.beta = beta_table[std::clamp(qp + after.slice->beta_offset, 0, 51)];
        r.tc = tc(qp);
        if (strength == 2) {
            r.chroma_sides = r.luma_sides;
            r.chroma_tc[0] = tc(chroma_qp(qp + picture_->cb_qp_offset));
            r.chroma_tc[1] = tc(chroma_qp(qp + picture_->cr_qp_offset));
        }
    }
    return result;
}

} // namespace hevc::decoder::Filter
