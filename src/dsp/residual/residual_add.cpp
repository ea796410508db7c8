#include "dsp/residual/residual_tables.hpp"

#include <algorithm>

// Residuals that no transform has to form.
namespace dec_hevc_core {
namespace {

// A residual beyond the sample range has no other effect than its end. With that out of the way all sums fit
// 16 bits, and the compiler uses as many lanes as there are.
template <unsigned BitDepth> constexpr int16_t max_sample = (1 << BitDepth) - 1;

template <unsigned BitDepth> int16_t limit(int16_t residual) {
    return std::max<int16_t>(std::min(residual, max_sample<BitDepth>), -max_sample<BitDepth>);
}

template <unsigned BitDepth> sample_of<BitDepth> add(sample_of<BitDepth> sample, int16_t limited) {
    const auto sum = int16_t(sample + limited);
    return sample_of<BitDepth>(std::max<int16_t>(std::min(sum, max_sample<BitDepth>), 0));
}

// The coefficient times 2^7, rounded and shifted by 20 - BitDepth.
template <unsigned BitDepth> int16_t skip_transform(int16_t coefficient) {
    if constexpr (BitDepth > 12)
        return int16_t(limit<BitDepth>(coefficient) << (BitDepth - 13));
    else
        return int16_t((coefficient >> (13 - BitDepth)) + (coefficient >> (12 - BitDepth) & 1));
}

template <unsigned BitDepth, int N, size_t RowStride, bool Skip>
void residual_add(const int16_t* residual, void* dst, uint16_t stride) {
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    for (int y = 0; y < N; y++, out += stride, residual += RowStride) {
        int16_t row[N]; // dst could be an alias of residual
        for (int x = 0; x < N; x++)
            row[x] = limit<BitDepth>(Skip ? skip_transform<BitDepth>(residual[x]) : residual[x]);
        for (int x = 0; x < N; x++) out[x] = add<BitDepth>(out[x], row[x]);
    }
}

template <unsigned BitDepth, int N> void dc_add(void* dst, int16_t dc, uint16_t stride) {
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    dc = limit<BitDepth>(dc);
    for (int y = 0; y < N; y++, out += stride)
        for (int x = 0; x < N; x++) out[x] = add<BitDepth>(out[x], dc);
}

void dc_add_stub(void*, int16_t, uint16_t) {}

} // namespace

constinit kernel_table<residual_add_fn, depth_rows, 4> transform_skip_add_table =
    make_table<kernel_table<residual_add_fn, depth_rows, 4>>([](auto depth, auto size) {
        return &residual_add<8 + depth, 4 << size, residual_block_stride, true>;
    });

constinit kernel_table<residual_add_fn, depth_rows, 4> bypass_add_table =
    make_table<kernel_table<residual_add_fn, depth_rows, 4>>(
        [](auto depth, auto size) { return &residual_add<8 + depth, 4 << size, 4 << size, false>; });

constinit kernel_table<dc_add_fn, depth_rows, transform_kinds> dc_add_table =
    make_table<kernel_table<dc_add_fn, depth_rows, transform_kinds>>([](auto depth, auto kind) -> dc_add_fn {
        if constexpr (kind == dst_4x4)
            return &dc_add_stub;
        else
            return &dc_add<8 + depth, transform_size(kind)>;
    });

} // namespace dec_hevc_core
