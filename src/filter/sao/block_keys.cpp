#include "filter/sao/block_keys.hpp"

#include <algorithm>
#include <array>
#include <bit>

namespace hevc::decoder::Filter {

sao_block_keys_of_ctu::sao_block_keys_of_ctu(const filter_picture& picture, const ctu_surroundings& around,
                                             int blocks, const picture_plane& plane)
    : picture_(picture),
      around_(around),
      blocks_(blocks),
      blocks_log2_(std::countr_zero(unsigned(blocks))),
      wide_((plane.width + 7) / 8),
      high_((plane.height + 7) / 8),
      steps_(around, blocks, plane) {
    if (!picture.parallel) return;
    const int x0 = around.column, y0 = around.row;
    const auto other_region = [&](int x, int y) {
        return x < picture.columns && y < picture.rows &&
               picture.region_of[y * picture.columns + x] != picture.region_of[around.address];
    };
    // Kernels also read, and write back, samples behind wide blocks, where another task may be writing.
    last_column_alone_ = other_region(x0 + 1, y0);
    // At the lower end of a closed tile only the last blocks need a full case.
    last_row_alone_ = !picture.open_tiles && other_region(x0, y0 + 1);

    // Walks over one or two blocks in each direction are so short that cases depend on two CTUs back. What
    // follows only matters in closed tiles: nobody comes back to their borders.
    const int back = blocks < 4 ? 2 : 1, ahead = picture.open_tiles ? 0 : 1;
    for (int y = std::max(y0 - back, 0); y <= y0 + ahead; ++y)
        for (int x = std::max(x0 - back, 0); x <= x0 + ahead; ++x)
            near_region_border_ = near_region_border_ || other_region(x, y);
}

sao_sides sao_block_keys_of_ctu::ordinary_sides(const sao_blocks& b) const {
    // Without a neighbour on the left the walk starts at step 1. One CTU further right, the 8 wide CTBs of a
    // plane meet the picture's first block at step 0.
    const auto before = [&](int step, bool has_neighbour, int first_block) {
        return first_block == 0 || (!has_neighbour && step == 1) ? back::none
               : step == 0                                       ? back::earlier
                                                                 : back::same_turn;
    };
    const int x = around_.column * blocks_ + b.column - 1, y = around_.row * blocks_ + b.row - 1;
    const auto after = [](int step, int last, bool end) {
        return step < last ? ahead::same_turn : end ? ahead::none : ahead::later;
    };
    back left = before(b.column, around_.has_left, x), top = before(b.row, around_.has_above, y);
    if (blocks_ == 1) {
        const uint32_t own = ctb_of(x, y);
        if (!exists(x - 1, y, own)) left = back::none;
        if (!exists(x, y - 1, own)) top = back::none;
    }
    return {left, top, after(b.column + b.columns - 1, steps_.last_column, around_.right_end),
            after(b.row + b.rows - 1, steps_.last_row, around_.bottom_end), false};
}

bool sao_block_keys_of_ctu::all_ordinary() const {
    return !near_region_border_ && (blocks_ == 1 ? !picture_.several_slices : around_.undivided);
}

// Step 0 lies in another CTB. Step 1 has neighbours there, and may wait with it for the finishing pass.
int sao_block_keys_of_ctu::end_of_part(int step, int last, bool last_alone) const {
    if (step == 0 || (step == 1 && !all_ordinary())) return step + 1;
    return last_alone && step < last ? last : last + 1;
}

sao_block_case sao_block_keys_of_ctu::ordinary(const sao_blocks& b) const {
    return {ordinary_sides(b).key(), 0, around_.address, around_.address};
}

bool sao_block_keys_of_ctu::exists(int x, int y, uint32_t from) const {
    return x >= 0 && y >= 0 && x < wide_ && y < high_ && !picture_.apart(ctb_of(x, y), from);
}

// The CTU whose walk covers a block: the one after it, if the filters can reach that.
sao_block_keys_of_ctu::place sao_block_keys_of_ctu::walker(int x, int y) const {
    const uint32_t own = ctb_of(x, y);
    int column = (x + 1) >> blocks_log2_, row = (y + 1) >> blocks_log2_;
    if (column > x >> blocks_log2_ && (column == picture_.columns || picture_.apart(own, own + 1))) --column;
    if (row > y >> blocks_log2_ && (row == picture_.rows || picture_.apart(own, own + picture_.columns)))
        --row;
    return {column, row};
}

// Blocks with equal turns are filtered in the same walk; a lower turn comes first. Those that the finishing
// pass filters are as ctu_surroundings::waits() says, for any CTU.
uint64_t sao_block_keys_of_ctu::turn(int x, int y) const {
    const place ctu = walker(x, y);
    const uint32_t a = address_of(ctu);
    const bool left = ctu.column != 0 && x + 1 - (ctu.column << blocks_log2_) < 2,
               above = ctu.row != 0 && y + 1 - (ctu.row << blocks_log2_) < 2;
    const bool waits = (left && picture_.foreign(a, a - 1)) ||
                       (above && picture_.foreign(a, a - picture_.columns)) ||
                       (left && above && picture_.foreign(a, a - picture_.columns - 1));
    return uint64_t{waits} << 32 | picture_.order(a);
}

sao_block_case sao_block_keys_of_ctu::near_border(const sao_blocks& b) const {
    const int x = around_.column * blocks_ + b.column - 1, y = around_.row * blocks_ + b.row - 1;
    const int left = x - 1, above = y - 1, right = x + b.columns, below = y + b.rows;
    const uint32_t own = ctb_of(x, y);

    unsigned flags = 0;
    bool other_tile = false;
    const int columns[] = {left, x, right}, rows[] = {above, y, below};
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c) {
            const bool inside = columns[c] >= 0 && rows[r] >= 0 && columns[c] < wide_ && rows[r] < high_;
            const uint32_t ctb = inside ? ctb_of(columns[c], rows[r]) : own;
            if (!inside || !picture_.may_cross(own, ctb)) flags |= unreadable[r][c];
            other_tile = other_tile || picture_.apart(own, ctb);
        }

    // Another task may be writing in a closed tile next door: a full case reads nothing there.
    const auto needs_full = [&](const sao_sides& sides) {
        return flags != implied_flags(sides) || (picture_.parallel && other_tile);
    };

    // Only near the border of a region are blocks filtered in another order than decoded, and in planes with
    // CTBs of 8 samples never.
    if (blocks_ == 1 || !near_region_border_) {
        sao_sides sides = ordinary_sides(b);
        sides.full = needs_full(sides);
        return {sides.key(), flags, around_.address, around_.address};
    }

    const uint64_t mine = turn(x, y);
    const auto side = [&]<class Side>(Side, int column, int row) {
        if (!exists(column, row, own)) return Side::none;
        const uint64_t other = turn(column, row);
        return other == mine ? Side::same_turn : other < mine ? Side::earlier : Side::later;
    };
    sao_sides sides(side(back{}, left, y), side(back{}, x, above), side(ahead{}, right, y),
                    side(ahead{}, x, below), false);
    sides.full = needs_full(sides);

    // The four blocks around sample (8, 8) of a CTB can have four turns in nearly any order.
    const int px = x & -blocks_, py = y & -blocks_;
    if (x < px + 2 && y < py + 2 && px + 1 < wide_ && py + 1 < high_) {
        std::array<uint64_t, 4> turns;
        for (int k = 0; k < 4; ++k) turns[k] = turn(px + (k & 1), py + (k >> 1));
        int last = 0;
        for (int k = 1; k < 4; ++k)
            if (turns[k] >= turns[last]) last = k;
        const bool up_left_first = turns[0] == *std::min_element(turns.begin(), turns.end());
        // Along a straight border the corner is a place like any other.
        const bool straight =
            (turns[0] == turns[1] && turns[2] == turns[3]) || (turns[0] == turns[2] && turns[1] == turns[3]);
        if (!straight && (!up_left_first || last != 3)) {
            sides.full = true;
            flags |= deferred_corner | (last == x - px + 2 * (y - py) ? settled_corner : 0u);
        }
    }
    return {sides.key(), flags,
            sides.right == ahead::earlier ? address_of(walker(right, y)) : around_.address,
            sides.bottom == ahead::earlier ? address_of(walker(x, below)) : around_.address};
}

} // namespace hevc::decoder::Filter
