#include "filter/ctu_edges.hpp"

#include "syntax/block_scans.hpp"
#include "syntax/chroma_qp.hpp"

#include <algorithm>
#include <cstdlib>

namespace hevc::decoder::Filter {

using dec_hevc_core::block_info;
using dec_hevc_core::chroma_qp;
using dec_hevc_core::cu_record;
using dec_hevc_core::mv_field;
using dec_hevc_core::z_index;

namespace {

// Table 8-12, continued on both sides, so that no index has to be clipped: any QP of 8 bits, offsets of the
// picture and of the slice from -12 to 12, and 2 for strength 2.
constexpr int lowest_index = -128 - 24, highest_index = 127 + 24 + 2;
struct threshold_tables {
    std::array<uint8_t, highest_index - lowest_index + 1> beta;
    std::array<luma_segment, highest_index - lowest_index + 1> tc; // for both sides, without beta
};
constexpr threshold_tables thresholds = [] {
    constexpr uint8_t tc[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                              1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                              4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};
    threshold_tables t{};
    for (int q = lowest_index; q <= highest_index; ++q) {
        const int beta = std::min(q, 51);
        t.beta[q - lowest_index] = uint8_t(beta < 16 ? 0 : beta < 29 ? beta - 10 : 2 * beta - 38);
        const uint8_t limit = tc[std::clamp(q, 0, 53)];
        t.tc[q - lowest_index] = {0, limit, limit, limit};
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
    last_step_ = int(ctb / 8 - 1);
    const auto index = [&](unsigned x, unsigned y) -> place_index {
        const unsigned motion_row = y >> motion_log2 << (picture.ctb_log2 - motion_log2);
        return {uint16_t(z_index(x >> picture.min_tb_log2, y >> picture.min_tb_log2)),
                uint16_t(z_index(x >> picture.min_cb_log2, y >> picture.min_cb_log2)),
                uint16_t(motion_row + (x >> motion_log2))};
    };
    for (unsigned k = 0; k < ctb / 4; ++k) {
        at_[0][k] = index(4 * k, 0);
        at_[1][k] = index(0, 4 * k);
    }
}

// The search through one CTU.
class edge_finder::search {
public:
    search(const edge_finder& finder, const ctu_surroundings& around, bool finishing, ctu_edges& edges)
        : picture_(*finder.picture_),
          at_(finder.at_),
          last_step_(finder.last_step_),
          around_(around),
          finishing_(finishing),
          edges_(edges) {
        const int ctb = 1 << picture_.ctb_log2;
        columns_ = std::min(ctb, picture_.planes[0].width - around.column * ctb) / 8;
        rows_ = std::min(ctb, picture_.planes[0].height - around.row * ctb) / 8;
        find_due<vertical_edges>(rows_, around.bottom_end);
        find_due<horizontal_edges>(columns_, around.right_end);
    }

    // Every transform block has an edge on its left and above it. Of the CTBs before, only the last row or
    // column of blocks counts.
    void run() {
        const unsigned steps_log2 = picture_.ctb_log2 - 3u;
        const uint8_t* const raster = dec_hevc_core::z_to_raster(steps_log2);
        for (int z = 0; z < 1 << 2 * steps_log2;) {
            const int column = raster[z] & last_step_, row = raster[z] >> steps_log2;
            if (column >= columns_ || row >= rows_) {
                ++z;
                continue;
            }
            const place q = place_in(own_ctu, 2 * column, 2 * row);
            const int inside = last_step_ >> q.block->depth;
            z += (inside + 1) * (inside + 1);
            if (finishing_ && column > 0 && row > 0) continue; // nothing waited
            find_around_block<vertical_edges>(own_ctu, q, column, row + 1, row + 1 + inside);
            find_around_block<horizontal_edges>(own_ctu, q, row, column + 1, column + 1 + inside);
        }
        if (due_[vertical_edges][0].any())
            for (int column = 0; column < columns_;) {
                const place q = place_in(above_ctu, 2 * column, 2 * last_step_);
                find_around_block<vertical_edges>(above_ctu, q, column, 0, 0);
                column += (last_step_ >> q.block->depth) + 1;
            }
        if (due_[horizontal_edges][0].any())
            for (int row = 0; row < rows_;) {
                const place q = place_in(left_ctu, 2 * last_step_, 2 * row);
                find_around_block<horizontal_edges>(left_ctu, q, row, 0, 0);
                row += (last_step_ >> q.block->depth) + 1;
            }
    }

private:
    // The two segments of a span, as sets, that are to be filtered now: in the edge between two CTBs, and in
    // others.
    struct due_segments {
        uint8_t between, inside;
        bool any() const { return between | inside; }
    };

    template <edge_direction Direction> void find_due(int last_span, bool complete) {
        constexpr bool vertical = Direction == vertical_edges;
        auto& due = due_[Direction];
        for (int span = 0; span <= last_span; ++span) due[span] = {3, 3};
        due[0] = {2, 2};
        if (!(vertical ? around_.has_above : around_.has_left)) due[0] = {0, 0};
        if (!complete) due[last_span] = {1, 1};
        if (!around_.foreign()) return;
        for (int span = 0; span <= last_span; ++span) {
            const unsigned near = span == 0 ? 2 : span == 1 ? 1 : 0; // to the CTUs before
            const unsigned inside_waits =
                (vertical ? around_.foreign_above : around_.foreign_left) ? near : 0;
            const unsigned between_waits =
                inside_waits | (around_.foreign_above_left ? near : 0) |
                ((vertical ? around_.foreign_left : around_.foreign_above) ? 3 : 0);
            due[span].inside &= uint8_t(finishing_ ? inside_waits : ~inside_waits);
            due[span].between &= uint8_t(finishing_ ? between_waits : ~between_waits);
        }
    }

    // What lies at a place, in units of 4 samples from the CTB's upper left.
    struct place {
        const dec_hevc_core::block_info* block;
        const cu_record* unit;
    };
    place place_in(unsigned slot, int x, int y) const {
        const auto& data = around_.data[slot];
        return {data.blocks + at_[0][x].block + at_[1][y].block,
                data.units + at_[0][x].unit + at_[1][y].unit};
    }

    // The edge where a transform block begins, and the border between prediction blocks inside, if there is
    // one.
    template <edge_direction Direction>
    void find_around_block(unsigned slot, const place& q, int step, int first_span, int last_span) {
        find_in_edge<Direction, true>(slot, q, step, first_span, last_span);
        const int split = Direction == vertical_edges ? q.unit->split_x : q.unit->split_y;
        if (split == 0 || split % 8 != 0) return;
        const int border = (step & ~(last_step_ >> q.unit->depth)) + split / 8;
        if (border > step && border <= (step | last_step_ >> q.block->depth))
            find_in_edge<Direction, false>(slot, q, border, first_span, last_span);
    }

    template <edge_direction Direction, bool TransformEdge>
    void find_in_edge(unsigned slot, const place& q, int step, int first_span, int last_span) {
        const int last = 2 * last_step_ + 1; // index of a CTB's last segment
        edge_sides sides{slot, slot, &at_[Direction][2 * step],
                         &at_[Direction][step > 0 ? 2 * step - 1 : last]};
        const filter_slice& slice = *around_.slice[slot];
        if (!slice.deblocking) return;
        if (step == 0) {
            if (!(Direction == vertical_edges ? around_.has_left : around_.has_above)) return;
            sides.p_slot -= Direction == vertical_edges ? slot_of(true, false) : slot_of(false, true);
            if (&slice != around_.slice[sides.p_slot] &&
                !picture_.may_cross(around_.ctu[sides.p_slot], around_.ctu[slot]))
                return;
        }
        const uint8_t* const beta_of = thresholds.beta.data() - lowest_index + slice.beta_offset;
        const luma_segment* const tc_of = thresholds.tc.data() - lowest_index + slice.tc_offset;
        const block_info* const p_blocks = around_.data[sides.p_slot].blocks + sides.at_p->block;
        const cu_record* const p_units = around_.data[sides.p_slot].units + sides.at_p->unit;

        auto& luma = edges_.luma[Direction][step];
        const place_index* across = &at_[!Direction][(2 * first_span - 2) & last];
        // Only blocks of 4x4 samples differ inside a span, and then the edge has no other span.
        const block_info* const q_blocks = around_.data[slot].blocks + sides.at_q->block;
        const auto coded_segments = [](const block_info& first, const block_info& second) {
            return unsigned{first.is_coded(0)} | unsigned{second.is_coded(0)} << 1;
        };
        const unsigned q_coded =
            TransformEdge ? coded_segments(q_blocks[across[0].block], q_blocks[across[1].block]) : 0;
        const unsigned q_intra = q.unit->flags & cu_record::intra;
        for (int span = first_span; span <= last_span; ++span, across += 2) {
            unsigned active = step > 0 ? due_[Direction][span].inside : due_[Direction][span].between;
            if (active == 0) continue;
            const block_info& p = p_blocks[across[0].block];
            const bool intra = q_intra | (p_units[across[0].unit].flags & cu_record::intra);
            if (!intra && active & ~q_coded) {
                unsigned shown = q_coded;
                if (TransformEdge) shown |= coded_segments(p, p_blocks[across[1].block]);
                if (active & ~shown) shown |= find_motion(sides, across, active & ~shown);
                active &= shown;
                if (active == 0) continue;
            }

            // Both segments lie between the same coding units: they differ in nothing else.
            const int qp = (p.qp + q.block->qp + 1) >> 1;
            luma_segment* const segment = &luma.segment[2 * span];
            segment[0] = segment[1] = tc_of[qp + 2 * intra];
            segment[0].beta = segment[1].beta = beta_of[qp];
            if (p.filter_exempt | q.block->filter_exempt) {
                if (p.filter_exempt) segment[0].tc_p = segment[1].tc_p = 0;
                if (q.block->filter_exempt) segment[0].tc_q = segment[1].tc_q = 0;
            }
            luma.active |= active << 2 * span;

            // A segment of chroma goes with the half that lies at a crossing of chroma's edges, and waits
            // like it.
            if (intra && step % 2 == 0 && active & (span % 2 == 0 ? 2 : 1))
                add_chroma(edges_.chroma[Direction][step / 2], span, tc_of + 2, qp, p, *q.block);
        }
    }

    // The two CTBs that an edge lies between, and its place in each.
    struct edge_sides {
        unsigned slot, p_slot;
        const place_index *at_q, *at_p;
    };

    // These two are called less often than the loop above turns: inside of it, they would take its registers.

    // Those segments between whose sides the motion changes.
    [[gnu::noinline]] unsigned find_motion(const edge_sides& sides, const place_index* across,
                                           unsigned segments) const {
        const mv_field* const p = around_.data[sides.p_slot].motion + sides.at_p->motion;
        const mv_field* const q = around_.data[sides.slot].motion + sides.at_q->motion;
        unsigned found = 0;
        for (unsigned k = 0; k < 2; ++k)
            if (const uint16_t at = across[k].motion; segments >> k & 1)
                found |= unsigned{!same_motion(p[at], *around_.slice[sides.p_slot], q[at],
                                               *around_.slice[sides.slot])}
                         << k;
        return found;
    }
    [[gnu::noinline]] void add_chroma(ctu_edges::chroma_edge& edge, int span, const luma_segment* tc_of,
                                      int qp, const block_info& p, const block_info& q) const {
        const int offsets[] = {picture_.cb_qp_offset, picture_.cr_qp_offset};
        for (int c = 0; c < 2; ++c) {
            const uint8_t tc = tc_of[chroma_qp(qp + offsets[c])].tc;
            edge.segment[c][span] = {p.filter_exempt ? uint8_t{0} : tc, q.filter_exempt ? uint8_t{0} : tc};
        }
        edge.active |= 1u << span;
    }

    const filter_picture& picture_;
    const std::array<std::array<place_index, 16>, 2>& at_;
    const int last_step_;
    const ctu_surroundings& around_;
    const bool finishing_;
    ctu_edges& edges_;
    int columns_, rows_;
    std::array<std::array<due_segments, ctu_edges::spans>, edge_directions> due_;
};

void edge_finder::find(const ctu_surroundings& around, bool finishing, ctu_edges& edges) const {
    for (auto& direction : edges.luma)
        for (auto& edge : direction) edge.active = 0;
    for (auto& direction : edges.chroma)
        for (auto& edge : direction) edge.active = 0;
    search(*this, around, finishing, edges).run();
}

} // namespace hevc::decoder::Filter
