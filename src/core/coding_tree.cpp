#include "core/coding_tree.hpp"

#include <algorithm>

namespace dec_hevc_core {

coding_tree_c::coding_tree_c(const allocator_pair& memory, picture_c& owner, const sps_t& sps)
    : CExtAllacator(memory),
      picture(owner),
      geometry(storage_geometry(sps)),
      layout(geometry),
      segments(memory, owner),
      block_(memory, layout.record_size() * sps.PicSizeInCtbsY) {}

ctu_storage_layout::geometry coding_tree_c::storage_geometry(const sps_t& sps) {
    return {sps.CtbLog2SizeY,  sps.MinCbLog2SizeY, sps.MinTbLog2SizeY,
            sps.BitDepthY > 8, sps.BitDepthC > 8,  sps.sample_adaptive_offset_enabled_flag != 0};
}

void coding_tree_c::clear_record(uint32_t ctb_address) {
    const ctu_data_record data = record(ctb_address);
    cu_record unit{};
    unit.flags = cu_record::intra;
    std::fill_n(data.units, layout.units(), unit);
    std::fill_n(data.blocks, layout.blocks(), block_info{});
    std::fill_n(data.motion, layout.motion_units(), mv_field{{}, {}, {-1, -1}});
    *data.sao = {};
}

} // namespace dec_hevc_core
