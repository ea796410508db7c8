#include "dsp/residual/residual_tables.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

template <int N, bool Lists>
void dequantise(const int16_t* levels, int16_t* block, uint64_t, int scale, int left, int right,
                uint8_t dc_factor, const uint8_t* factors) {
    // one factor serves a square of coefficients in blocks above 8x8
    constexpr int side = N < 8 ? N : 8, square = N / side;
    const int64_t scaled = int64_t(scale) << left, offset = 1 << (right - 1);
    for (int y = 0; y < N; y++)
        for (int x = 0; x < N; x++) {
            int factor = 1;
            if constexpr (Lists)
                factor = square > 1 && x + y == 0 ? dc_factor : factors[y / square * side + x / square];
            // up to 45 bits: a broken stream can reach them
            const int64_t value = (levels[y * N + x] * factor * scaled + offset) >> right;
            block[y * residual_block_stride + x] = int16_t(std::clamp<int64_t>(value, -32768, 32767));
        }
}

} // namespace

constinit kernel_table<dequant_fn, 2, 4> dequant_table = make_table<kernel_table<dequant_fn, 2, 4>>(
    [](auto lists, auto size) { return &dequantise<4 << size, lists == 1>; });

} // namespace dec_hevc_core
