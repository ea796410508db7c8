// Starts the decoding of a slice segment, or of its part in one tile or wavefront row (9.3.1).
#pragma once

#include "ctu/entropy.hpp"

#include <cstdint>

namespace dec_hevc_core {

class coding_tree_c;

// How a picture's CTUs are handed to tasks; slice segment data are cut into substreams accordingly.
enum class picture_division : uint8_t { plain, tiles, wavefront };

// Where a task stands in the slice segments of its picture. The loops over CTUs keep it up to date.
struct segment_position {
    uint32_t segment = 0;        // index in the picture of the one that holds the next CTU
    bool segment_ended = true;   // end_of_slice_segment_flag of the CTU before
    bool substream_ended = true; // the next CTU is the first of a tile or wavefront row
};

// Makes `entropy` ready for the first CTU of a slice segment, or of its part in one tile or CTB row
// (`region`: the tile's index or the row; 0 for plain pictures). Clears both flags of `at`. False: the
// context variables go on as they are; at the start of a wavefront row the caller then restores those of the
// row above. Throws bitstream_error when the segment has no such part.
bool begin_segment(entropy_c& entropy, const coding_tree_c& tree, segment_position& at,
                   picture_division division, uint32_t region = 0);

} // namespace dec_hevc_core
