#include "syntax/tiles.hpp"

namespace dec_hevc_core {

Tiles::Tiles(const allocator_pair& memory)
    : CExtAllacator(memory),
      regions(memory),
      column_boundaries(memory),
      row_boundaries(memory),
      raster_to_tile_scan(memory),
      tile_scan_to_raster(memory) {}

void Tiles::clear() {
    for (auto* table : {&regions.starts, &regions.ends, &raster_to_tile_scan, &tile_scan_to_raster})
        table->clear();
    for (auto* table : {&regions.region_of, &column_boundaries, &row_boundaries}) table->clear();
}

void Tiles::configure(const sps_t& sps, const pps_t& pps) {
    clear();
    const uint32_t width = sps.PicWidthInCtbsY, height = sps.PicHeightInCtbsY, size = width * height;
    const auto boundaries = [](host_vector<uint16_t>& out, bool tiled, unsigned count, const uint16_t* sizes,
                               uint32_t whole) {
        out.assign(1, 0);
        if (!tiled) return out.push_back(uint16_t(whole));
        for (unsigned i = 0; i < count; ++i) out.push_back(uint16_t(out.back() + sizes[i]));
    };
    boundaries(column_boundaries, pps.tiles_enabled_flag, pps.num_tile_columns, pps.column_width, width);
    boundaries(row_boundaries, pps.tiles_enabled_flag, pps.num_tile_rows, pps.row_height, height);

    regions.region_of.assign(size, 0);
    if (rows() * columns() == 1) {
        regions.starts.assign(1, 0);
        regions.ends.assign(1, size);
        return;
    }

    // 6.5.1: tile by tile, and in raster scan inside each.
    raster_to_tile_scan.resize(size + 1);
    tile_scan_to_raster.reserve(size + 1);
    for (unsigned row = 0; row < rows(); ++row)
        for (unsigned column = 0; column < columns(); ++column) {
            const auto tile = uint16_t(regions.count());
            regions.starts.push_back(row_boundaries[row] * width + column_boundaries[column]);
            for (uint32_t y = row_boundaries[row]; y < row_boundaries[row + 1]; ++y)
                for (uint32_t x = column_boundaries[column]; x < column_boundaries[column + 1]; ++x) {
                    const uint32_t address = y * width + x;
                    regions.region_of[address] = tile;
                    raster_to_tile_scan[address] = uint32_t(tile_scan_to_raster.size());
                    tile_scan_to_raster.push_back(address);
                }
        }
    raster_to_tile_scan[size] = size;
    tile_scan_to_raster.push_back(size);
    regions.ends.assign(regions.starts.begin() + 1, regions.starts.end());
    regions.ends.push_back(size);
}

} // namespace dec_hevc_core
