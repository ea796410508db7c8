#include "convert/rows/row_set.hpp"

#include "platform/processor.hpp"

namespace hevc::convert {

const row_set& best_rows() { return cpu_avx2_usable() ? rows_for_avx2 : rows_for_sse2; }

} // namespace hevc::convert
