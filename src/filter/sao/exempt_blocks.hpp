// Blocks whose samples SAO leaves as they are: lossless ones, and those of PCM samples if the stream wants
// it.
#pragma once

#include "filter/sao/block_keys.hpp"

namespace hevc::decoder::Filter {

// Does the walk of a CTU touch any? Without those that wait for the finishing pass, which may still be in
// decoding.
bool touches_exempt(const filter_picture& picture, const ctu_surroundings& around, bool with_waiting);

// Is this block of 8x8 luma samples exempt?
bool is_exempt(const filter_picture& picture, const ctu_surroundings& around, const sao_blocks& block);

// A block of 8x8 chroma samples covers four of luma. True when all of these are exempt; where only some are,
// its case learns which quarters keep their samples.
bool exempt_quarters(const filter_picture& picture, const ctu_surroundings& around, const sao_blocks& block,
                     sao_block_case& sao);

} // namespace hevc::decoder::Filter
