#include "dsp/intra/intra_modes.hpp"
#include "dsp/intra/intra_tables.hpp"

#include <algorithm>
#include <cstring>

// Modes 2 to 34. A horizontal mode is the vertical mode of the same angle with x and y exchanged.
namespace dec_hevc_core {
namespace {

template <class Sample, int N, bool Vertical>
void angular(void* dst, const void* ref, uint8_t mode, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const int angle = intra_pred_angle_table[mode];
    const int along = Vertical ? 1 : stride, across = Vertical ? stride : 1;
    for (int k = 0; k < N; k++) {
        const int position = (k + 1) * angle, fraction = position & 31;
        const auto* in = static_cast<const Sample*>(ref) + (position >> 5);
        for (int i = 0; i < N; i++)
            out[k * across + i * along] = Sample(((32 - fraction) * in[i] + fraction * in[i + 1] + 16) >> 5);
    }
}

// Angles of 32 and -32: each row is the one before, moved by a sample.
template <class Sample, int N, int Step> void diagonal(void* dst, const void* ref, uint16_t stride) {
    for (int y = 0; y < N; y++)
        std::memcpy(static_cast<Sample*>(dst) + y * stride, static_cast<const Sample*>(ref) + (y + 1) * Step,
                    N * sizeof(Sample));
}

template <class Sample, int N, bool Vertical> void straight(void* dst, const void* ref, uint16_t stride) {
    const auto* in = static_cast<const Sample*>(ref);
    for (int y = 0; y < N; y++) {
        auto* out = static_cast<Sample*>(dst) + y * stride;
        if constexpr (Vertical)
            std::memcpy(out, in, N * sizeof(Sample));
        else
            std::fill_n(out, N, in[y]);
    }
}

// Follows the gradient of the other side along the edge that touches it.
template <unsigned BitDepth, int N, bool Vertical>
void straight_filtered(void* dst, const void* top, const void* left, uint16_t stride) {
    using Sample = sample_of<BitDepth>;
    const auto *main = static_cast<const Sample*>(Vertical ? top : left),
               *side = static_cast<const Sample*>(Vertical ? left : top);
    straight<Sample, N, Vertical>(dst, main, stride);
    for (int i = 0; i < N; i++)
        static_cast<Sample*>(dst)[Vertical ? i * stride : i] =
            Sample(std::clamp(main[0] + ((side[i] - side[-1]) >> 1), 0, (1 << BitDepth) - 1));
}

} // namespace

constinit kernel_table<intra_angular_fn, depth_rows, 4, 2> intra_angular_table =
    make_table<kernel_table<intra_angular_fn, depth_rows, 4, 2>>([](auto depth, auto size, auto vertical) {
        return &angular<sample_of<8 + depth>, 4 << size, vertical == 1>;
    });

constinit kernel_table<intra_one_ref_fn, depth_rows, 4, 3> intra_diagonal_table =
    make_table<kernel_table<intra_one_ref_fn, depth_rows, 4, 3>>([](auto depth, auto size, auto mode) {
        constexpr int step = mode == 1 ? -1 : 1;
        return &diagonal<sample_of<8 + depth>, 4 << size, step>;
    });

constinit kernel_table<intra_one_ref_fn, depth_rows, 4, 2> intra_hv_table =
    make_table<kernel_table<intra_one_ref_fn, depth_rows, 4, 2>>([](auto depth, auto size, auto vertical) {
        return &straight<sample_of<8 + depth>, 4 << size, vertical == 1>;
    });

constinit kernel_table<intra_two_ref_fn, depth_rows, 4, 2> intra_hv_filtered_table =
    make_table<kernel_table<intra_two_ref_fn, depth_rows, 4, 2>>([](auto depth, auto size, auto vertical) {
        return &straight_filtered<8 + depth, 4 << size, vertical == 1>;
    });

} // namespace dec_hevc_core
