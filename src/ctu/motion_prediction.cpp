#include "ctu/motion_prediction.hpp"

#include "core/picture.hpp"
#include "ctu/motion_scaling.hpp"
#include "platform/prefetch.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

motion_vector vector_of(const mv_field& motion, unsigned list) { return {motion.x[list], motion.y[list]}; }

void set(mv_field& motion, unsigned list, motion_vector vector, int ref_idx) {
    motion.x[list] = vector.x;
    motion.y[list] = vector.y;
    motion.ref_idx[list] = int16_t(ref_idx);
}

} // namespace

void motion_predictor::begin_segment(const Segment& segment) {
    const slice_header_t& header = segment.header;
    segment_ = &segment;
    poc_ = segment.picture.poc;
    lists_ = header.slice_type == slice_b ? 2 : 1;
    merge_level_ = segment.picture.pps->Log2ParMrgLevel;

    only_past_ = true;
    for (unsigned list = 0; list < lists_; ++list) {
        const auto is_past = [this](const reference_picture& reference) { return reference.poc <= poc_; };
        only_past_ &= std::ranges::all_of(segment.references[list], is_past);
    }

    collocated_ = nullptr;
    if (header.slice_temporal_mvp_enabled_flag) {
        const unsigned list = lists_ == 2 && !header.collocated_from_l0_flag;
        collocated_ = segment.references[list][header.collocated_ref_idx].picture;
    }
}

void motion_predictor::begin_ctu(const ctu_context& ctu) {
    const sps_t& sps = *ctu.sps;
    ctu_ = &ctu;
    ctb_log2_ = sps.CtbLog2SizeY;
    unit_log2_ = sps.MinCbLog2SizeY - 1u;
    row_log2_ = ctb_log2_ - unit_log2_;
    motion_ = ctu.data.motion;
    picture_right_ = sps.pic_width_in_luma_samples - ctu.luma_x;
    picture_bottom_ = sps.pic_height_in_luma_samples - ctu.luma_y;

    around_[0] = {ctu.above_left.motion, ctu.above.motion, ctu.above_right.motion};
    around_[1] = {ctu.left.motion, ctu.data.motion, nullptr};
}

void motion_predictor::store(int x, int y, int width, int height, const mv_field& motion) {
    fill_records(motion_ + (y >> unit_log2_ << row_log2_) + (x >> unit_log2_), size_t(width) >> unit_log2_,
                 motion, size_t(height) >> unit_log2_, size_t{1} << row_log2_);
}

// The block is predicted when its whole CTU has been parsed: by then its samples are in the cache.
void motion_predictor::prefetch_references(const prediction_block& block, const mv_field& motion) const {
    for (unsigned list = 0; list < lists_; ++list) {
        const auto& references = segment_->references[list];
        const auto index = unsigned(motion.ref_idx[list]);
        if (index >= references.count || !references[index].picture) continue;
        const auto& planes = references[index].picture->planes;
        const int x = ctu_->luma_x + block.x + (motion.x[list] >> 2);
        const int y = ctu_->luma_y + block.y + (motion.y[list] >> 2);
        for (const picture_plane& plane : planes) {
            const bool chroma = &plane != planes.data();
            const int before = chroma ? chroma_reach.before : luma_reach.before;
            const int around = chroma ? chroma_reach.both() : luma_reach.both();
            const ptrdiff_t size = plane.sample_size();
            const ptrdiff_t first = ((y >> chroma) - before) * plane.stride + (x >> chroma) - before;
            prefetch_rows(reinterpret_cast<uintptr_t>(plane.origin) + uintptr_t(first * size),
                          ((block.width >> chroma) + around) * size, plane.stride * size,
                          (block.height >> chroma) + around);
        }
    }
}

// ---- Neighbours (6.4.2) ----

const mv_field& motion_predictor::at(int x, int y) const {
    const mv_field* ctb = around_[(y >> ctb_log2_) + 1][(x >> ctb_log2_) + 1];
    if (!ctb) return no_motion;
    const int inside = (1 << ctb_log2_) - 1;
    return ctb[((y & inside) >> unit_log2_ << row_log2_) + ((x & inside) >> unit_log2_)];
}

// For places right or below, which may lie in this CTB or outside the picture.
bool motion_predictor::decoded_before(const prediction_block& block, int x, int y) const {
    if (x >= picture_right_ || y >= picture_bottom_) return false;
    if ((x | y) < 0) return true;
    if ((x | y) >> ctb_log2_) return false;
    return unit_index(*ctu_->sps, x, y) < block.unit;
}

const mv_field& motion_predictor::below_left(const prediction_block& block) const {
    const int x = block.x - 1, y = block.y + block.height;
    return decoded_before(block, x, y) ? at(x, y) : no_motion;
}

const mv_field& motion_predictor::above_right(const prediction_block& block) const {
    const int x = block.x + block.width, y = block.y - 1;
    const bool third_of_four = block.mode == part_NxN && block.index == 2; // the second lies there
    return third_of_four || decoded_before(block, x, y) ? at(x, y) : no_motion;
}

// ---- Merge mode (8.5.3.2.2 to 8.5.3.2.5) ----

mv_field motion_predictor::merge(const prediction_block& block, unsigned merge_idx) const {
    prediction_block whole = block;
    if (merge_level_ > 2 && block.coding_size == 8) {
        // The parts of such a coding block share one list.
        whole.x = block.coding_x, whole.y = block.coding_y;
        whole.width = whole.height = 8;
        whole.mode = part_2Nx2N, whole.index = 0;
    }
    mv_field motion = merge_candidate(whole, merge_idx);
    if (block.width + block.height == 12 && motion.ref_idx[0] >= 0 && motion.ref_idx[1] >= 0)
        set(motion, 1, {0, 0}, -1); // 8x4 and 4x8 are never predicted from two pictures
    return motion;
}

mv_field motion_predictor::merge_candidate(const prediction_block& block, unsigned merge_idx) const {
    const int left = block.x - 1, above = block.y - 1;
    const int right = block.x + block.width, below = block.y + block.height;
    // Blocks of one merge estimation region do not see each other.
    const auto outside = [&](int x, int y) { return ((x ^ block.x) | (y ^ block.y)) >> merge_level_ != 0; };
    const auto is = [&](std::initializer_list<part_mode> modes) {
        return block.index == 1 && std::find(modes.begin(), modes.end(), block.mode) != modes.end();
    };

    std::array<mv_field, 5> list;
    unsigned count = 0;
    const auto add = [&](const mv_field& motion) {
        list[count] = motion;
        return count++ == merge_idx;
    };

    // The second of two parts would only repeat the first.
    const mv_field& a1 = outside(left, below - 1) && !is({part_Nx2N, part_nLx2N, part_nRx2N})
                             ? at(left, below - 1)
                             : no_motion;
    if (a1.available() && add(a1)) return a1;
    const mv_field& b1 = outside(right - 1, above) && !is({part_2NxN, part_2NxnU, part_2NxnD})
                             ? at(right - 1, above)
                             : no_motion;
    if (b1.available() && a1 != b1 && add(b1)) return b1;
    const mv_field& b0 = outside(right, above) ? above_right(block) : no_motion;
    if (b0.available() && b1 != b0 && add(b0)) return b0;
    const mv_field& a0 = outside(left, below) ? below_left(block) : no_motion;
    if (a0.available() && a1 != a0 && add(a0)) return a0;
    if (count < 4) {
        const mv_field& b2 = outside(left, above) ? at(left, above) : no_motion;
        if (b2.available() && a1 != b2 && b1 != b2 && add(b2)) return b2;
    }

    motion_vector vectors[2]{};
    if (const unsigned found = temporal(block, lists_ == 2 ? 3 : 1, 0, vectors)) {
        mv_field motion = no_motion;
        for (unsigned x = 0; x < 2; ++x)
            if (found >> x & 1) set(motion, x, vectors[x], 0);
        if (add(motion)) return motion;
    }

    const auto& references = segment_->references;
    if (lists_ == 2) {
        static constexpr uint8_t pairs[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1}, // Table 8-6
                                                 {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};
        const unsigned originals = count;
        for (unsigned k = 0; k < originals * (originals - 1); ++k) {
            const mv_field &a = list[pairs[k][0]], &b = list[pairs[k][1]];
            if (a.ref_idx[0] < 0 || b.ref_idx[1] < 0) continue;
            if (references[0][a.ref_idx[0]].poc == references[1][b.ref_idx[1]].poc &&
                vector_of(a, 0) == vector_of(b, 1))
                continue;
            mv_field motion;
            set(motion, 0, vector_of(a, 0), a.ref_idx[0]);
            set(motion, 1, vector_of(b, 1), b.ref_idx[1]);
            if (add(motion)) return motion;
        }
    }

    const uint8_t* active = segment_->header.num_ref_idx_active;
    const unsigned usable = lists_ == 2 ? std::min(active[0], active[1]) : active[0];
    const unsigned zero = merge_idx - count; // place among the zero candidates
    const auto ref_idx = int16_t(zero < usable ? zero : 0);
    return {{}, {}, {ref_idx, lists_ == 2 ? ref_idx : int16_t{-1}}};
}

// ---- Vector prediction (8.5.3.2.6, 8.5.3.2.7) ----

// A vector of the neighbour that points to the same picture, from this list or the other one.
bool motion_predictor::same_reference(const mv_field& neighbour, unsigned list, int32_t poc,
                                      motion_vector& out) const {
    for (const unsigned x : {list, 1 - list}) {
        const int ref_idx = neighbour.ref_idx[x];
        if (ref_idx < 0 || segment_->references[x][ref_idx].poc != poc) continue;
        out = vector_of(neighbour, x);
        return true;
    }
    return false;
}

// Any vector, scaled to the distance of the picture in question.
bool motion_predictor::any_reference(const mv_field& neighbour, unsigned list, int ref_idx,
                                     motion_vector& out) const {
    const bool long_term = segment_->references[list][ref_idx].long_term;
    for (const unsigned x : {list, 1 - list}) {
        const int other = neighbour.ref_idx[x];
        if (other < 0 || segment_->references[x][other].long_term != long_term) continue;
        out = vector_of(neighbour, x);
        if (!long_term)
            out = scale(out, poc_distance(poc_, segment_->references[list][ref_idx].poc),
                        poc_distance(poc_, segment_->references[x][other].poc));
        return true;
    }
    return false;
}

motion_vector motion_predictor::predict(const prediction_block& block, unsigned list, int ref_idx,
                                        unsigned mvp_flag) const {
    const int32_t poc = segment_->references[list][ref_idx].poc;
    const int left = block.x - 1, above = block.y - 1;
    const mv_field &a0 = below_left(block), &a1 = at(left, block.y + block.height - 1);

    motion_vector a{}, b{};
    bool has_a = same_reference(a0, list, poc, a) || same_reference(a1, list, poc, a) ||
                 any_reference(a0, list, ref_idx, a) || any_reference(a1, list, ref_idx, a);
    if (has_a && mvp_flag == 0) return a;

    const mv_field &b0 = above_right(block), &b1 = at(block.x + block.width - 1, above),
                   &b2 = at(left, above);
    bool has_b = same_reference(b0, list, poc, b) || same_reference(b1, list, poc, b) ||
                 same_reference(b2, list, poc, b);
    if (!a0.available() && !a1.available()) {
        // Without a left neighbour, the one above stands in for it, and may be scaled in its own place.
        has_a = has_b, a = b;
        has_b = any_reference(b0, list, ref_idx, b) || any_reference(b1, list, ref_idx, b) ||
                any_reference(b2, list, ref_idx, b);
    }

    motion_vector candidates[3]{};
    unsigned count = 0;
    if (has_a) candidates[count++] = a;
    if (has_b && !(has_a && a == b)) candidates[count++] = b;
    if (count <= mvp_flag) {
        motion_vector vectors[2];
        if (temporal(block, 1u << list, ref_idx, vectors)) candidates[count] = vectors[list];
    }
    return candidates[mvp_flag];
}

// ---- Temporal candidates (8.5.3.2.8) ----

struct motion_predictor::collocated_block {
    const mv_field* motion;
    const Segment* segment; // whose lists its reference indices mean
};

// x, y: in this CTB or the one to the right.
bool motion_predictor::collocated_at(int x, int y, collocated_block& out) const {
    const uint32_t address = ctu_->address + uint32_t(x >> ctb_log2_);
    // Other pictures may be in flight.
    collocated_->wait_for_region(address, ctu_state::parsed);

    coding_tree_c& tree = *collocated_->tree;
    const int inside = (1 << ctb_log2_) - 1;
    out.motion = &tree.kept_motion(address, x & inside, y & inside);
    if (!out.motion->available()) return false;
    out.segment = &tree.segments[tree.segments.by_segment.region_of[address]];
    return out.segment->header.slice_type != slice_i; // I slices leave the motion that was there before
}

bool motion_predictor::collocated_vector(const collocated_block& from, unsigned list, int ref_idx,
                                         motion_vector& out) const {
    const mv_field& motion = *from.motion;
    unsigned x = 0;
    if (motion.ref_idx[0] < 0)
        x = 1;
    else if (motion.ref_idx[1] >= 0)
        x = only_past_ ? list : segment_->header.collocated_from_l0_flag;

    const reference_picture& theirs = from.segment->references[x][motion.ref_idx[x]];
    const reference_picture& ours = segment_->references[list][ref_idx];
    if (theirs.long_term != ours.long_term) return false;
    out = vector_of(motion, x);
    if (!ours.long_term)
        out = scale(out, poc_distance(poc_, ours.poc), poc_distance(collocated_->poc, theirs.poc));
    return true;
}

unsigned motion_predictor::temporal(const prediction_block& block, unsigned lists, int ref_idx,
                                    motion_vector (&out)[2]) const {
    if (!collocated_) return 0;
    const int right = block.x + block.width, below = block.y + block.height;
    const struct {
        bool usable;
        int x, y;
    } places[] = {{!(below >> ctb_log2_) && below < picture_bottom_ && right < picture_right_, right, below},
                  {true, block.x + block.width / 2, block.y + block.height / 2}};

    unsigned found = 0;
    collocated_block from;
    for (const auto& place : places) {
        if (!place.usable || !collocated_at(place.x, place.y, from)) continue;
        for (unsigned x = 0; x < 2; ++x)
            if ((lists & ~found) >> x & 1 && collocated_vector(from, x, ref_idx, out[x])) found |= 1u << x;
        if (found == lists) break;
    }
    return found;
}

} // namespace dec_hevc_core
