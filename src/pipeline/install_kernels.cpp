#include "core/pipeline_queue.hpp"
#include "dsp/filter/deblock_tables.hpp"
#include "dsp/filter/sao_tables.hpp"
#include "dsp/inter/inter_tables.hpp"
#include "dsp/intra/intra_tables.hpp"
#include "dsp/residual/residual_tables.hpp"

namespace hevc::decoder::pipeline {

void install_kernels() {
    using namespace dec_hevc_core;
    intra_tables_init();
    inter_tables_init();
    transform_tables_init();
    dequant_tables_init();
    deblock_tables_init();
    sao_tables_init();
}

} // namespace hevc::decoder::pipeline
