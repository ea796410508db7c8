#include "filter/sao/block_case_body.hpp"

namespace hevc::decoder::Filter {

void sao_block_dispatch_16(unsigned sao_block_key, const sao_block_context<uint16_t>& block) {
    dispatch(sao_block_key, block);
}

} // namespace hevc::decoder::Filter
