#pragma once

#include "core/block_scans.hpp"
#include "filter/ctu_filter.hpp"

#include <algorithm>
#include <utility>

// The body of CtuFilter, included by the files that instantiate it for one pair of sample types each.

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

        const auto own_or = [&](uint32_t ctu) {
            return ctu == around.address ? around.data[own_ctu] : picture.record(ctu);
        };
        b.lines[above_pending] = line(around.data[above_ctu], layout::last_row);
        b.lines[left_pending] = line(around.data[left_ctu], layout::last_column);
        b.lines[above_left_pending] = line(around.data[owner], layout::last_row);
        b.lines[top_handover] = line(own_or(sao.below_from), layout::first_row);
        b.lines[left_handover] = line(own_or(sao.right_from), layout::first_column);
        b.lines[right_out] = line(around.data[own_ctu], layout::last_column);
        b.lines[bottom_out] = line(around.data[own_ctu], layout::last_row);
        sao_block_dispatch(sao.key, b);
    }
};

// Bits of sao_variant_index; log2 of the CTB size, less 4, follows them.
inline constexpr unsigned has_sao_luma = 1, has_sao_chroma = 2, has_exempt = 4;

// One body for each sao_variant_index: what a CTU does not need is not compiled into its walk.
template <class Luma, class Chroma> struct CtuFilter<Luma, Chroma>::sao_variants {
    using body_function = void (*)(CtuFilter&, const ctu_surroundings&, pass luma, pass chroma);

    template <unsigned Index>
    static void body(CtuFilter& f, const ctu_surroundings& around, pass luma, pass chroma) {
        if constexpr (Index & has_exempt)
            if (!touches_exempt(*f.picture_, around, luma))
                return body<Index & ~has_exempt>(f, around, luma, chroma);
        constexpr bool exempt = Index & has_exempt;
        constexpr int blocks = 2 << (Index >> 3); // in a luma CTB side
        if constexpr (Index & has_sao_luma) luma_walk<exempt, blocks>(f, around, luma);
        if constexpr (Index & has_sao_chroma) chroma_walk<exempt, blocks / 2>(f, around, chroma);
    }

    template <size_t... Index> static constexpr auto make_table(std::index_sequence<Index...>) {
        return std::array<body_function, sizeof...(Index)>{
            (Index & (has_sao_luma | has_sao_chroma) ? body<Index> : no_filter)...};
    }
    static void no_filter(CtuFilter&, const ctu_surroundings&, pass, pass) {}

    template <bool Exempt, int Blocks>
    static void luma_walk(CtuFilter& f, const ctu_surroundings& around, pass pass) {
        const filter_picture& p = *f.picture_;
        const sao_block_keys_of_ctu keys(p, around, Blocks, p.planes[0]);
        const plane_walk<Luma> luma{p, around, 0, f.deltas_->luma};
        if (!Exempt && keys.all_ordinary()) return luma.filter_ctbs(keys);

        for_each_part<Exempt>(keys, pass, [&](const sao_blocks& blocks) {
            bool exempt = false;
            if constexpr (Exempt)
                exempt = block_before(p, around, 8 * blocks.column, 8 * blocks.row).filter_exempt;
            luma.filter(blocks, keys.of(blocks), exempt);
        });
    }

    template <bool Exempt, int Blocks>
    static void chroma_walk(CtuFilter& f, const ctu_surroundings& around, pass pass) {
        const filter_picture& p = *f.picture_;
        const sao_block_keys_of_ctu keys(p, around, Blocks, p.planes[1]);
        const plane_walk<Chroma> cb{p, around, 1, f.deltas_->chroma[0]},
            cr{p, around, 2, f.deltas_->chroma[1]};
        if (!Exempt && keys.all_ordinary()) {
            cb.filter_ctbs(keys);
            cr.filter_ctbs(keys);
            return;
        }
        for_each_part<Exempt>(keys, pass, [&](const sao_blocks& blocks) {
            sao_block_case sao = keys.of(blocks);
            bool exempt = false;
            if constexpr (Exempt) exempt = exempt_quarters(p, around, blocks.column, blocks.row, sao);
            cb.filter(blocks, sao, exempt);
            cr.filter(blocks, sao, exempt);
        });
    }

    // Where blocks may be exempt, each is a part of its own.
    template <bool Exempt, class Filter>
    static void for_each_part(const sao_block_keys_of_ctu& keys, pass pass, Filter filter) {
        const walk_range& steps = keys.steps();
        for (int row = steps.first_row, below; row <= steps.last_row; row = below) {
            below = Exempt ? row + 1 : keys.end_of_rows(row);
            for (int column = steps.first_column, right; column <= steps.last_column; column = right) {
                right = Exempt ? column + 1 : keys.end_of_columns(column);
                if (pass == pass::whole || keys.around().waits(column, row) == (pass == pass::finishing))
                    filter({column, row, right - column, below - row});
            }
        }
    }

    // The transform block that holds the sample left of and above (x, y), which is relative to the CTB.
    static const dec_hevc_core::block_info& block_before(const filter_picture& p,
                                                         const ctu_surroundings& around, int x, int y) {
        const unsigned mask = (1u << p.ctb_log2) - 1, column = (x - 1) & mask, row = (y - 1) & mask;
        return around.data[slot_of(x > 0, y > 0)]
            .blocks[dec_hevc_core::z_index(column >> p.min_tb_log2, row >> p.min_tb_log2)];
    }

    // Does the walk touch blocks that keep their samples? What waits may still be in decoding.
    static bool touches_exempt(const filter_picture& p, const ctu_surroundings& around, pass pass) {
        const walk_range steps(around, 1 << p.ctb_log2 >> 3, p.planes[0]);
        // Chroma blocks reach one step further back into the CTBs before.
        const int first_column = around.has_left ? -1 : 1, first_row = around.has_above ? -1 : 1;
        for (int row = first_row; row <= steps.last_row; ++row)
            for (int column = first_column; column <= steps.last_column; ++column)
                if (!(pass == pass::first && around.waits(column, row)) &&
                    block_before(p, around, 8 * column, 8 * row).filter_exempt)
                    return true;
        return false;
    }

    // A chroma block covers four 8x8 luma blocks. Returns true when all of them keep their samples.
    static bool exempt_quarters(const filter_picture& p, const ctu_surroundings& around, int column, int row,
                                sao_block_case& sao) {
        unsigned exempt = 0, present = 0;
        for (int k = 0; k < 4; ++k) {
            // Where the luma block ends.
            const int x = 16 * column - 8 + 8 * (k & 1), y = 16 * row - 8 + 8 * (k >> 1);
            if ((around.column << p.ctb_log2) + x > p.planes[0].width ||
                (around.row << p.ctb_log2) + y > p.planes[0].height)
                continue;
            present |= 1u << k;
            exempt |= block_before(p, around, x, y).filter_exempt ? 1u << k : 0u;
        }
        if (exempt == present) return true;
        if (exempt) {
            sao_sides sides(sao.key);
            if (!sides.full) sao.corner_flags = implied_flags(sides);
            sides.full = true;
            sao.key = sides.key();
            sao.corner_flags |= exempt * exempt_quarter;
        }
        return false;
    }

    static constexpr auto table = make_table(std::make_index_sequence<24>{});
};

template <class Luma, class Chroma> unsigned CtuFilter<Luma, Chroma>::sao_variant_index() const {
    return has_sao_luma * picture_->sao_luma | has_sao_chroma * picture_->sao_chroma |
           has_exempt * picture_->exempt_blocks | (picture_->ctb_log2 - 4u) << 3;
}

template <class Luma, class Chroma> void CtuFilter<Luma, Chroma>::run(uint32_t address, bool finishing) {
    const ctu_surroundings around = look_around(*picture_, address);
    const bool late_chroma = chroma_waits(address), foreign = around.foreign();
    if (finishing && !foreign && !late_chroma) return;

    unsigned index = sao_variant_index();
    if (late_chroma && !finishing) index &= ~has_sao_chroma;
    if (finishing && !foreign)
        index &= ~has_sao_luma;
    else if (picture_->deblocking)
        deblocker_.deblock(around, finishing);
    const pass luma = finishing ? pass::finishing : foreign ? pass::first : pass::whole;
    sao_variants::table[index](*this, around, luma, picture_->ctb_log2 == 4 ? pass::whole : luma);

    // A plane is padded by the pass that completes it.
    if (!picture_->padding) return;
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
