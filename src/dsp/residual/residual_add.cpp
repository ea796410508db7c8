#include "dsp/residual/residual_tables.hpp"

#include <algorithm>

// Residuals that no transform has to form.
namespace dec_hevc_core {
namespace {

template <unsigned BitDepth, int N, class Residual> void add(void* dst, uint16_t stride, Residual residual) {
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    for (int y = 0; y < N; y++, out += stride)
        for (int x = 0; x < N; x++)
            out[x] = sample_of<BitDepth>(std::clamp(out[x] + residual(x, y), 0, (1 << BitDepth) - 1));
}

template <unsigned BitDepth, int N>
void transform_skip_add(const int16_t* block, void* dst, uint16_t stride) {
    add<BitDepth, N>(dst, stride, [=](int x, int y) {
        return (block[y * residual_block_stride + x] * 128 + (1 << (19 - BitDepth))) >> (20 - BitDepth);
    });
}

template <unsigned BitDepth, int N> void bypass_add(const int16_t* levels, void* dst, uint16_t stride) {
    add<BitDepth, N>(dst, stride, [=](int x, int y) { return levels[y * N + x]; });
}

template <unsigned BitDepth, int N> void dc_add(void* dst, int16_t dc, uint16_t stride) {
    add<BitDepth, N>(dst, stride, [=](int, int) { return dc; });
}

void dc_add_stub(void*, int16_t, uint16_t) {}

} // namespace

constinit kernel_table<residual_add_fn, depth_rows, 4> transform_skip_add_table =
    make_table<kernel_table<residual_add_fn, depth_rows, 4>>(
        [](auto depth, auto size) { return &transform_skip_add<8 + depth, 4 << size>; });

constinit kernel_table<residual_add_fn, depth_rows, 4> bypass_add_table =
    make_table<kernel_table<residual_add_fn, depth_rows, 4>>(
        [](auto depth, auto size) { return &bypass_add<8 + depth, 4 << size>; });

constinit kernel_table<dc_add_fn, depth_rows, transform_kinds> dc_add_table =
    make_table<kernel_table<dc_add_fn, depth_rows, transform_kinds>>([](auto depth, auto kind) -> dc_add_fn {
        if constexpr (kind == dst_4x4)
            return &dc_add_stub;
        else
            return &dc_add<8 + depth, transform_size(kind)>;
    });

} // namespace dec_hevc_core
