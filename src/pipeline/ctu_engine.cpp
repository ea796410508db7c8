#include "pipeline/ctu_engine.hpp"

#include "core/decoder.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

ctu_engine::ctu_engine(const param_set_refs& refs)
    : decoder_(make_ctu_decoder(refs.decoder->memory(), *refs.sps, entropy)),
      filter_(Filter::make_ctu_filter(refs.sps->BitDepthY, refs.sps->BitDepthC)) {}

bool ctu_engine::decode_ctu(coding_tree_c& tree, uint32_t address) {
    std::atomic<ctu_state>& state = tree.picture.ctu(address);
    const ctu_context ctu = make_ctu_context(tree, address);
    decoder_->begin_ctu();
    const bool segment_ended = entropy.decode_coding_tree_unit(ctu);
    state.store(ctu_state::parsed, std::memory_order_release);
    decoder_->reconstruct_ctu(ctu);
    state.store(ctu_state::reconstructed, std::memory_order_release);
    filter_->filter_ctu(address);
    state.store(ctu_state::complete, std::memory_order_release);
    return segment_ended;
}

} // namespace hevc::decoder::pipeline
