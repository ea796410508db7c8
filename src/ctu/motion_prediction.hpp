// The motion of inter prediction blocks: kept by CTB, and predicted from its surroundings (8.5.3.2).
#pragma once

#include "ctu/ctu_context.hpp"

#include <array>
#include <cstdint>

namespace dec_hevc_core {

class Segment;
class picture_c;

struct motion_vector {
    int16_t x, y;
    bool operator==(const motion_vector&) const = default;
};

enum part_mode : uint8_t { // Table 7-10
    part_2Nx2N,
    part_2NxN,
    part_Nx2N,
    part_NxN,
    part_2NxnU,
    part_2NxnD,
    part_nLx2N,
    part_nRx2N
};

// Positions count luma samples inside the CTB.
struct prediction_block {
    int x, y, width, height;
    part_mode mode; // how its coding block is cut,
    unsigned index; // and which part it is
    unsigned unit;  // the coding block's first minimum coding block, in z-scan order
    int coding_x, coding_y, coding_size;
};

class motion_predictor {
public:
    // Of a P or B slice.
    void begin_segment(const Segment& segment);
    void begin_ctu(const ctu_context& ctu);

    // merge_idx: below MaxNumMergeCand.
    mv_field merge(const prediction_block& block, unsigned merge_idx) const;
    // The predictor that mvp_lX_flag chooses for a reference index of list X.
    motion_vector predict(const prediction_block& block, unsigned list, int ref_idx, unsigned mvp_flag) const;

    // Blocks that are parsed later see the motion stored here.
    void store(int x, int y, int width, int height, const mv_field& motion);
    void store(const prediction_block& block, const mv_field& motion) {
        store(block.x, block.y, block.width, block.height, motion);
        prefetch_references(block, motion);
    }

private:
    struct collocated_block;

    void prefetch_references(const prediction_block& block, const mv_field& motion) const;

    const mv_field& at(int x, int y) const;
    bool decoded_before(const prediction_block& block, int x, int y) const;
    const mv_field& below_left(const prediction_block& block) const;
    const mv_field& above_right(const prediction_block& block) const;

    mv_field merge_candidate(const prediction_block& block, unsigned merge_idx) const;
    bool same_reference(const mv_field& neighbour, unsigned list, int32_t poc, motion_vector& out) const;
    bool any_reference(const mv_field& neighbour, unsigned list, int ref_idx, motion_vector& out) const;

    bool collocated_at(int x, int y, collocated_block& out) const;
    bool collocated_vector(const collocated_block& from, unsigned list, int ref_idx,
                           motion_vector& out) const;
    // lists: bit X asks for list X. Returns those found.
    unsigned temporal(const prediction_block& block, unsigned lists, int ref_idx,
                      motion_vector (&out)[2]) const;

    const Segment* segment_ = nullptr;
    picture_c* collocated_ = nullptr; // null: no temporal candidates
    int32_t poc_ = 0;
    unsigned lists_ = 0;       // 1 in P slices, 2 in B slices
    bool only_past_ = false;   // no reference picture follows the current one in output order
    unsigned merge_level_ = 2; // Log2ParMrgLevel

    const ctu_context* ctu_ = nullptr;
    // The motion of the CTBs around the current one, [1][1]: null where it may not be used.
    std::array<std::array<const mv_field*, 3>, 3> around_{};
    mv_field* motion_ = nullptr;
    int picture_right_ = 0, picture_bottom_ = 0; // its size, as seen from this CTB
    unsigned ctb_log2_ = 0, unit_log2_ = 0, row_log2_ = 0;
};

} // namespace dec_hevc_core
