#include "core/ctu_records.hpp"

#include "platform/allocator.hpp"

namespace dec_hevc_core {

ctu_storage_layout::ctu_storage_layout(const geometry& g)
    : units_(1u << 2 * (g.ctb_log2 - g.min_cb_log2)), blocks_(1u << 2 * (g.ctb_log2 - g.min_tb_log2)) {
    motion_at_ = units_ * sizeof(cu_record);
    sao_at_ = motion_at_ + motion_units() * sizeof(mv_field);
    size_t end = sao_at_ + sizeof(sao_ctb_params);
    if (g.sao)
        for (unsigned c = 0; c < 3; ++c) {
            cell_[c] = (c ? g.deep_chroma : g.deep_luma) ? 2 : 1;
            line_size_[c] = round_up((9 + (size_t{1} << g.ctb_log2 >> (c != 0)) + 4) * cell_[c], 2);
            lines_at_[c] = end;
            end += 4 * line_size_[c];
        }
    blocks_at_ = end;
    // Records start on a cache line of their own: neighbouring CTUs may belong to different threads.
    record_size_ = round_up(end + blocks_ * sizeof(block_info), 64);
}

} // namespace dec_hevc_core
