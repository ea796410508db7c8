#include "dsp/intra/intra_tables.hpp"

namespace dec_hevc_core {

void intra_tables_init() {}

} // namespace dec_hevc_core
