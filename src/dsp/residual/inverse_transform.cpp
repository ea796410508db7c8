#include "dsp/residual/residual_tables.hpp"
#include "dsp/residual/transform_matrix.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

template <int N>
constexpr auto odd_rows = [] { // [i][n] = row 2i + 1
    std::array<std::array<int, N / 2>, N / 2> rows{};
    for (int i = 0; i < N / 2; i++)
        for (int n = 0; n < N / 2; n++) rows[i][n] = dct_coefficient<N>(2 * i + 1, n);
    return rows;
}();

// N-point inverse DCT of in[0], in[step], ...: even frequencies are an N/2-point one, and odd frequencies
// give the second half of the samples the opposite sign.
template <int N> void inverse_dct(const int16_t* in, int step, int offset, int* out) {
    if constexpr (N == 1) {
        out[0] = 64 * in[0] + offset;
    } else {
        int even[N / 2];
        inverse_dct<N / 2>(in, 2 * step, offset, even);
        for (int n = 0; n < N / 2; n++) {
            int odd = 0;
            for (int i = 0; i < N / 2; i++) odd += odd_rows<N>[i][n] * in[(2 * i + 1) * step];
            out[n] = even[n] + odd;
            out[N - 1 - n] = even[n] - odd;
        }
    }
}

void inverse_dst(const int16_t* in, int step, int offset, int* out) {
    for (int n = 0; n < 4; n++) {
        out[n] = offset;
        for (int k = 0; k < 4; k++) out[n] += dst_matrix[k][n] * in[k * step];
    }
}

// Transforms the columns of `in` and writes them as the rows of `out`.
template <transform_kind Kind> void stage(const int16_t* in, int16_t* out, int shift) {
    constexpr int N = transform_size(Kind);
    for (int j = 0; j < N; j++) {
        int sums[N];
        if constexpr (Kind == dst_4x4)
            inverse_dst(in + j, residual_block_stride, 1 << (shift - 1), sums);
        else
            inverse_dct<N>(in + j, residual_block_stride, 1 << (shift - 1), sums);
        for (int n = 0; n < N; n++)
            out[j * residual_block_stride + n] = int16_t(std::clamp(sums[n] >> shift, -32768, 32767));
    }
}

template <unsigned BitDepth, transform_kind Kind>
void inv_transform_add(void* dst, const int16_t* block, uint64_t coded, uint16_t stride) {
    constexpr int N = transform_size(Kind);
    int16_t coefficients[N * residual_block_stride]{};
    for (size_t y = 0; y < N; y++)
        if (coded >> y / 4 * 8 & 0xFF)
            std::copy_n(block + y * residual_block_stride, N, coefficients + y * residual_block_stride);
    int16_t columns[N * residual_block_stride], residual[N * residual_block_stride];
    stage<Kind>(coefficients, columns, 7);
    stage<Kind>(columns, residual, 20 - BitDepth);
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    for (int y = 0; y < N; y++, out += stride)
        for (int x = 0; x < N; x++)
            out[x] = sample_of<BitDepth>(
                std::clamp(out[x] + residual[y * residual_block_stride + x], 0, (1 << BitDepth) - 1));
}

} // namespace

constinit kernel_table<inv_transform_add_fn, depth_rows, transform_kinds> inv_transform_add_table =
    make_table<kernel_table<inv_transform_add_fn, depth_rows, transform_kinds>>(
        [](auto depth, auto kind) { return &inv_transform_add<8 + depth, transform_kind(kind())>; });

} // namespace dec_hevc_core
