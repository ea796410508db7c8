// The one body of all block cases. Included by the two files that build the case tables.
// Cells and samples are named (column, row) relative to the block; ranges include both ends and may be empty.
#pragma once

#include "filter/sao/block_cases.hpp"

#include <algorithm>
#include <utility>

namespace hevc::decoder::Filter {

using namespace dec_hevc_core;

template <class Sample> class block_case {
    using cell = sao_delta<Sample>;
    using context = sao_block_context<Sample>;

public:
    using function = void (*)(unsigned key, const context& b);

    template <unsigned Key> static void fixed(unsigned, const context& b) {
        run(std::integral_constant<unsigned, Key>{}, b);
    }
    static void any(unsigned key, const context& b) { run(key, b); }

private:
    // With a constant key every test of a side is settled when the case is compiled.
    template <class Key> [[gnu::always_inline]] static void run(Key key, const context& b) {
        const sao_sides k(key);
        const int w = b.width, h = b.height, xi = b.x + 8, yi = b.y + 8;
        restore(k, b);

        // Rows and columns that are added now: not those that a later turn still compares with.
        const auto first_added = [](back side) {
            return side == back::none ? 0 : side == back::later ? 1 : -1;
        };
        const int first_column = first_added(k.left), first_row = first_added(k.top);
        const int last_column = k.right == ahead::none ? w - 1 : w - 2,
                  last_row = k.bottom == ahead::none ? h - 1 : h - 2;

        const bool corner = k.full && b.corner_flags & deferred_corner;
        const int cx = b.x & 8 ? 0 : w, cy = b.y & 8 ? 0 : h; // the corner's four samples surround this point
        if (k.full) {
            classify_readable(b);
            if (corner) defer_corner(b, cx, cy);
            add(b, first_column, first_row, w - 2, h - 2);
        } else {
            classify(k, b, first_column, first_row);
        }

        if (k.right == ahead::later)
            for (int r = 0; r < h; ++r) b.lines[right_out][yi + r] = delta(b, w - 1, r);
        if (k.bottom == ahead::later) std::copy_n(&delta(b, 0, h - 1), w, b.lines[bottom_out] + xi);
        if (k.right == ahead::none) add(b, w - 1, first_row, w - 1, h - 2);
        if (k.right == ahead::earlier) {
            const int from = k.top == back::none ? 0 : -1;
            add(b, w - 1, first_row, w - 1, last_row);
            add_line(b, w, from, w, last_row, b.lines[left_handover] + yi + from);
        }
        if (k.bottom == ahead::none || k.bottom == ahead::earlier)
            add(b, first_column, h - 1, last_column, h - 1);
        if (k.bottom == ahead::earlier) {
            const int from = k.left == back::same_turn ? -1 : 0;
            if (k.left == back::earlier) add(b, -1, h, -1, h);
            add_line(b, from, h, last_column, h, b.lines[top_handover] + xi + from);
        }

        // What a later turn adds, with the neighbour's cell in front of the first one.
        if (k.top == back::later) {
            const int from = k.left == back::same_turn || k.left == back::later ? -1 : 0;
            std::copy(&delta(b, from, 0), &delta(b, w, 0), b.lines[top_handover] + xi + from);
        }
        if (k.left == back::later)
            for (int r = k.top == back::none ? 0 : -1; r < h; ++r)
                b.lines[left_handover][yi + r] = delta(b, 0, r);

        if (k.full && b.corner_flags & settled_corner)
            add_cells(b, cx - 1, cy - 1, corner_record(b), 2, 2, 2);
    }

    static cell& delta(const context& b, int c, int r) { return b.area.deltas[r * b.area.delta_stride + c]; }

    static cell* corner_record(const context& b) { return b.lines[above_left_pending] + 8 + b.ctb_size; }

    // Brings the deltas that neighbours of earlier turns left pending into row -1 and column -1.
    [[gnu::always_inline]] static void restore(const sao_sides& k, const context& b) {
        const int w = b.width, h = b.height, xi = b.x + 8, yi = b.y + 8;
        if (k.top == back::earlier) {
            const int from = k.left == back::same_turn ? -1 : 0;
            const int to = k.right == ahead::none || k.right == ahead::earlier ? w : w - 1;
            std::copy(b.lines[above_pending] + xi + from, b.lines[above_pending] + xi + to,
                      &delta(b, from, -1));
        }
        if (k.left == back::earlier) {
            if (k.top == back::earlier) delta(b, -1, -1) = b.lines[above_left_pending][b.ctb_size - 1];
            const int to = k.bottom == ahead::none ? h : k.bottom == ahead::earlier ? h + 1 : h - 1;
            for (int r = k.top == back::same_turn ? -1 : 0; r < to; ++r)
                delta(b, -1, r) = b.lines[left_pending][yi + r];
        }
    }

    static void clear(const context& b, int c0, int r0, int c1, int r1) {
        for (int r = r0; r <= r1; ++r) std::fill(&delta(b, c0, r), &delta(b, c1 + 1, r), cell{});
    }

    // Nobody reads the others, unless a kernel has written them.
    static void clear_outermost(const context& b) {
        const int w = b.width, h = b.height;
        clear(b, 0, 0, w - 1, 0);
        clear(b, 0, h - 1, w - 1, h - 1);
        clear(b, 0, 1, 0, h - 2);
        clear(b, w - 1, 1, w - 1, h - 2);
    }

    // The block's own deltas when every neighbour on a usable side may be read, and the first additions.
    [[gnu::always_inline]] static void classify(const sao_sides& k, const context& b, int first_column,
                                                int first_row) {
        const int w = b.width, h = b.height;
        if (b.params->type == sao_off) {
            clear_outermost(b);
            if (first_row < 0) add(b, first_column, -1, w - 2, -1);
            if (first_column < 0) add(b, -1, std::max(first_row, 0), -1, h - 2);
            return;
        }
        // Edge offset leaves samples as they are that have no neighbour to compare with.
        const auto [x, y] =
            b.params->type == sao_edge ? sao_directions[b.params->edge_class] : sao_direction{0, 0};
        const bool no_left = k.left == back::none, no_top = k.top == back::none;
        // The kernel adds deltas from the column before and the row above its first sample on. Where a later
        // turn adds those of the first column or row, it has to begin behind the second one.
        if (k.left == back::later) kernel(b, false)(b.area, *b.params, 2, h);
        if (k.top == back::later) kernel(b, false)(b.area, *b.params, w, 2);
        const int c0 = k.left == back::later ? 2 : no_left && x != 0,
                  r0 = k.top == back::later ? 2 : no_top && y != 0;
        // Nothing waits where no neighbour is.
        if (no_left) clear(b, c0 - 1, no_top ? r0 - 1 : c0 - 1, c0 - 1, h - 1);
        if (no_top) clear(b, no_left ? c0 - 1 : r0 - 1, r0 - 1, w - 1, r0 - 1);
        kernel(b, true)(b.area.at(c0, r0), *b.params, w - c0, h - r0);
        if (x != 0 && k.right == ahead::none) clear(b, w - 1, 0, w - 1, h - 1);
        if (y != 0 && k.bottom == ahead::none) clear(b, 0, h - 1, w - 1, h - 1);
    }

    static sao_kernel<Sample> kernel(const context& b, bool fused) {
        const size_t row = sizeof(Sample) == 1 ? 0 : b.depth - 8;
        return sao_kernels.of<Sample>()[b.params->type - sao_band][row][fused ? sao_fused : sao_plain];
    }

    // The same where single neighbours may not be read: another thread may be writing there.
    static void classify_readable(const context& b) {
        const int w = b.width, h = b.height;
        if (b.params->type == sao_off) return clear(b, 0, 0, w - 1, h - 1);
        if (b.params->type == sao_band) {
            kernel(b, false)(b.area, *b.params, w, h);
        } else {
            kernel(b, false)(b.area.at(1, 1), *b.params, w - 2, h - 2);
            for (int c = 0; c < w; ++c) {
                delta(b, c, 0) = edge_delta(b, c, 0);
                delta(b, c, h - 1) = edge_delta(b, c, h - 1);
            }
            for (int r = 1; r < h - 1; ++r) {
                delta(b, 0, r) = edge_delta(b, 0, r);
                delta(b, w - 1, r) = edge_delta(b, w - 1, r);
            }
        }
        for (int quarter = 0; quarter < 4; ++quarter)
            if (b.corner_flags & exempt_quarter << quarter) {
                const int c = quarter % 2 * 4, r = quarter / 2 * 4;
                if (c < w && r < h) clear(b, c, r, c + 3, r + 3);
            }
    }

    static bool readable(const context& b, int c, int r) {
        const int row = r < 0 ? 0 : r < b.height ? 1 : 2, column = c < 0 ? 0 : c < b.width ? 1 : 2;
        return !(b.corner_flags & unreadable[row][column]);
    }

    static cell edge_delta(const context& b, int c, int r) {
        const auto [x, y] = sao_directions[b.params->edge_class];
        if (!readable(b, c - x, r - y) || !readable(b, c + x, r + y)) return 0;
        const auto at = [&](int column, int row) {
            return int{b.area.samples[row * b.area.stride + column]};
        };
        const int s = at(c, r), before = at(c - x, r - y), after = at(c + x, r + y);
        const int sum = 2 + (s > before) - (s < before) + (s > after) - (s < after);
        return cell(b.params->offset[sao_edge_index[sum]]);
    }

    // The four blocks around the corner may run in any order of turns. Each leaves its own delta in the
    // record and zeros in the buffer, so that every other step adds nothing there; the last one adds all
    // four.
    static void defer_corner(const context& b, int cx, int cy) {
        const cell own = delta(b, cx ? b.width - 1 : 0, cy ? b.height - 1 : 0);
        corner_record(b)[(cx == 0) + 2 * (cy == 0)] = own;
        clear(b, cx - 1, cy - 1, cx, cy);
    }

    static void add(const context& b, int c0, int r0, int c1, int r1) {
        if (c1 >= c0 && r1 >= r0)
            add_cells(b, c0, r0, &delta(b, c0, r0), b.area.delta_stride, c1 - c0 + 1, r1 - r0 + 1);
    }
    // A single row or column of cells that lie side by side in a line.
    static void add_line(const context& b, int c0, int r0, int c1, int r1, const cell* line) {
        if (c1 >= c0 && r1 >= r0) add_cells(b, c0, r0, line, 1, c1 - c0 + 1, r1 - r0 + 1);
    }
    [[gnu::noinline]] static void add_cells(const context& b, int column, int row, const cell* deltas,
                                            ptrdiff_t delta_stride, int width, int height) {
        // In 16 bits, which the compiler's vectors hold twice as many of.
        const int16_t max = int16_t((1 << b.depth) - 1);
        const auto add_to = [max](Sample& s, cell d) {
            const auto sum = int16_t(s + d);
            s = Sample(std::clamp(sum, int16_t{0}, max));
        };
        Sample* s = b.area.samples + row * b.area.stride + column;
        for (; height > 0; --height, s += b.area.stride, deltas += delta_stride) {
            add_to(*s, *deltas); // all there is in columns, which are most calls
            for (int c = 1; c < width; ++c) add_to(s[c], deltas[c]);
        }
    }
};

// Keys of ordinary walks get a body of their own; those along the borders of parallel regions share one.
template <class Sample, unsigned Key> constexpr typename block_case<Sample>::function case_or_null() {
    constexpr sao_sides k(Key);
    constexpr auto unknown = [](ahead side) { return side > ahead::none && side != ahead::earlier; };
    if constexpr (unknown(k.right) || unknown(k.bottom))
        return nullptr;
    else if constexpr (k.full || k.left == back::later || k.top == back::later || k.right == ahead::earlier ||
                       k.bottom == ahead::earlier)
        return block_case<Sample>::any;
    else
        return block_case<Sample>::template fixed<Key>;
}

template <class Sample, size_t... Key> constexpr auto make_cases(std::index_sequence<Key...>) {
    return std::array<typename block_case<Sample>::function, sizeof...(Key)>{case_or_null<Sample, Key>()...};
}

template <class Sample> void dispatch(unsigned key, const sao_block_context<Sample>& block) {
    static constexpr auto cases = make_cases<Sample>(std::make_index_sequence<sao_block_key_count>{});
    if (key < sao_block_key_count && cases[key]) cases[key](key, block);
}

} // namespace hevc::decoder::Filter
