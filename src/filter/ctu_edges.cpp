#include "filter/ctu_edges.hpp"

#include "core/block_scans.hpp"
#include "core/chroma_qp.hpp"

#include <algorithm>
#include <cstdlib>

namespace hevc::decoder::Filter {

using dec_hevc_core::chroma_qp;
using dec_hevc_core::cu_record;
using dec_hevc_core::mv_field;
using dec_hevc_core::z_index;

namespace {

// Table 8-12, continued on both sides, so that no index has to be clipped: any QP of 8 bits, offsets of the
// picture and of the slice from -12 to 12, and 2 for strength 2.
constexpr int lowest_index = -128 - 24, highest_index = 127 + 24 + 2;
struct threshold_tables {
    std::array<uint8_t, highest_index - lowest_index + 1> beta, tc;
};
constexpr threshold_tables thresholds = [] {
    constexpr uint8_t tc[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                              1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                              4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};
    threshold_tables t{};
    for (int q = lowest_index; q <= highest_index; ++q) {
        const int beta = std::min(q, 51);
        t.beta[q - lowest_index] = static_cast<uint8_t>(beta < 16   ? 0
                                                        : beta < 29 ? beta - 10
                                                                    : 2 * beta - 38);
        t.tc[q - lowest_index] = tc[std::clamp(q, 0, 53)];
    }
    return t;
}();

// Do two places move alike, so that no edge shows between them (8.7.2.4)?
bool same_motion(const mv_field& p, const filter_slice& p_slice, const mv_field& q,
                 const filter_slice& q_slice) {
    if (&p_slice == &q_slice && p == q) return true;
    const auto picture = [](const filter_slice& slice, const mv_field& motion, int list) {
        const int index = motion.ref_idx[list];
        return index < 0 ? -1 : slice.references[list][index];
    };
    const auto close = [&](int p_list, int q_list) {
        return picture(p_slice, p, p_list) == picture(q_slice, q, q_list) &&
               std::abs(p.x[p_list] - q.x[q_list]) < 4 && std::abs(p.y[p_list] - q.y[q_list]) < 4;
    };
    return (close(0, 0) && close(1, 1)) || (close(0, 1) && close(1, 0));
}

} // namespace

edge_finder::edge_finder(const filter_picture& picture) : picture_(&picture) {
    const unsigned ctb = 1u << picture.ctb_log2, motion_log2 = picture.min_cb_log2 - 1u;
    last_step_ = static_cast<int>(ctb / 8 - 1);
    const auto index = [&](unsigned x, unsigned y) -> place_index {
        const unsigned motion_row = y >> motion_log2 << (picture.ctb_log2 - motion_log2);
        return {static_cast<uint16_t>(z_index(x >> picture.min_tb_log2, y >> picture.min_tb_log2)),
                static_cast<uint16_t>(z_index(x >> picture.min_cb_log2, y >> picture.min_cb_log2)),
                static_cast<uint16_t>(motion_row + (x >> motion_log2))};
    };
    for (unsigned k = 0; k < ctb / 4; ++k) {
        at_[0][k] = index(4 * k, 0);
        at_[1][k] = index(0, 4 * k);
    }
}

void edge_finder::find(const ctu_surroundings& around, bool finishing, ctu_edges& edges) const {
    for (auto& direction : edges.luma)
        for (auto& edge : direction) edge.active = 0;
    for (auto& direction : edges.chroma)
        for (auto& edge : direction) edge.active = 0;

    const int ctb = 1 << picture_->ctb_log2;
    const int columns = std::min(ctb, picture_->planes[0].width - around.column * ctb) / 8,
              rows = std::min(ctb, picture_->planes[0].height - around.row * ctb) / 8;
    for (int span = !around.has_above; span <= rows; ++span)
        find_across<vertical_edges>(around, span, span == rows && !around.bottom_end, columns, finishing,
                                    edges);
    for (int span = !around.has_left; span <= columns; ++span)
        find_across<horizontal_edges>(around, span, span == columns && !around.right_end, rows, finishing,
                                      edges);
}

// The same span of all edges in a direction. They lie in a row of 8x8 blocks, or a column, that the search
// follows from transform block to transform block.
template <edge_direction Direction>
void edge_finder::find_across(const ctu_surroundings& around, int span, bool only_first_half, int steps,
                              bool finishing, ctu_edges& edges) const {
    constexpr bool vertical = Direction == vertical_edges;
    const unsigned own = vertical ? slot_of(true, span > 0) : slot_of(span > 0, true),
                   before = vertical ? slot_of(false, span > 0) : slot_of(span > 0, false);
    const filter_slice &slice = *around.slice[own], &slice_before = *around.slice[before];
    if (!slice.deblocking) return;

    // Sets of the span's two segments: those that are due between the CTBs, and inside.
    unsigned due_between = span == 0 ? 2 : only_first_half ? 1 : 3, due_inside = due_between;
    if (around.foreign()) {
        const unsigned near = span == 0 ? 2 : span == 1 ? 1 : 0; // to the CTUs before the first span
        const unsigned inside_waits = (vertical ? around.foreign_above : around.foreign_left) ? near : 0;
        const unsigned between_waits = inside_waits | (around.foreign_above_left ? near : 0) |
                                       ((vertical ? around.foreign_left : around.foreign_above) ? 3 : 0);
        due_inside &= finishing ? inside_waits : ~inside_waits;
        due_between &= finishing ? between_waits : ~between_waits;
    }
    if (!(vertical ? around.has_left : around.has_above) ||
        (&slice != &slice_before && !picture_->may_cross(around.ctu[before], around.ctu[own])))
        due_between = 0;
    if (due_inside == 0) steps = due_between == 0 ? 0 : 1;

    const auto& along = at_[Direction];
    const int last = 2 * last_step_ + 1; // index of a CTB's last segment
    const place_index across = at_[!Direction][(2 * span - 2) & last],
                      second = at_[!Direction][(2 * span - 1) & last];
    const int second_block = second.block - across.block, second_motion = second.motion - across.motion;
    const auto place_in = [&](unsigned slot, int segment) -> place {
        const auto& data = around.data[slot];
        const place_index& at = along[segment];
        return {data.blocks + across.block + at.block, data.units + across.unit + at.unit,
                data.motion + across.motion + at.motion};
    };
    const uint8_t* const beta_of = thresholds.beta.data() - lowest_index + slice.beta_offset;
    const uint8_t* const tc_of = thresholds.tc.data() - lowest_index + slice.tc_offset;

    for (int step = 0, next; step < steps; step = next) {
        const place q = place_in(own, 2 * step);
        const int inside_block = last_step_ >> q.block->depth;
        next = (step | inside_block) + 1;
        // A border between prediction blocks may come first.
        if (const int split = vertical ? q.unit->split_x : q.unit->split_y; split != 0 && split % 8 == 0)
            if (const int border = (step & ~(last_step_ >> q.unit->depth)) + split / 8; border > step)
                next = std::min(next, border);
        const unsigned due = step == 0 ? due_between : due_inside;
        if (due == 0) continue;

        const place p = step == 0 ? place_in(before, last) : place_in(own, 2 * step - 1);
        unsigned active = due;
        const bool intra = (p.unit->flags | q.unit->flags) & cu_record::intra;
        if (!intra) {
            unsigned strong = 0;            // segments of strength 1
            if ((step & inside_block) == 0) // an edge of transform blocks
                strong = ((p.block->coded | q.block->coded) & 1) |
                         (p.block[second_block].coded | q.block[second_block].coded) << 1;
            const filter_slice& p_slice = step == 0 ? slice_before : slice;
            if (!(strong & 1) && !same_motion(*p.motion, p_slice, *q.motion, slice)) strong |= 1;
            if (!(strong & 2) &&
                !same_motion(p.motion[second_motion], p_slice, q.motion[second_motion], slice))
                strong |= 2;
            active &= strong;
            if (active == 0) continue;
        }

        // Both segments lie between the same coding units: they differ in nothing else.
        const int qp = (p.block->qp + q.block->qp + 1) >> 1;
        const auto limit = [](const place& side, uint8_t tc) {
            return side.block->filter_exempt ? uint8_t{0} : tc;
        };
        const uint8_t beta = beta_of[qp], tc = tc_of[qp + 2 * intra];
        if (beta != 0 && tc != 0) {
            auto& edge = edges.luma[Direction][step];
            edge.active |= active << 2 * span;
            edge.segment[2 * span] = edge.segment[2 * span + 1] = {beta, tc, limit(p, tc), limit(q, tc)};
        }
        // A segment of chroma goes with the half that lies at a crossing of chroma's edges, and waits like
        // it.
        if (intra && step % 2 == 0 && active & (span % 2 == 0 ? 2 : 1)) {
            auto& edge = edges.chroma[Direction][step / 2];
            edge.active |= 1u << span;
            const int offsets[] = {picture_->cb_qp_offset, picture_->cr_qp_offset};
            for (int c = 0; c < 2; ++c) {
                const uint8_t chroma_tc = tc_of[chroma_qp(qp + offsets[c]) + 2];
                edge.segment[c][span] = {limit(p, chroma_tc), limit(q, chroma_tc)};
            }
        }
    }
}

} // namespace hevc::decoder::Filter
