// How a picture is divided into tiles.
#pragma once

#include "hevcin_records.h"
#include "platform/allocator.hpp"

#include <cstdint>

namespace dec_hevc_core {

// Regions of coding-tree blocks (CTBs) that follow each other in decoding order. Addresses are in raster
// scan.
struct Breakdown {
    explicit Breakdown(const allocator_pair& memory) : starts(memory), ends(memory), region_of(memory) {}

    uint32_t count() const { return uint32_t(starts.size()); }

    host_vector<uint32_t> starts;    // first CTB of each region
    host_vector<uint32_t> ends;      // first CTB after it in decoding order, PicSizeInCtbsY after the last
    host_vector<uint16_t> region_of; // by CTB
};

// The tiles of a PPS, laid out for the SPS that it is used with. Without tiles: one that covers the picture.
class Tiles : public CExtAllacator {
public:
    explicit Tiles(const allocator_pair& memory);

    static Tiles& of(const pps_t& pps) { return *static_cast<Tiles*>(pps.tiles); }

    // Needs the SPS's derived fields and the PPS's complete column widths and row heights.
    void configure(const sps_t& sps, const pps_t& pps);
    void clear();

    uint32_t columns() const { return uint32_t(column_boundaries.size()) - 1; }
    uint32_t rows() const { return uint32_t(row_boundaries.size()) - 1; }
    uint32_t count() const { return regions.count(); }

    // 6.5.1; an address of PicSizeInCtbsY, just past the last CTB, maps to itself.
    uint32_t to_tile_scan(uint32_t raster) const {
        return raster_to_tile_scan.empty() ? raster : raster_to_tile_scan[raster];
    }
    uint32_t to_raster(uint32_t tile_scan) const {
        return tile_scan_to_raster.empty() ? tile_scan : tile_scan_to_raster[tile_scan];
    }

    Breakdown regions;
    host_vector<uint16_t> column_boundaries, row_boundaries; // colBd, rowBd: one more than there are tiles
    host_vector<uint32_t> raster_to_tile_scan, tile_scan_to_raster; // empty with one tile
};

} // namespace dec_hevc_core
