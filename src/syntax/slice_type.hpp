// The values of slice_type (Table 7-7).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum slice_type : uint8_t { slice_b, slice_p, slice_i };

} // namespace dec_hevc_core
