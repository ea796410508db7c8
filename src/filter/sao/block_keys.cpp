#include "filter/sao/block_keys.hpp"

#include <algorithm>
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
    // Walks over one or two blocks in each direction are so short that cases depend on two CTUs back.
    const int back = blocks < 4 ? 2 : 1, x0 = around.column, y0 = around.row;
    for (int y = std::max(y0 - back, 0); y <= std::min(y0 + 1, picture.rows - 1); ++y)
        for (int x = std::max(x0 - back, 0); x <= std::min(x0 + 1, picture.columns - 1); ++x)
            if (picture.region_of[y * picture.columns + x] != picture.region_of[around.address]) {
                other_regions_[std::clamp(y - y0, -1, 1) + 1] |= 1 << (std::clamp(x - x0, -1, 1) + 1);
                near_region_border_ = true;
            }
}

// May the case depend on CTUs of another region?
bool sao_block_keys_of_ctu::depends_on_region(int column, int row) const {
    if (!near_region_border_ || blocks_ < 4) return near_region_border_;
    // From step 3 on, all that was filtered before and matters belongs to this walk.
    const auto reach = [](int step, int last) { return (step < 3 ? 1 : 0) | 2 | (step == last ? 4 : 0); };
    const int columns = reach(column, steps_.last_column), rows = reach(row, steps_.last_row);
    for (int k = 0; k < 3; ++k)
        if (rows >> k & 1 && other_regions_[k] & columns) return true;
    return false;
}

sao_sides sao_block_keys_of_ctu::ordinary_sides(int column, int row) const {
    // Without a neighbour on the left the walk starts at step 1. One CTU further right, the 8 wide CTBs of a
    // plane meet the picture's first block at step 0.
    const auto before = [&](int step, bool has_neighbour, int first_block) {
        return first_block == 0 || (!has_neighbour && step == 1) ? back::none
               : step == 0                                       ? back::earlier
                                                                 : back::same_turn;
    };
    const int x = around_.column * blocks_ + column - 1, y = around_.row * blocks_ + row - 1;
    const auto after = [](int step, int last, bool end) {
        return step < last ? ahead::same_turn : end ? ahead::none : ahead::later;
    };
    back left = before(column, around_.has_left, x), top = before(row, around_.has_above, y);
    if (blocks_ == 1) {
        const uint32_t own = ctb_of(x, y);
        if (!exists(x - 1, y, own)) left = back::none;
        if (!exists(x, y - 1, own)) top = back::none;
    }
    return {left, top, after(column, steps_.last_column, around_.right_end),
            after(row, steps_.last_row, around_.bottom_end), false};
}

sao_block_case sao_block_keys_of_ctu::at(int column, int row) const {
    // A CTB of a single block has its neighbours two CTUs back.
    const bool slice_border_near =
        blocks_ == 1 ? picture_.several_slices : !around_.one_slice && (column < 2 || row < 2);
    if (slice_border_near || depends_on_region(column, row)) return near_border(column, row);
    return {ordinary_sides(column, row).key(), 0, around_.address, around_.address};
}

bool sao_block_keys_of_ctu::all_ordinary() const {
    return !near_region_border_ && (blocks_ == 1 ? !picture_.several_slices : around_.one_slice);
}

sao_block_case sao_block_keys_of_ctu::ordinary(const sao_blocks& b) const {
    const sao_sides first = ordinary_sides(b.column, b.row),
                    last = ordinary_sides(b.column + b.columns - 1, b.row + b.rows - 1);
    return {sao_sides(first.left, first.top, last.right, last.bottom, false).key(), 0, around_.address,
            around_.address};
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

// Blocks with equal turns are filtered in the same walk; a lower turn comes first.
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

sao_block_case sao_block_keys_of_ctu::near_border(int column, int row) const {
    const int x = around_.column * blocks_ + column - 1, y = around_.row * blocks_ + row - 1;
    const uint32_t own = ctb_of(x, y);

    unsigned flags = 0;
    bool other_tile = false;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            const bool inside = x + dx >= 0 && y + dy >= 0 && x + dx < wide_ && y + dy < high_;
            const uint32_t ctb = inside ? ctb_of(x + dx, y + dy) : own;
            if (!inside || !picture_.may_cross(own, ctb)) flags |= unreadable[dy + 1][dx + 1];
            other_tile = other_tile || picture_.apart(own, ctb);
        }

    // Planes with CTBs of 8 samples are always filtered in decoding order.
    if (blocks_ == 1) {
        sao_sides sides = ordinary_sides(column, row);
        sides.full = flags != implied_flags(sides) || (picture_.parallel && other_tile);
        return {sides.key(), flags, around_.address, around_.address};
    }

    const uint64_t mine = turn(x, y);
    const auto side = [&]<class Side>(Side, int dx, int dy) {
        if (!exists(x + dx, y + dy, own)) return Side::none;
        const uint64_t other = turn(x + dx, y + dy);
        return other == mine ? Side::same_turn : other < mine ? Side::earlier : Side::later;
    };
    sao_sides sides(side(back{}, -1, 0), side(back{}, 0, -1), side(ahead{}, 1, 0), side(ahead{}, 0, 1),
                    false);
    // Another task may be writing in a closed tile next door: a full case reads nothing there.
    sides.full = flags != implied_flags(sides) || (picture_.parallel && other_tile);

    // The four blocks around sample (8, 8) of a CTB can have four turns in nearly any order.
    const int px = x & -blocks_, py = y & -blocks_;
    if (x < px + 2 && y < py + 2 && px + 1 < wide_ && py + 1 < high_) {
        std::array<uint64_t, 4> turns;
        for (int k = 0; k < 4; ++k) turns[k] = turn(px + (k & 1), py + (k >> 1));
        int last = 0;
        for (int k = 1; k < 4; ++k)
            if (turns[k] >= turns[last]) last = k;
        const bool up_left_first = turns[0] == *std::min_element(turns.begin(), turns.end());
        if (!up_left_first || last != 3) {
            sides.full = true;
            flags |= deferred_corner | (last == x - px + 2 * (y - py) ? settled_corner : 0u);
        }
    }
    return {sides.key(), flags,
            sides.right == ahead::earlier ? address_of(walker(x + 1, y)) : around_.address,
            sides.bottom == ahead::earlier ? address_of(walker(x, y + 1)) : around_.address};
}

} // namespace hevc::decoder::Filter
