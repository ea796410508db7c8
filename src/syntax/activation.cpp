// What the first slice that refers to a parameter set finds out about it.
#include "syntax/block_scans.hpp"
#include "syntax/parameter_sets.hpp"
#include "syntax/tiles.hpp"

#include <numeric>
#include <span>

namespace dec_hevc_core {

namespace {

void derive_block_sizes(sps_t& sps) {
    const unsigned min_cb = sps.MinCbLog2SizeY, min_tb = sps.MinTbLog2SizeY;
    const unsigned cb_range = sps.log2_diff_max_min_luma_coding_block_size;
    const unsigned ctb = min_cb + cb_range, tb_range = ctb - min_tb;

    sps.min_tbs_in_ctb = uint16_t(1u << 2 * tb_range);
    sps.min_cbs_in_ctb = uint8_t(1u << 2 * cb_range);
    sps.min_tbs_per_ctb_side = uint8_t(1u << tb_range);
    sps.min_cbs_per_ctb_side = uint8_t(1u << cb_range);
    sps.CtbLog2SizeY = uint8_t(ctb);
    sps.CtbSizeY = uint8_t(1u << ctb);
    sps.MaxTbLog2SizeY = uint8_t(min_tb + sps.log2_diff_max_min_luma_transform_block_size);
    sps.log2_samples_in_min_tb = uint8_t(2 * min_tb);
    sps.log2_min_tbs_in_min_cb = uint8_t(2 * (min_cb - min_tb));
    sps.log2_motion_units_per_ctb_side = uint8_t(cb_range + 1);
    if (sps.pcm_enabled_flag) {
        const unsigned min_pcm = sps.Log2MinIpcmCbSizeY;
        const unsigned max_pcm = min_pcm + sps.log2_diff_max_min_pcm_luma_coding_block_size;
        sps.MinIpcmCbSizeY = uint8_t(1u << min_pcm);
        sps.MaxIpcmCbSizeY = uint8_t(1u << max_pcm);
    }

    sps.cb_z_to_raster = z_to_raster(cb_range);
    sps.cb_raster_to_z = raster_to_z(cb_range);
    sps.tb_z_to_raster = z_to_raster(tb_range);
    sps.tb_raster_to_z = raster_to_z(tb_range);
}

void derive_picture_size(sps_t& sps) {
    const unsigned inside = sps.CtbSizeY - 1u;
    sps.PicWidthInCtbsY = uint16_t((sps.pic_width_in_luma_samples + inside) >> sps.CtbLog2SizeY);
    sps.PicHeightInCtbsY = uint16_t((sps.pic_height_in_luma_samples + inside) >> sps.CtbLog2SizeY);
    sps.PicSizeInCtbsY = uint32_t{sps.PicWidthInCtbsY} * sps.PicHeightInCtbsY;
}

// What decoding does without.
void derive_for_hosts(sps_t& sps) {
    const unsigned ctb = sps.CtbLog2SizeY, size = sps.CtbSizeY;
    const unsigned min_cb = sps.MinCbLog2SizeY, min_tb = sps.MinTbLog2SizeY;
    sps.MinCbSizeY = uint8_t(1u << min_cb);
    sps.MinTbSizeY = uint8_t(1u << min_tb);
    sps.MaxTbSizeY = uint8_t(1u << sps.MaxTbLog2SizeY);
    if (sps.pcm_enabled_flag)
        sps.Log2MaxIpcmCbSizeY = sps.Log2MinIpcmCbSizeY + sps.log2_diff_max_min_pcm_luma_coding_block_size;
    sps.log2_min_tbs_in_ctb = uint8_t(2 * (ctb - min_tb));
    sps.log2_min_cbs_in_ctb = uint8_t(2 * (ctb - min_cb));
    sps.log2_min_tbs_per_ctb_side = uint8_t(ctb - min_tb);
    sps.motion_units_per_ctb_side = uint8_t(1u << sps.log2_motion_units_per_ctb_side);
    sps.missing_columns = uint8_t(-sps.pic_width_in_luma_samples & (size - 1));
    sps.missing_rows = uint8_t(-sps.pic_height_in_luma_samples & (size - 1));

    sps.tb_corners = corner_blocks(ctb, min_tb, block_order::z_scan);
    sps.cb_corners = corner_blocks(ctb, min_cb, block_order::z_scan);
    sps.motion_corners = corner_blocks(ctb, min_cb - 1, block_order::raster);
    const unsigned luma_side = size / 8 + 1, chroma_side = luma_side / 2 + 1;
    sps.grid_size = uint8_t(size / 8);
    if (sps.sample_adaptive_offset_enabled_flag) {
        sps.sao_luma_line = uint8_t(size + 9);
        sps.sao_chroma_line = uint8_t(size / 2 + 9);
    }
    sps.sao_lines = uint16_t(sps.sao_luma_line + 2 * sps.sao_chroma_line);
    sps.luma_corners_per_side = uint8_t(luma_side);
    sps.luma_corners = uint8_t(luma_side * luma_side);
    sps.chroma_corners_per_side = uint8_t(chroma_side);
    sps.chroma_corners = uint8_t(chroma_side * chroma_side);
}

// Sizes in CTBs of the tile columns or rows that share `total` CTBs (6.5.1).
void complete_tile_sizes(std::span<uint16_t> sizes, bool uniform, uint32_t total) {
    const auto count = uint32_t(sizes.size());
    if (count > total) throw_bitstream_error();
    if (uniform) {
        for (uint32_t i = 0; i < count; ++i) sizes[i] = uint16_t((i + 1) * total / count - i * total / count);
        return;
    }
    const uint32_t coded = std::accumulate(sizes.begin(), sizes.end() - 1, uint32_t{0});
    if (coded >= total) throw_bitstream_error();
    sizes.back() = uint16_t(total - coded);
}

} // namespace

void activate_sps(sps_t& sps) {
    derive_block_sizes(sps);
    derive_picture_size(sps);
    derive_for_hosts(sps);
    sps.activated = 1;
}

void activate_pps(pps_t& pps, const sps_t& sps, const allocator_pair& memory) {
    pps.activated = 0;
    if (pps.diff_cu_qp_delta_depth > sps.log2_diff_max_min_luma_coding_block_size ||
        pps.Log2ParMrgLevel > sps.CtbLog2SizeY || (pps.extension_tools && sps.profile_reserved_bits))
        throw_bitstream_error();
    pps.qp_group_size = uint8_t(sps.CtbSizeY >> pps.diff_cu_qp_delta_depth);
    pps.min_qp_group_depth = // for hosts
        sps.log2_diff_max_min_luma_coding_block_size - pps.diff_cu_qp_delta_depth;

    complete_tile_sizes({pps.column_width, pps.num_tile_columns}, pps.uniform_spacing_flag,
                        sps.PicWidthInCtbsY);
    complete_tile_sizes({pps.row_height, pps.num_tile_rows}, pps.uniform_spacing_flag, sps.PicHeightInCtbsY);

    const bool own_lists = sps.scaling_list_enabled_flag && pps.pps_scaling_list_data_present_flag;
    const scaling_list_t& lists = own_lists ? pps.scaling_list : sps.scaling_list;
    pps.scaling_factors = lists.list;
    pps.scaling_dc = lists.dc;
    pps.scaling_list_enabled_flag = sps.scaling_list_enabled_flag;

    if (!pps.tiles) pps.tiles = make_object<Tiles>(memory).release();
    Tiles::of(pps).configure(sps, pps);
    pps.sps_sequence_number = sps.sequence_number;
    pps.activated = 1;
}

void pps_history_t::unused(pps_t& pps) {
    delete static_cast<Tiles*>(pps.tiles);
    pps.tiles = nullptr;
}

} // namespace dec_hevc_core
