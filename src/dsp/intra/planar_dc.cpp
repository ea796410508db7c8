#include "dsp/intra/intra_tables.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

template <class Sample, int N> void planar(void* dst, const void* top, const void* left, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    const int right = t[N], below = l[N];
    for (int y = 0; y < N; y++, out += stride)
        for (int x = 0; x < N; x++)
            out[x] = Sample(
                ((N - 1 - x) * l[y] + (x + 1) * right + (N - 1 - y) * t[x] + (y + 1) * below + N) / (2 * N));
}

template <class Sample, int N, bool FilterEdges>
void dc(void* dst, const void* top, const void* left, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    int sum = N;
    for (int i = 0; i < N; i++) sum += t[i] + l[i];
    const int mean = sum / (2 * N);
    for (int y = 0; y < N; y++) std::fill_n(out + y * stride, N, Sample(mean));
    if constexpr (FilterEdges) {
        out[0] = Sample((t[0] + l[0] + 2 * mean + 2) >> 2);
        for (int i = 1; i < N; i++) {
            out[i] = Sample((t[i] + 3 * mean + 2) >> 2);
            out[i * stride] = Sample((l[i] + 3 * mean + 2) >> 2);
        }
    }
}

} // namespace

constinit kernel_table<intra_two_ref_fn, depth_rows, 4> intra_planar_table =
    make_table<kernel_table<intra_two_ref_fn, depth_rows, 4>>(
        [](auto depth, auto size) { return &planar<sample_of<8 + depth>, 4 << size>; });

constinit kernel_table<intra_two_ref_fn, depth_rows, 4, 2> intra_dc_table =
    make_table<kernel_table<intra_two_ref_fn, depth_rows, 4, 2>>([](auto depth, auto size, auto luma) {
        return &dc<sample_of<8 + depth>, 4 << size, (luma && size < 3)>;
    });

} // namespace dec_hevc_core
