#include "dsp/intra/intra_modes.hpp"
#include "dsp/intra/intra_tables.hpp"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {
namespace {

// ---- Smoothing of the references

// [1 2 1] over the line that runs from the bottom of the left samples over the corner to the right end of the
// top.
template <class Sample, int N> void smooth(void* top_out, void* left_out, const void* top, const void* left) {
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    auto run = [](Sample* out, const Sample* in, Sample corner) {
        out[-1] = corner;
        for (int i = 0; i < 2 * N - 1; ++i) out[i] = Sample((in[i - 1] + 2 * in[i] + in[i + 1] + 2) >> 2);
        out[2 * N - 1] = in[2 * N - 1];
    };
    const auto corner = Sample((t[0] + l[0] + t[-1] + l[-1] + 2) >> 2);
    run(static_cast<Sample*>(top_out), t, corner);
    run(static_cast<Sample*>(left_out), l, corner);
}

// Each run of 64 samples becomes the straight line between its ends.
template <class Sample>
void smooth_strongly(void* top_out, void* left_out, const void* top, const void* left) {
    auto run = [](Sample* out, const Sample* in) {
        const int corner = in[-1], end = in[63];
        for (int i = -1; i < 64; ++i) out[i] = Sample(((63 - i) * corner + (i + 1) * end + 32) >> 6);
    };
    run(static_cast<Sample*>(top_out), static_cast<const Sample*>(top));
    run(static_cast<Sample*>(left_out), static_cast<const Sample*>(left));
}

// ---- Planar and DC

template <class Sample, int N> void planar(void* dst, const void* top, const void* left, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    const int right = t[N], below = l[N];
    for (int y = 0; y < N; ++y, out += stride)
        for (int x = 0; x < N; ++x)
            out[x] = Sample(
                ((N - 1 - x) * l[y] + (x + 1) * right + (N - 1 - y) * t[x] + (y + 1) * below + N) / (2 * N));
}

template <class Sample, int N, bool FilterEdges>
void dc(void* dst, const void* top, const void* left, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    int sum = N;
    for (int i = 0; i < N; ++i) sum += t[i] + l[i];
    const int mean = sum / (2 * N);
    for (int y = 0; y < N; ++y) std::fill_n(out + y * stride, N, Sample(mean));
    if constexpr (FilterEdges) {
        out[0] = Sample((t[0] + l[0] + 2 * mean + 2) >> 2);
        for (int i = 1; i < N; ++i) {
            out[i] = Sample((t[i] + 3 * mean + 2) >> 2);
            out[i * stride] = Sample((l[i] + 3 * mean + 2) >> 2);
        }
    }
}

// ---- Modes 2 to 34. A horizontal mode is the vertical mode of the same angle with x and y exchanged.

template <class Sample, int N, bool Vertical>
void angular(void* dst, const void* ref, uint8_t mode, uint16_t stride) {
    auto* out = static_cast<Sample*>(dst);
    const int angle = intra_pred_angle_table[mode];
    const int along = Vertical ? 1 : stride, across = Vertical ? stride : 1;
    for (int k = 0; k < N; ++k) {
        const int position = (k + 1) * angle, fraction = position & 31;
        const auto* in = static_cast<const Sample*>(ref) + (position >> 5);
        for (int i = 0; i < N; ++i)
            out[k * across + i * along] = Sample(((32 - fraction) * in[i] + fraction * in[i + 1] + 16) >> 5);
    }
}

// Angles of 32 and -32: each row is the one before, moved by a sample.
template <class Sample, int N, int Step> void diagonal(void* dst, const void* ref, uint16_t stride) {
    for (int y = 0; y < N; ++y)
        std::memcpy(static_cast<Sample*>(dst) + y * stride, static_cast<const Sample*>(ref) + (y + 1) * Step,
                    N * sizeof(Sample));
}

template <class Sample, int N, bool Vertical> void straight(void* dst, const void* ref, uint16_t stride) {
    const auto* in = static_cast<const Sample*>(ref);
    for (int y = 0; y < N; ++y) {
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
    for (int i = 0; i < N; ++i)
        static_cast<Sample*>(dst)[Vertical ? i * stride : i] =
            Sample(std::clamp(main[0] + ((side[i] - side[-1]) >> 1), 0, (1 << BitDepth) - 1));
}

} // namespace

constinit intra_kernel_tables intra_kernels = {
    .intra_strong_smooth_table = slots([](auto row) { return &smooth_strongly<sample_of<8 + row>>; }),
    .intra_ref_smooth_table =
        slots([](auto row, auto size) { return &smooth<sample_of<8 + row>, 8 << size>; }),
    .intra_planar_table = slots([](auto row, auto size) { return &planar<sample_of<8 + row>, 4 << size>; }),
    .intra_dc_table = slots([](auto row, auto size, auto luma) {
        return &dc<sample_of<8 + row>, 4 << size, (luma && size < 3)>;
    }),
    .intra_hv_table = slots([](auto row, auto size, auto vertical) {
        return &straight<sample_of<8 + row>, 4 << size, vertical == 1>;
    }),
    .intra_hv_filtered_table = slots([](auto row, auto size, auto vertical) {
        return &straight_filtered<8 + row, 4 << size, vertical == 1>;
    }),
    .intra_angular_table = slots([](auto row, auto size, auto vertical) {
        return &angular<sample_of<8 + row>, 4 << size, vertical == 1>;
    }),
    .intra_diagonal_table = slots([](auto row, auto size, auto mode) {
        constexpr int step = mode == 1 ? -1 : 1;
        return &diagonal<sample_of<8 + row>, 4 << size, step>;
    }),
};

} // namespace dec_hevc_core
