// Syntax decoding of coding-tree units (7.3.8): from slice segment data to the records of a CTU.
#pragma once

#include "ctu/cabac.hpp"
#include "ctu/coeff_buffers.hpp"
#include "ctu/ctu_context.hpp"

#include <cstdint>

namespace dec_hevc_core {

class Segment;

// The motion of the luma sample at (x, y) inside a CTB is ctu.data.motion[motion_index(sps, x, y)].
unsigned motion_index(const sps_t& sps, unsigned x, unsigned y);

// What one decoding task knows between CTUs: the arithmetic decoder, its slice segment and the QP predictor.
class entropy_c {
public:
    // The slice segment whose header and reference lists the next CTUs follow.
    void set_segment(const Segment& segment);
    // At the start of a slice, a tile or a wavefront row: qPY_PREV is SliceQpY (8.6.1).
    void reset_qp_predictor();

    // Fills the CTU's units, blocks, motion (P and B slices), SAO parameters and levels. `levels` must have
    // been cleared. Returns end_of_slice_segment_flag; throws bitstream_error.
    bool decode_coding_tree_unit(const ctu_context& ctu);

    cabac_decoder cabac;
    coeff_buffers* levels = nullptr; // set by the CtuDecoder that owns them
};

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
