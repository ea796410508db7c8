#include "filter/sao/kernels.hpp"

#include <algorithm>
#include <utility>

namespace hevc::decoder::Filter {

namespace {

template <class Sample, int Depth> void add_up_left(const sao_area<Sample>& a, ptrdiff_t row, int column) {
    Sample& s = a.samples[(row - 1) * a.stride + column - 1];
    s = static_cast<Sample>(
        std::clamp(s + a.deltas[(row - 1) * a.delta_stride + column - 1], 0, (1 << Depth) - 1));
}

template <class Sample, int Depth, bool Fused>
void band_rows(const sao_area<Sample>& a, const sao_params& params, int width, int height) {
    std::array<sao_delta<Sample>, 32> table{};
    for (int k = 0; k < 4; ++k)
        table[(params.band_position + k) & 31] = static_cast<sao_delta<Sample>>(params.offset[k + 1]);
    for (int r = 0; r < height; ++r)
        for (int c = 0; c < width; ++c) {
            if constexpr (Fused) add_up_left<Sample, Depth>(a, r, c);
            a.deltas[r * a.delta_stride + c] = table[a.samples[r * a.stride + c] >> (Depth - 5)];
        }
}

template <class Sample, int Depth, bool Fused>
void edge_rows(const sao_area<Sample>& a, const sao_params& params, int width, int height) {
    const auto [x, y] = sao_directions[params.edge_class];
    const ptrdiff_t neighbour = y * a.stride + x;
    for (int r = 0; r < height; ++r)
        for (int c = 0; c < width; ++c) {
            const Sample* s = a.samples + r * a.stride + c;
            const int before = s[-neighbour], after = s[neighbour];
            const int sum = 2 + (*s > before) - (*s < before) + (*s > after) - (*s < after);
            // Only now: the sample up and left is a neighbour of the 135 degree class.
            if constexpr (Fused) add_up_left<Sample, Depth>(a, r, c);
            a.deltas[r * a.delta_stride + c] =
                static_cast<sao_delta<Sample>>(params.offset[sao_edge_index[sum]]);
        }
}

template <class Sample, int Depth>
constexpr std::array<std::array<sao_kernel<Sample>, 4>, 2> kernels_of_depth() {
    constexpr auto band = band_rows<Sample, Depth, false>, fused_band = band_rows<Sample, Depth, true>;
    constexpr auto edge = edge_rows<Sample, Depth, false>, fused_edge = edge_rows<Sample, Depth, true>;
    return {{{band, fused_band, band, fused_band}, {edge, fused_edge, edge, fused_edge}}};
}

template <int... Row> constexpr sao_kernel_table<uint16_t> portable_16(std::integer_sequence<int, Row...>) {
    sao_kernel_table<uint16_t> t{};
    for (size_t type = 0; type < 2; ++type)
        ((t[type][Row + 1] = kernels_of_depth<uint16_t, Row + 9>()[type]), ...);
    return t;
}

} // namespace

constinit sao_kernel_table<uint8_t> sao_kernels_8{
    {{kernels_of_depth<uint8_t, 8>()[0]}, {kernels_of_depth<uint8_t, 8>()[1]}}};
constinit sao_kernel_table<uint16_t> sao_kernels_16 = portable_16(std::make_integer_sequence<int, 6>{});

} // namespace hevc::decoder::Filter
