// All rows, for one kind of vector registers. With AVX2 they are twice as wide.
#pragma once

#include "convert/conversion_cells.hpp"
#include "convert/range_map.hpp"
#include "convert/resampling.hpp"

namespace hevc::convert {

struct row_set {
    // Null when there is no direct way.
    const conversion_cell* (*find_conversion)(cell_end from, int depth, cell_end to);
    resampling_filter::horizontal_row (*horizontal_row_for)(const resampling_filter& filter, int depth,
                                                            bool plain_rows);
    resampling_filter::vertical_row (*vertical_row_for)(int depth, bool plain_rows);
    range_map::row_function (*range_row_for)(const range_map& map, int in_depth, int out_depth,
                                             bool plain_rows);
};
extern const row_set rows_for_sse2, rows_for_avx2;

// The set for this processor.
const row_set& best_rows();

} // namespace hevc::convert
