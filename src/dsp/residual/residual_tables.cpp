#include "dsp/residual/residual_tables.hpp"

namespace dec_hevc_core {

void dequant_tables_init() {}
void transform_tables_init() {}

} // namespace dec_hevc_core
