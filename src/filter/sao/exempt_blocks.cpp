#include "filter/sao/exempt_blocks.hpp"

#include "syntax/block_scans.hpp"

namespace hevc::decoder::Filter {

namespace {

// Of the transform block that holds the sample left of and above (x, y), which is relative to the CTB.
bool is_exempt_before(const filter_picture& p, const ctu_surroundings& around, int x, int y) {
    const unsigned mask = (1u << p.ctb_log2) - 1, column = (x - 1) & mask, row = (y - 1) & mask;
    return around.data[slot_of(x > 0, y > 0)]
        .blocks[dec_hevc_core::z_index(column >> p.min_tb_log2, row >> p.min_tb_log2)]
        .filter_exempt;
}

} // namespace

bool touches_exempt(const filter_picture& p, const ctu_surroundings& around, bool with_waiting) {
    const walk_range steps(around, 1 << p.ctb_log2 >> 3, p.planes[0]);
    // Chroma blocks reach one step further back into the CTBs before.
    const int first_column = around.has_left ? -1 : 1, first_row = around.has_above ? -1 : 1;
    for (int row = first_row; row <= steps.last_row; ++row)
        for (int column = first_column; column <= steps.last_column; ++column)
            if ((with_waiting || !around.waits(column, row)) &&
                is_exempt_before(p, around, 8 * column, 8 * row))
                return true;
    return false;
}

bool is_exempt(const filter_picture& p, const ctu_surroundings& around, const sao_blocks& block) {
    return is_exempt_before(p, around, 8 * block.column, 8 * block.row);
}

bool exempt_quarters(const filter_picture& p, const ctu_surroundings& around, const sao_blocks& block,
                     sao_block_case& sao) {
    unsigned exempt = 0, present = 0;
    for (int k = 0; k < 4; ++k) {
        // Where the luma block ends.
        const int x = 16 * block.column - 8 + 8 * (k & 1), y = 16 * block.row - 8 + 8 * (k >> 1);
        if ((around.column << p.ctb_log2) + x > p.planes[0].width ||
            (around.row << p.ctb_log2) + y > p.planes[0].height)
            continue;
        present |= 1u << k;
        exempt |= is_exempt_before(p, around, x, y) ? 1u << k : 0u;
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

} // namespace hevc::decoder::Filter
