// Video, sequence and picture parameter sets (7.3.2): read, kept and made ready for the slices that use them.
#pragma once

#include "hevcin_records.h"
#include "syntax/bit_reader.hpp"
#include "syntax/parameter_set_history.hpp"

namespace dec_hevc_core {

class pps_history_t final : public parameter_set_history_c<pps_t, 64> {
public:
    using parameter_set_history_c::parameter_set_history_c;
    ~pps_history_t() override { clear(); }

private:
    void unused(pps_t& pps) override; // ends its Tiles
};

struct parameter_sets {
    explicit parameter_sets(const allocator_pair& memory) : vps(memory), sps(memory), pps(memory) {}

    void clear() { vps.clear(), sps.clear(), pps.clear(), refused_vps = 0; }

    parameter_set_store_t<vps_t> vps;
    parameter_set_store_t<sps_t> sps;
    pps_history_t pps;
    uint16_t refused_vps = 0; // bit i: the one with id i is sound, but not supported
};

// These read what follows the NAL unit header. A sound set is stored, and last_stored() names it; false and
// unchanged sets for a damaged one, or when there is no room. They throw std::bad_alloc.
bool parse_vps(parameter_set_store_t<vps_t>& store, bit_reader& reader);
bool parse_sps(parameter_set_store_t<sps_t>& store, bit_reader& reader);
bool parse_pps(pps_history_t& history, bit_reader& reader);

// Fills the derived fields when the first slice refers to the set.
void activate_sps(sps_t& sps);

// Completes the tile sizes, chooses the scaling lists and lays out the tiles for an activated SPS. Throws a
// bitstream_error when the two sets do not fit together, and std::bad_alloc.
void activate_pps(pps_t& pps, const sps_t& sps, const allocator_pair& memory);

} // namespace dec_hevc_core
