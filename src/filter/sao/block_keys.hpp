// How SAO sees the blocks around a block, whose filter is chosen by that.
#pragma once

#include "filter/ctu_surroundings.hpp"
#include "filter/sao/block_cases.hpp"

namespace hevc::decoder::Filter {

// Which case a block takes, and whose lines it shares.
struct sao_block_case {
    unsigned key;          // sao_block_key
    unsigned corner_flags; // of full cases
    uint32_t right_from;   // CTU whose first-column line the block takes over when right is `earlier`
    uint32_t below_from;   // CTU whose first-row line it takes over when bottom is `earlier`
};

// 8x8 blocks that are filtered together, as steps of the walk.
struct sao_blocks {
    int column, row, columns, rows;
};

// Neighbours that the sides alone declare unreadable.
constexpr unsigned implied_flags(const sao_sides& s) {
    return (s.left == back::none ? no_up_left | no_left | no_down_left : 0u) |
           (s.top == back::none ? no_up_left | no_up | no_up_right : 0u) |
           (s.right == ahead::none ? no_up_right | no_right | no_down_right : 0u) |
           (s.bottom == ahead::none ? no_down_left | no_down | no_down_right : 0u);
}

// Names the cases of the blocks in one CTU's walk over a plane.
//
// In nearly every walk, a block has the case of its place. Only near the borders of slices and of regions
// that are filtered by different tasks does it depend on who filters the neighbours, and when.
class sao_block_keys_of_ctu {
public:
    // blocks: 8x8 blocks per CTB side of the plane.
    sao_block_keys_of_ctu(const filter_picture& picture, const ctu_surroundings& around, int blocks,
                          const picture_plane& plane);

    const ctu_surroundings& around() const { return around_; }
    const walk_range& steps() const { return steps_; }

    // No border is near.
    bool all_ordinary() const;

    // The walk falls into parts whose blocks have neighbours of the same kind, so that they can be filtered
    // together. Returns the first step behind the part that begins at this one.
    int end_of_columns(int column) const {
        return end_of_part(column, steps_.last_column, last_column_alone_);
    }
    int end_of_rows(int row) const { return end_of_part(row, steps_.last_row, last_row_alone_); }

    // The case of such blocks, as if they were one.
    sao_block_case of(const sao_blocks& blocks) const {
        return all_ordinary() ? ordinary(blocks) : near_border(blocks);
    }

private:
    bool exists(int x, int y, uint32_t from) const;
    struct place {
        int column, row; // of a CTU
    };
    uint32_t address_of(place ctu) const { return ctu.row * picture_.columns + ctu.column; }
    uint32_t ctb_of(int x, int y) const { return address_of({x >> blocks_log2_, y >> blocks_log2_}); }
    place walker(int x, int y) const;
    uint64_t turn(int x, int y) const;
    int end_of_part(int step, int last, bool last_alone) const;
    sao_sides ordinary_sides(const sao_blocks& blocks) const;
    sao_block_case ordinary(const sao_blocks& blocks) const;
    sao_block_case near_border(const sao_blocks& blocks) const;

    const filter_picture& picture_;
    const ctu_surroundings& around_;
    int blocks_, blocks_log2_, wide_, high_; // blocks in a CTB side, in the plane's rows and columns
    walk_range steps_;
    bool near_region_border_ = false, last_column_alone_ = false, last_row_alone_ = false;
};

} // namespace hevc::decoder::Filter
