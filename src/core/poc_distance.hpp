// How far two pictures are apart.
#pragma once

#include <cstdint>

namespace dec_hevc_core {

// DiffPicOrderCnt (8-2). Modulo 2^32, as a hostile stream may name any two pictures.
constexpr int32_t poc_distance(int32_t a, int32_t b) { return int32_t(uint32_t(a) - uint32_t(b)); }
static_assert(poc_distance(INT32_MIN, INT32_MAX) == 1); // a constant expression, so nothing overflows

} // namespace dec_hevc_core
