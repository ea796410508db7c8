#include "dsp/residual/residual_tables.hpp"
#include "dsp/residual/transform_matrix.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

// ---- Scaling of levels

template <int N, bool Lists>
void dequantise(const int16_t* levels, int16_t* block, uint64_t, int scale, int left, int right,
                uint8_t dc_factor, const uint8_t* factors) {
    // one factor serves a square of coefficients in blocks above 8x8
    constexpr int side = N < 8 ? N : 8, square = N / side;
    const int64_t scaled = int64_t(scale) << left, offset = 1 << (right - 1);
    for (int y = 0; y < N; ++y)
        for (int x = 0; x < N; ++x) {
            int factor = 1;
            if constexpr (Lists)
                factor = square > 1 && x + y == 0 ? dc_factor : factors[y / square * side + x / square];
            // up to 45 bits: a broken stream can reach them
            const int64_t value = (levels[y * N + x] * factor * scaled + offset) >> right;
            block[y * residual_block_stride + x] = int16_t(std::clamp<int64_t>(value, -32768, 32767));
        }
}

// ---- Inverse transforms

template <int N>
constexpr auto odd_rows = [] { // [i][n] = row 2i + 1
    std::array<std::array<int, N / 2>, N / 2> rows{};
    for (int i = 0; i < N / 2; ++i)
        for (int n = 0; n < N / 2; ++n) rows[i][n] = dct_coefficient<N>(2 * i + 1, n);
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
        for (int n = 0; n < N / 2; ++n) {
            int odd = 0;
            for (int i = 0; i < N / 2; ++i) odd += odd_rows<N>[i][n] * in[(2 * i + 1) * step];
            out[n] = even[n] + odd;
            out[N - 1 - n] = even[n] - odd;
        }
    }
}

void inverse_dst(const int16_t* in, int step, int offset, int* out) {
    for (int n = 0; n < 4; ++n) {
        out[n] = offset;
        for (int k = 0; k < 4; ++k) out[n] += dst_matrix[k][n] * in[k * step];
    }
}

// Transforms the columns of `in` and writes them as the rows of `out`.
template <transform_kind Kind> void stage(const int16_t* in, int16_t* out, int shift) {
    constexpr int N = transform_size(Kind);
    for (int j = 0; j < N; ++j) {
        int sums[N];
        if constexpr (Kind == dst_4x4)
            inverse_dst(in + j, residual_block_stride, 1 << (shift - 1), sums);
        else
            inverse_dct<N>(in + j, residual_block_stride, 1 << (shift - 1), sums);
        for (int n = 0; n < N; ++n)
            out[j * residual_block_stride + n] = int16_t(std::clamp(sums[n] >> shift, -32768, 32767));
    }
}

template <unsigned BitDepth, transform_kind Kind>
void inv_transform_add(void* dst, const int16_t* block, uint64_t coded, uint16_t stride) {
    constexpr int N = transform_size(Kind);
    int16_t coefficients[N * residual_block_stride]{};
    for (size_t y = 0; y < N; ++y)
        if (coded >> y / 4 * 8 & 0xFF)
            std::copy_n(block + y * residual_block_stride, N, coefficients + y * residual_block_stride);
    int16_t columns[N * residual_block_stride], residual[N * residual_block_stride];
    stage<Kind>(coefficients, columns, 7);
    stage<Kind>(columns, residual, 20 - BitDepth);
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    for (int y = 0; y < N; ++y, out += stride)
        for (int x = 0; x < N; ++x)
            out[x] = sample_of<BitDepth>(
                std::clamp(out[x] + residual[y * residual_block_stride + x], 0, (1 << BitDepth) - 1));
}

// ---- Residuals that no transform has to form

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
    for (int y = 0; y < N; ++y, out += stride, residual += RowStride) {
        int16_t row[N]; // dst could be an alias of residual
        for (int x = 0; x < N; ++x)
            row[x] = limit<BitDepth>(Skip ? skip_transform<BitDepth>(residual[x]) : residual[x]);
        for (int x = 0; x < N; ++x) out[x] = add<BitDepth>(out[x], row[x]);
    }
}

template <unsigned BitDepth, int N> void dc_add(void* dst, int16_t dc, uint16_t stride) {
    auto* out = static_cast<sample_of<BitDepth>*>(dst);
    dc = limit<BitDepth>(dc);
    for (int y = 0; y < N; ++y, out += stride)
        for (int x = 0; x < N; ++x) out[x] = add<BitDepth>(out[x], dc);
}

void dc_add_stub(void*, int16_t, uint16_t) {}

} // namespace

constinit residual_kernel_tables residual_kernels = {
    .dequant_table = slots([](auto lists, auto size) { return &dequantise<4 << size, lists == 1>; }),
    .inv_transform_add_table =
        slots([](auto row, auto kind) { return &inv_transform_add<8 + row, transform_kind(kind())>; }),
    .dc_add_table = slots([](auto row, auto kind) -> dc_add_fn {
        if constexpr (kind == dst_4x4)
            return &dc_add_stub;
        else
            return &dc_add<8 + row, transform_size(kind)>;
    }),
    .transform_skip_add_table = slots(
        [](auto row, auto size) { return &residual_add<8 + row, 4 << size, residual_block_stride, true>; }),
    .bypass_add_table =
        slots([](auto row, auto size) { return &residual_add<8 + row, 4 << size, 4 << size, false>; }),
};

} // namespace dec_hevc_core
