// The body of CtuFilter, included by the files that instantiate it for one pair of sample types each.
#pragma once

#include "filter/ctu_filter.hpp"
#include "filter/sao/exempt_blocks.hpp"

#include <algorithm>

namespace hevc::decoder::Filter {

using dec_hevc_core::filter_lag;
using dec_hevc_core::sao_off;

// One plane's SAO in the walk of a CTU.
template <class Luma, class Chroma> template <class Sample> struct CtuFilter<Luma, Chroma>::plane_walk {
    const filter_picture& picture;
    const ctu_surroundings& around;
    unsigned component;
    delta_buffer<Sample>& deltas;

    using layout = dec_hevc_core::ctu_storage_layout;
    sao_delta<Sample>* line(const dec_hevc_core::ctu_data_record& ctu, layout::deferred which) const {
        return reinterpret_cast<sao_delta<Sample>*>(picture.layout->delta_line(ctu, component, which));
    }

    const sao_params& params_of(unsigned slot) const { return around.data[slot].sao->component[component]; }

    // No SAO in the CTBs that the walk touches, nor in those whose deltas may wait there: CTBs of a single
    // block pass them on.
    bool nothing_to_do() const {
        for (unsigned slot = 0; slot < 4; ++slot)
            if (params_of(slot).type != sao_off) return false;
        if (component == 0 || picture.ctb_log2 > 4) return true;
        for (int row = std::max(around.row - 2, 0); row <= around.row; ++row)
            for (int column = std::max(around.column - 2, 0); column <= around.column; ++column)
                if (picture.record(row * picture.columns + column).sao->component[component].type != sao_off)
                    return false;
        return true;
    }

    // The whole walk, where no border is near: what lies in one CTB is filtered in one go, and so are CTBs
    // side by side with the same parameters.
    void filter_ctbs(const sao_block_keys_of_ctu& keys) const {
        const walk_range& steps = keys.steps();
        if (nothing_to_do()) {
            // Nothing waits for this walk, and it leaves nothing to others.
            const auto clear = [&](layout::deferred which, int first, int last) {
                std::fill_n(line(around.data[own_ctu], which) + 8 * first, 8 * (last + 1 - first), 0);
            };
            clear(layout::last_column, steps.first_row, steps.last_row);
            clear(layout::last_row, steps.first_column, steps.last_column);
            return;
        }
        for (int row = steps.first_row, below; row <= steps.last_row; row = below) {
            below = keys.end_of_rows(row);
            const bool alike = params_of(slot_of(false, row != 0)) == params_of(slot_of(true, row != 0));
            for (int column = steps.first_column, right; column <= steps.last_column; column = right) {
                right = keys.end_of_columns(column == 0 && alike ? 1 : column);
                const sao_blocks blocks{column, row, right - column, below - row};
                filter(blocks, keys.of(blocks), false);
            }
        }
    }

    void filter(const sao_blocks& blocks, const sao_block_case& sao, bool exempt) const {
        static constexpr sao_params off{};
        const picture_plane& plane = picture.planes[component];
        const int ctb = 1 << picture.ctb_log2 >> (component != 0);
        const int x = 8 * blocks.column - 8, y = 8 * blocks.row - 8, px = around.column * ctb + x,
                  py = around.row * ctb + y;
        const unsigned owner = slot_of(blocks.column != 0, blocks.row != 0);

        sao_block_context<Sample> b;
        b.area = {reinterpret_cast<Sample*>(plane.origin) + py * plane.stride + px, plane.stride,
                  deltas.data() + (y + delta_margin) * delta_stride + x + delta_margin, delta_stride};
        b.params = exempt ? &off : &params_of(owner);
        b.x = x;
        b.y = y;
        b.width = std::min(8 * blocks.columns, plane.width - px);
        b.height = std::min(8 * blocks.rows, plane.height - py);
        b.ctb_size = ctb;
        b.depth = plane.depth;
        b.corner_flags = sao.corner_flags;

        // Nearly always the own one, which is at hand.
        const auto record_of = [&](uint32_t ctu) {
            return ctu == around.address ? around.data[own_ctu] : picture.record(ctu);
        };
        b.lines[above_pending] = line(around.data[above_ctu], layout::last_row);
        b.lines[left_pending] = line(around.data[left_ctu], layout::last_column);
        b.lines[above_left_pending] = line(around.data[owner], layout::last_row);
        b.lines[top_handover] = line(record_of(sao.below_from), layout::first_row);
        b.lines[left_handover] = line(record_of(sao.right_from), layout::first_column);
        b.lines[right_out] = line(around.data[own_ctu], layout::last_column);
        b.lines[bottom_out] = line(around.data[own_ctu], layout::last_row);
        sao_block_dispatch(sao.key, b);
    }
};

// Calls filter(blocks) for the parts of a walk that this pass is about. Where blocks may be exempt, each is a
// part of its own.
template <class Filter>
void for_each_part(const sao_block_keys_of_ctu& keys, filter_pass pass, bool has_exempt, Filter filter) {
    const walk_range& steps = keys.steps();
    for (int row = steps.first_row, below; row <= steps.last_row; row = below) {
        below = has_exempt ? row + 1 : keys.end_of_rows(row);
        for (int column = steps.first_column, right; column <= steps.last_column; column = right) {
            right = has_exempt ? column + 1 : keys.end_of_columns(column);
            if (pass == filter_pass::whole ||
                keys.around().waits(column, row) == (pass == filter_pass::finishing))
                filter(sao_blocks{column, row, right - column, below - row});
        }
    }
}

template <class Luma, class Chroma>
void CtuFilter<Luma, Chroma>::offset_luma(const ctu_surroundings& around, filter_pass pass, bool has_exempt) {
    const filter_picture& p = *picture_;
    const sao_block_keys_of_ctu keys(p, around, 1 << p.ctb_log2 >> 3, p.planes[0]);
    const plane_walk<Luma> luma{p, around, 0, deltas_->luma};
    if (!has_exempt && keys.all_ordinary()) return luma.filter_ctbs(keys);
    for_each_part(keys, pass, has_exempt, [&](const sao_blocks& blocks) {
        luma.filter(blocks, keys.of(blocks), has_exempt && is_exempt(p, around, blocks));
    });
}

template <class Luma, class Chroma>
void CtuFilter<Luma, Chroma>::offset_chroma(const ctu_surroundings& around, filter_pass pass,
                                            bool has_exempt) {
    const filter_picture& p = *picture_;
    const sao_block_keys_of_ctu keys(p, around, 1 << p.ctb_log2 >> 4, p.planes[1]);
    const plane_walk<Chroma> cb{p, around, 1, deltas_->chroma[0]}, cr{p, around, 2, deltas_->chroma[1]};
    if (!has_exempt && keys.all_ordinary()) {
        cb.filter_ctbs(keys);
        cr.filter_ctbs(keys);
        return;
    }
    for_each_part(keys, pass, has_exempt, [&](const sao_blocks& blocks) {
        sao_block_case sao = keys.of(blocks);
        const bool exempt = has_exempt && exempt_quarters(p, around, blocks, sao);
        cb.filter(blocks, sao, exempt);
        cr.filter(blocks, sao, exempt);
    });
}

template <class Luma, class Chroma> void CtuFilter<Luma, Chroma>::run(uint32_t address, bool finishing) {
    const filter_picture& p = *picture_;
    const ctu_surroundings around = look_around(p, address);
    const bool late_chroma = chroma_waits(address), foreign = around.foreign();
    if (finishing && !foreign && !late_chroma) return;

    const bool luma_is_due = !finishing || foreign, chroma_is_due = finishing || !late_chroma;
    if (luma_is_due && p.deblocking) deblocker_.deblock(around, finishing);

    const filter_pass pass = finishing ? filter_pass::finishing
                             : foreign ? filter_pass::first
                                       : filter_pass::whole;
    const bool has_exempt = p.exempt_blocks && touches_exempt(p, around, pass != filter_pass::first);
    if (luma_is_due && p.sao_luma) offset_luma(around, pass, has_exempt);
    if (chroma_is_due && p.sao_chroma)
        offset_chroma(around, p.ctb_log2 == 4 ? filter_pass::whole : pass, has_exempt);

    // A plane is padded by the pass that completes it.
    if (!p.padding) return;
    if (finishing == foreign) pad(around, 0, finishing);
    if (finishing == (foreign || late_chroma))
        for (unsigned component = 1; component < 3; ++component) pad(around, component, finishing);
}

template <class Luma, class Chroma> bool CtuFilter<Luma, Chroma>::needs_finishing(uint32_t address) const {
    return picture_->parallel && (chroma_waits(address) || look_around(*picture_, address).foreign());
}

// The chroma CTBs of 16x16 CTUs hold a single block: two passes over them would leave nothing to stand on.
// Their SAO runs in decoding order over the whole picture, for all regions but the first in the finishing
// pass.
template <class Luma, class Chroma> bool CtuFilter<Luma, Chroma>::chroma_waits(uint32_t address) const {
    return picture_->parallel && picture_->open_tiles && picture_->ctb_log2 == 4 &&
           picture_->region_of[address] != picture_->region_of[0];
}

template <class Luma, class Chroma>
void CtuFilter<Luma, Chroma>::pad(const ctu_surroundings& around, unsigned component, bool finishing) const {
    const picture_plane& plane = picture_->planes[component];
    const int ctb = 1 << picture_->ctb_log2 >> (component != 0);
    struct range {
        int from, to;
    };
    // Final are the samples from `lag` before the CTB on.
    const auto final_range = [&](int start, int size, int lag, bool last_end) -> range {
        const int end = std::min(start + ctb, size);
        int to = last_end ? end : start + ctb - filter_lag;
        // Blocks that the finishing pass completes reach into CTUs that had no reason to wait. Behind the
        // smallest chroma CTBs there are none.
        if (finishing && ctb > filter_lag)
            to = std::max(to, std::min(start + filter_lag, last_end ? end : size));
        return {start - lag, to};
    };
    // The lag is longer than the smallest chroma CTBs, but ends at the picture's or a closed tile's border.
    const auto lag = [&](int position, uint32_t step) {
        const uint32_t before = around.address - step;
        const bool first = position == 1 || picture_->apart(before, before - step);
        return first ? std::min(ctb, filter_lag) : filter_lag;
    };
    const range x = final_range(around.column * ctb, plane.width, around.has_left ? lag(around.column, 1) : 0,
                                around.right_end);
    const range y = final_range(around.row * ctb, plane.height,
                                around.has_above ? lag(around.row, picture_->columns) : 0, around.bottom_end);
    pad_margins(plane, {x.from, y.from, x.to, y.to});
}

} // namespace hevc::decoder::Filter
