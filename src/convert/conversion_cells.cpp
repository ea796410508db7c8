#include "convert/row_set.hpp"

#include "platform/processor.hpp"

namespace hevc::convert {

const row_set& best_rows() { return cpu_avx2_usable() ? rows_for_avx2 : rows_for_sse2; }

const conversion_cell* find_conversion(cell_end from, int depth, cell_end to) {
    return best_rows().find_conversion(from, depth, to);
}
resampling_filter::horizontal_row resampling_filter::row_of_columns(int depth, bool plain_rows) const {
    return best_rows().columns_of(*this, depth, plain_rows);
}
resampling_filter::vertical_row resampling_filter::row_of_rows(int depth, bool plain_rows) const {
    return best_rows().rows_of(depth, plain_rows);
}
range_map::row_function range_map::row(int in_depth, int out_depth, bool plain_rows) const {
    return best_rows().range_of(*this, in_depth, out_depth, plain_rows);
}

} // namespace hevc::convert
