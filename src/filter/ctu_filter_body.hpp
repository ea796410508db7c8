#pragma once

#include "filter/ctu_filter.hpp"
#include "filter/deblock_kernels.hpp"

#include <algorithm>
#include <utility>

// The body of CtuFilter, included by the files that instantiate it for one pair of sample types each.

namespace hevc::decoder::Filter {

// One plane's SAO in the walk of a CTU.
template <class Luma, class Chroma> template <class Sample> struct CtuFilter<Luma, Chroma>::plane_walk {
    const filter_picture& picture;
    const ctu_surroundings& around;
    unsigned component;
    delta_buffer<Sample>& deltas;

    void filter_block(int column, int row, const sao_block_case& sao, bool exempt) const {
        static constexpr sao_params off{};
        const picture_plane& plane = picture.planes[component];
        const int ctb = 1 << picture.ctb_log2 >> (component != 0);
        const int x = 8 * column - 8, y = 8 * row - 8, px = around.column * ctb + x,
                  py = around.row * ctb + y;
        const unsigned owner = slot_of(column != 0, row != 0);

        sao_block_context<Sample> b;
        b.area = {reinterpret_cast<Sample*>(plane.origin) + py * plane.stride + px, plane.stride,
                  deltas.data() + (y + delta_margin) * delta_stride + x + delta_margin, delta_stride};
        b.params = exempt ? &off : &around.data[owner].sao->component[component];
        b.x = x;
        b.y = y;
        b.width = std::min(8, plane.width - px);
        b.height = std::min(8, plane.height - py);
        b.ctb_size = ctb;
        b.depth = plane.depth;
        b.corner_flags = sao.corner_flags;

        const auto line = [&](const dec_hevc_core::ctu_data_record& ctu, unsigned k) {
            return reinterpret_cast<sao_delta<Sample>*>(ctu.deltas[component].line[k]);
        };
        const auto own_or = [&](uint32_t ctu) {
            return ctu == around.address ? around.data[own_ctu] : picture.record(ctu);
        };
        b.lines[above_pending] = line(around.data[above_ctu], 2);
        b.lines[left_pending] = line(around.data[left_ctu], 1);
        b.lines[above_left_pending] = line(around.data[owner], 2);
        b.lines[top_handover] = line(own_or(sao.below_from), 0);
        b.lines[left_handover] = line(own_or(sao.right_from), 3);
        b.lines[right_out] = line(around.data[own_ctu], 1);
        b.lines[bottom_out] = line(around.data[own_ctu], 2);
        sao_block_dispatch(sao.key, b);
    }
};

// One body for each filter_variant_index: what a CTU does not need is not compiled into its walk.
template <class Luma, class Chroma> struct CtuFilter<Luma, Chroma>::variants {
    using body_function = void (*)(CtuFilter&, const ctu_surroundings&, pass luma, pass chroma);

    template <unsigned Index>
    static void body(CtuFilter& f, const ctu_surroundings& around, pass luma, pass chroma) {
        constexpr bool deblocking = Index & 1, sao_luma = Index & 2, sao_chroma = Index & 4,
                       slices = Index & 8, exempt = Index & 16;
        constexpr int blocks = 2 << (Index >> 5); // in a luma CTB side
        if constexpr (deblocking || sao_luma)
            luma_walk<deblocking, sao_luma, slices, exempt, blocks>(f, around, luma);
        if constexpr (sao_chroma) chroma_walk<exempt, blocks / 2>(f, around, chroma);
    }

    template <size_t... Index> static constexpr auto make_table(std::index_sequence<Index...>) {
        return std::array<body_function, sizeof...(Index)>{(Index & 7 ? body<Index> : pad_only)...};
    }
    static void pad_only(CtuFilter&, const ctu_surroundings&, pass, pass) {}

    // Which arms the slices around a step let pass, for steps of the first column and row and for the others.
    static std::array<edge_arms, 4> arms_between_slices(const filter_picture& p,
                                                        const ctu_surroundings& around) {
        std::array<edge_arms, 4> arms{};
        for (unsigned inside = 0; inside < 4; ++inside) {
            const auto open = [&](unsigned before, unsigned after) {
                const unsigned a = before | inside, b = after | inside; // quadrants as slots
                return around.slice[b]->deblocking &&
                       (around.slice[a] == around.slice[b] || p.may_cross(around.ctu[a], around.ctu[b]));
            };
            arms[inside] = static_cast<edge_arms>(open(0, 1) << up_arm | open(2, 3) << down_arm |
                                                  open(0, 2) << left_arm | open(1, 3) << right_arm);
        }
        return arms;
    }

    template <bool Deblocking, bool Sao, bool Slices, bool Exempt, int Blocks>
    static void luma_walk(CtuFilter& f, const ctu_surroundings& around, pass pass) {
        const filter_picture& p = *f.picture_;
        const sao_block_keys_of_ctu keys(p, around, Blocks, p.planes[0]);
        const int last_column = keys.last_column(), last_row = keys.last_row();
        const plane_walk<Luma> sao{p, around, 0, f.luma_deltas_};
        std::array<edge_arms, 4> open{all_arms, all_arms, all_arms, all_arms};
        if constexpr (Slices && Deblocking) open = arms_between_slices(p, around);

        const auto now = [&](int column, int row, int reach) {
            return pass == pass::whole || around.waits(column, row, reach) == (pass == pass::finishing);
        };
        // At the ends of the picture only the arms that point into it exist.
        const auto arms_at = [](int step, int last, bool first_end, bool last_end, edge_arm inward,
                                edge_arm back) {
            return step == 0 && first_end     ? 1u << inward
                   : step == last && last_end ? 1u << back
                                              : unsigned{all_arms};
        };
        for (int row = 0; row <= last_row; ++row) {
            const unsigned row_arms =
                arms_at(row, last_row, !around.has_above, around.bottom_end, down_arm, up_arm);
            for (int column = 0; column <= last_column; ++column) {
                if constexpr (Deblocking) {
                    const unsigned arms =
                        row_arms & open[slot_of(column != 0, row != 0)] &
                        arms_at(column, last_column, !around.has_left, around.right_end, right_arm, left_arm);
                    if (arms && now(column, row, 1))
                        f.deblock(around, column, row, static_cast<edge_arms>(arms));
                }
                if constexpr (Sao)
                    if (column >= keys.first_column() && row >= keys.first_row() && now(column, row, 2)) {
                        bool exempt = false;
                        if constexpr (Exempt)
                            exempt = block_before(p, around, 8 * column, 8 * row).filter_exempt;
                        sao.filter_block(column, row, keys.at(column, row), exempt);
                    }
            }
        }
    }

    template <bool Exempt, int Blocks>
    static void chroma_walk(CtuFilter& f, const ctu_surroundings& around, pass pass) {
        const filter_picture& p = *f.picture_;
        const sao_block_keys_of_ctu keys(p, around, Blocks, p.planes[1]);
        const plane_walk<Chroma> cb{p, around, 1, f.chroma_deltas_[0]}, cr{p, around, 2, f.chroma_deltas_[1]};
        for (int row = keys.first_row(); row <= keys.last_row(); ++row)
            for (int column = keys.first_column(); column <= keys.last_column(); ++column) {
                if (pass != pass::whole && around.waits(column, row, 2) != (pass == pass::finishing))
                    continue;
                sao_block_case sao = keys.at(column, row);
                bool exempt = false;
                if constexpr (Exempt) exempt = exempt_quarters(p, around, column, row, sao);
                cb.filter_block(column, row, sao, exempt);
                cr.filter_block(column, row, sao, exempt);
            }
    }

    // The transform block that holds the sample left of and above (x, y), which is relative to the CTB.
    static const dec_hevc_core::block_info& block_before(const filter_picture& p,
                                                         const ctu_surroundings& around, int x, int y) {
        const unsigned mask = (1u << p.ctb_log2) - 1, column = (x - 1) & mask, row = (y - 1) & mask;
        return around.data[slot_of(x > 0, y > 0)]
            .blocks[z_index(column >> p.min_tb_log2) | z_index(row >> p.min_tb_log2) << 1];
    }

    // A chroma block covers four 8x8 luma blocks. Returns true when all of them keep their samples.
    static bool exempt_quarters(const filter_picture& p, const ctu_surroundings& around, int column, int row,
                                sao_block_case& sao) {
        unsigned exempt = 0, present = 0;
        for (int k = 0; k < 4; ++k) {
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

    static constexpr auto table = make_table(std::make_index_sequence<96>{});
};

template <class Luma, class Chroma>
unsigned CtuFilter<Luma, Chroma>::filter_variant_index(const ctu_surroundings& around) const {
    const bool deblocking = picture_->deblocking && std::any_of(around.slice, around.slice + 4,
                                                                [](auto* s) { return s->deblocking; });
    return deblocking | picture_->sao_luma << 1 | picture_->sao_chroma << 2 | !around.one_slice << 3 |
           picture_->exempt_blocks << 4 | (picture_->ctb_log2 - 4) << 5;
}

template <class Luma, class Chroma> void CtuFilter<Luma, Chroma>::run(uint32_t address, bool finishing) {
    const ctu_surroundings around = look_around(*picture_, address);
    const bool late_chroma = chroma_waits(address), foreign = around.foreign();
    if (finishing && !foreign && !late_chroma) return;

    const unsigned index = filter_variant_index(around);
    const pass luma = finishing ? pass::finishing : foreign ? pass::first : pass::whole;
    const bool whole_chroma = late_chroma || picture_->ctb_log2 == 4;
    if (late_chroma && !finishing)
        variants::table[index & ~4u](*this, around, luma, luma);
    else
        variants::table[index](*this, around, luma, whole_chroma ? pass::whole : luma);

    // A plane is padded by the pass that completes it.
    if (!picture_->padding) return;
    if (finishing == foreign) pad(around, 0, finishing);
    if (finishing == (foreign || late_chroma))
        for (unsigned component = 1; component < 3; ++component) pad(around, component, finishing);
}

template <class Luma, class Chroma> bool CtuFilter<Luma, Chroma>::needs_finishing(uint32_t address) const {
    return chroma_waits(address) || look_around(*picture_, address).foreign();
}

// The chroma CTBs of 16x16 CTUs hold a single block: two passes over them would leave nothing to stand on.
// Their SAO runs in decoding order over the whole picture, for all regions but the first in the finishing
// pass.
template <class Luma, class Chroma> bool CtuFilter<Luma, Chroma>::chroma_waits(uint32_t address) const {
    return picture_->parallel && picture_->open_tiles && picture_->ctb_log2 == 4 &&
           picture_->region_of[address] != picture_->region_of[0];
}

template <class Luma, class Chroma>
void CtuFilter<Luma, Chroma>::deblock(const ctu_surroundings& around, int column, int row, edge_arms arms) {
    const auto parameters = edges_.at(around, column, row, arms);
    // Where an arm starts from the grid point, in steps of 4 samples along its edge.
    static constexpr int start[4][2] = {{0, -4}, {0, 0}, {-4, 0}, {0, 0}};
    const bool on_chroma_grid = column % 2 == 0 && row % 2 == 0;

    const picture_plane& luma = picture_->planes[0];
    const int x = (around.column << picture_->ctb_log2) + 8 * column,
              y = (around.row << picture_->ctb_log2) + 8 * row;
    for (unsigned arm = 0; arm < 4; ++arm) {
        const arm_parameters& a = parameters[arm];
        if (a.luma_sides == 0) continue;
        const bool horizontal = arm >= left_arm;
        const int dx = start[arm][0], dy = start[arm][1];
        deblock_kernels.luma[horizontal][luma.depth - 8][a.luma_sides](reinterpret_cast<Luma*>(luma.origin) +
                                                                           (y + dy) * luma.stride + x + dx,
                                                                       luma.stride, a.tc, a.beta);
        if (!on_chroma_grid || a.chroma_sides == 0) continue;
        for (unsigned c = 0; c < 2; ++c) {
            const picture_plane& plane = picture_->planes[c + 1];
            deblock_kernels.chroma[horizontal][plane.depth - 8][a.chroma_sides](
                reinterpret_cast<Chroma*>(plane.origin) + (y / 2 + dy) * plane.stride + x / 2 + dx,
                plane.stride, a.chroma_tc[c]);
        }
    }
}

template <class Luma, class Chroma>
void CtuFilter<Luma, Chroma>::pad(const ctu_surroundings& around, unsigned component, bool finishing) const {
    const picture_plane& plane = picture_->planes[component];
    const int ctb = 1 << picture_->ctb_log2 >> (component != 0);
    struct range {
        int from, to;
    };
    const auto final_range = [&](int start, int size, bool first_end, bool last_end) -> range {
        const int end = std::min(start + ctb, size);
        int to = last_end ? end : start + ctb - filter_lag;
        // Blocks that the finishing pass completes reach into CTUs that had no reason to wait.
        if (finishing) to = std::max(to, std::min(start + filter_lag, last_end ? end : size));
        return {first_end ? start : std::max(start - filter_lag, 0), to};
    };
    const range x = final_range(around.column * ctb, plane.width, !around.has_left, around.right_end);
    const range y = final_range(around.row * ctb, plane.height, !around.has_above, around.bottom_end);
    pad_margins(plane, {x.from, y.from, x.to, y.to});
}

} // namespace hevc::decoder::Filter
