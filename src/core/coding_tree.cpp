#include "core/coding_tree.hpp"

#include "core/picture.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>

namespace dec_hevc_core {

std::byte* record_storage::reserve(const ctu_storage_layout::geometry& geometry, size_t size) {
    if (bytes_.capacity() < size || !(geometry_ == geometry)) {
        bytes_.release();
        bytes_.reserve(size);
        std::ranges::fill(bytes_.span(), std::byte{0});
        geometry_ = geometry;
    }
    return bytes_.data();
}

coding_tree_c::coding_tree_c(const allocator_pair& memory, picture_c& owner, const sps_t& sps)
    : CExtAllacator(memory),
      picture(owner),
      geometry(storage_geometry(sps)),
      layout(geometry),
      segments(memory, owner),
      kept_log2_(sps.CtbLog2SizeY - 4u),
      kept_motion_(memory, size_t{sps.PicSizeInCtbsY} << 2 * kept_log2_) {
    std::ranges::fill(kept_motion_.span(), no_motion);
}

void coding_tree_c::place_records(record_storage& storage, uint32_t kept) {
    const uint32_t places = layout.share_places(kept);
    records_ = storage.reserve(geometry, layout.record_size() * std::min(places, picture.ctu_count()));
}

void coding_tree_c::keep_motion(uint32_t ctb_address) {
    const mv_field* const motion = record(ctb_address).motion;
    const unsigned unit_log2 = geometry.min_cb_log2 - 1u, row_log2 = geometry.ctb_log2 - unit_log2;
    mv_field* kept = &kept_motion_[ctb_address << 2 * kept_log2_];
    for (unsigned y = 0; y < 1u << geometry.ctb_log2; y += 16)
        for (unsigned x = 0; x < 1u << geometry.ctb_log2; x += 16)
            *kept++ = motion[(y >> unit_log2 << row_log2) + (x >> unit_log2)];
}

void coding_tree_c::clear_kept_motion(uint32_t ctb_address) {
    std::fill_n(&kept_motion_[ctb_address << 2 * kept_log2_], size_t{1} << 2 * kept_log2_, no_motion);
}

void coding_tree_c::borrow_motion(uint32_t ctb_address, const coding_tree_c& from) {
    const auto& their_segments = from.segments.by_segment.region_of;
    if (their_segments.empty()) return; // there was no memory for them
    const Segment& theirs = from.segments[their_segments[ctb_address]];
    if (theirs.header.slice_type == slice_i) return; // it leaves the motion that was there before
    const auto& lists = segments[segments.by_segment.region_of[ctb_address]].references;
    for (uint32_t i = ctb_address << 2 * kept_log2_; i < (ctb_address + 1) << 2 * kept_log2_; ++i) {
        mv_field motion = from.kept_motion_[i];
        for (unsigned x = 0; x < 2; ++x)
            if (motion.ref_idx[x] >= lists[x].count) motion.ref_idx[x] = -1, motion.x[x] = motion.y[x] = 0;
        kept_motion_[i] = motion;
    }
}

ctu_storage_layout::geometry coding_tree_c::storage_geometry(const sps_t& sps) {
    return {sps.CtbLog2SizeY,  sps.MinCbLog2SizeY, sps.MinTbLog2SizeY,
            sps.BitDepthY > 8, sps.BitDepthC > 8,  sps.sample_adaptive_offset_enabled_flag != 0};
}

void coding_tree_c::clear_record(uint32_t ctb_address) {
    const sps_t& sps = *picture.sps;
    const int columns = sps.pic_width_in_luma_samples >> sps.CtbLog2SizeY;
    const int rows = sps.pic_height_in_luma_samples >> sps.CtbLog2SizeY;
    const auto column = int(ctb_address % sps.PicWidthInCtbsY), row = int(ctb_address / sps.PicWidthInCtbsY);
    // The filters count on it that no block reaches out of the picture.
    const bool whole = column < columns && row < rows;
    const uint8_t depth = whole ? 0 : sps.log2_diff_max_min_luma_coding_block_size;

    const ctu_data_record data = record(ctb_address);
    cu_record unit{};
    unit.flags = cu_record::intra;
    block_info block{};
    unit.depth = block.depth = depth;
    std::fill_n(data.units, layout.units(), unit);
    std::fill_n(data.blocks, layout.blocks(), block);
    std::fill_n(data.motion, layout.motion_units(), no_motion);
    *data.sao = {};
    clear_kept_motion(ctb_address);
}

} // namespace dec_hevc_core
