#include "dsp/inter/inter_tables.hpp"

namespace dec_hevc_core {

void inter_tables_init(uint32_t, bool) {}

} // namespace dec_hevc_core
