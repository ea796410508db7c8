// NAL unit headers (7.3.1.2) and slice segment headers (7.3.6).
#pragma once

#include "hevcin_records.h"
#include "syntax/bit_reader.hpp"
#include "syntax/parameter_sets.hpp"

#include <array>
#include <span>

namespace dec_hevc_core {

// False for a unit that is no business of this decoder: a damaged header or another layer.
bool parse_nal_header(nal_header_t& header, bit_reader& reader);

// Where each substream starts, in bytes from the start of the slice segment data. There is one for every tile
// or row of CTBs, and the tallest pictures have 2048 rows.
struct substream_table {
    std::array<uint32_t, 2048> starts{};
    uint32_t count = 1;

    std::span<const uint32_t> span() const { return {starts.data(), count}; }
};

struct slice_context {
    parameter_sets& sets;
    // Where emulation prevention bytes were dropped, in received bytes from the unit's first one, ascending.
    std::span<const uint32_t> dropped_positions;
    substream_table& substreams; // to be filled; the header has room for some of them only
    // The picture that a first slice segment starts is the first one of a coded video sequence.
    bool first_of_sequence = false;
};

// Reads the header that follows `nal` and leaves the reader at the slice segment data. `header` holds the
// segment before, which a dependent one goes on with, and the picture order count that the next one is
// counted from. False, and an unchanged header, when it is damaged or names sets that are missing or do not
// fit. Makes the sets ready that it refers to; throws std::bad_alloc.
bool parse_slice_header(slice_header_t& header, const nal_header_t& nal, bit_reader& reader,
                        const slice_context& context);

// Copies a header along with its own reference picture set.
void copy_slice_header(slice_header_t& to, const slice_header_t& from);

} // namespace dec_hevc_core
