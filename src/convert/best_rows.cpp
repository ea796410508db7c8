// Which rows this processor gets: those for AVX2 if it has that.
#include "convert/rows/row_set.hpp"

#include "platform/processor.hpp"

namespace hevc::convert {

namespace {

const row_set& best_rows() { return cpu_avx2_usable() ? rows_for_avx2 : rows_for_sse2; }

} // namespace

const conversion_cell* find_conversion(cell_end from, int depth, cell_end to) {
    return best_rows().find_conversion(from, depth, to);
}
resampling_filter::horizontal_row resampling_filter::horizontal_row_for(int depth, bool plain_rows) const {
    return best_rows().horizontal_row_for(*this, depth, plain_rows);
}
resampling_filter::vertical_row resampling_filter::vertical_row_for(int depth, bool plain_rows) const {
    return best_rows().vertical_row_for(depth, plain_rows);
}
range_map::row_function range_map::row_for(int in_depth, int out_depth, bool plain_rows) const {
    return best_rows().range_row_for(*this, in_depth, out_depth, plain_rows);
}

} // namespace hevc::convert
