#include "dsp/filter/sao_tables.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

template <class Sample, int Depth> void add_up_left(const sao_area<Sample>& a, ptrdiff_t row, int column) {
    Sample& s = a.samples[(row - 1) * a.stride + column - 1];
    s = Sample(std::clamp(s + a.deltas[(row - 1) * a.delta_stride + column - 1], 0, (1 << Depth) - 1));
}

template <class Sample, int Depth, bool Fused>
void band_rows(const sao_area<Sample>& a, const sao_params& params, int width, int height) {
    std::array<sao_delta<Sample>, 32> table{};
    for (int k = 0; k < 4; ++k)
        table[(params.band_position + k) & 31] = sao_delta<Sample>(params.offset[k + 1]);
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
            a.deltas[r * a.delta_stride + c] = sao_delta<Sample>(params.offset[sao_edge_index[sum]]);
        }
}

template <class Sample> constexpr sao_kernel_table<Sample> portable_kernels() {
    return make_table<sao_kernel_table<Sample>>([](auto place, auto row, auto kind) -> sao_kernel<Sample> {
        constexpr int depth = 8 + row;
        constexpr auto type = sao_type(sao_band + place);
        if constexpr (sizeof(Sample) == 2 && depth == 8)
            return nullptr;
        else if constexpr (type == sao_band)
            return band_rows<Sample, depth, kind == sao_fused>;
        else
            return edge_rows<Sample, depth, kind == sao_fused>;
    });
}

} // namespace

constinit sao_kernel_tables sao_kernels = {portable_kernels<uint8_t>(), portable_kernels<uint16_t>()};

} // namespace dec_hevc_core
