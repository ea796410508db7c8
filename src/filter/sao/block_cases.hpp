// SAO of one block, in place, while the walk over the picture goes on. It has 8x8 samples, or is made of
// several such blocks that are filtered together.
//
// The deltas of a block's last column and row must wait until the blocks behind them have compared samples.
// Inside a walk they wait in the delta buffer; between the walks of two CTUs they wait in lines that belong
// to the CTUs. The block's key says, side by side, where the neighbour's deltas are and who adds them.
#pragma once

#include "dsp/filter/sao_tables.hpp"

#include <array>

namespace hevc::decoder::Filter {

using dec_hevc_core::sao_area;
using dec_hevc_core::sao_delta;
using dec_hevc_core::sao_params;

// When a neighbour is filtered: a turn is one walk over a CTU, and the codes compare the neighbour's turn
// with the block's. `none`: there is no neighbour that the filter may use.
enum class back : unsigned { same_turn, earlier, none, later };      // on the left, above
enum class ahead : unsigned { same_turn, later, none, earlier = 4 }; // on the right, below

// Fields of a `sao_block_key`.
struct sao_sides {
    back left, top;
    ahead right, bottom;
    bool full; // corner_flags hold more than the sides can say

    constexpr sao_sides(back l, back t, ahead r, ahead b, bool f)
        : left(l), top(t), right(r), bottom(b), full(f) {}
    constexpr explicit sao_sides(unsigned key)
        : sao_sides(back(key & 3), back(key >> 2 & 3), ahead(key >> 4 & 7), ahead(key >> 7 & 7),
                    key >> 10 & 1) {}
    constexpr unsigned key() const {
        return unsigned(left) | unsigned(top) << 2 | unsigned(right) << 4 | unsigned(bottom) << 7 |
               unsigned{full} << 10;
    }
};
inline constexpr unsigned sao_block_key_count = 2048;

// Read in full cases only.
enum sao_corner_flags : unsigned {
    no_up_left = 1 << 0, // these neighbours may not be read
    no_down_right = 1 << 1,
    no_up_right = 1 << 3,
    no_down_left = 1 << 4,
    no_left = 1 << 5,
    no_up = 1 << 6,
    no_right = 1 << 7,
    no_down = 1 << 8,
    deferred_corner = 1 << 2, // the block's corner at sample (8, 8) of its CTB goes through the corner record
    settled_corner = 1 << 9,  // this block is the last of the four there and adds the record
    exempt_quarter = 1 << 10, // << k: 4x4 quarter k (raster order) keeps its samples
};
// The flags of the neighbours: [row][column], with the block itself in the middle.
inline constexpr unsigned unreadable[3][3] = {
    {no_up_left, no_up, no_up_right}, {no_left, 0, no_right}, {no_down_left, no_down, no_down_right}};

// Lines of deferred deltas. Those of rows start with the cell of column -8 of the CTB, those of columns with
// row -8.
enum sao_line : uint8_t {
    above_pending,      // last row of the CTU above
    left_pending,       // last column of the CTU to the left
    above_left_pending, // last row of the CTB that holds the block, and behind it the corner record
    top_handover,       // first rows that wait for a later turn above
    left_handover,      // first columns that wait for a later turn on the left
    right_out,          // this turn's last column
    bottom_out,         // this turn's last row
    sao_line_count
};

template <class Sample> struct sao_block_context {
    sao_area<Sample> area; // from the block's first sample on
    const sao_params* params;
    std::array<sao_delta<Sample>*, sao_line_count> lines;
    int x, y;          // of the block, relative to the CTB whose walk it is; -8 in the first column and row
    int width, height; // in steps of 8; 4 less at a picture edge that cuts a chroma block
    int ctb_size;      // of the plane
    int depth;         // bit depth
    unsigned corner_flags;
};

// A key that nothing produces has no case and does nothing.
void sao_block_dispatch_8(unsigned sao_block_key, const sao_block_context<uint8_t>& block);
void sao_block_dispatch_16(unsigned sao_block_key, const sao_block_context<uint16_t>& block);

template <class Sample>
void sao_block_dispatch(unsigned sao_block_key, const sao_block_context<Sample>& block) {
    if constexpr (sizeof(Sample) == 1)
        sao_block_dispatch_8(sao_block_key, block);
    else
        sao_block_dispatch_16(sao_block_key, block);
}

} // namespace hevc::decoder::Filter
