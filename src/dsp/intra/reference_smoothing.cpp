#include "dsp/intra/intra_tables.hpp"

namespace dec_hevc_core {
namespace {

// [1 2 1] over the line that runs from the bottom of the left samples over the corner to the right end of the
// top.
template <class Sample, int N> void smooth(void* top_out, void* left_out, const void* top, const void* left) {
    const auto *t = static_cast<const Sample*>(top), *l = static_cast<const Sample*>(left);
    auto run = [](Sample* out, const Sample* in, Sample corner) {
        out[-1] = corner;
        for (int i = 0; i < 2 * N - 1; i++) out[i] = Sample((in[i - 1] + 2 * in[i] + in[i + 1] + 2) >> 2);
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
        for (int i = -1; i < 64; i++) out[i] = Sample(((63 - i) * corner + (i + 1) * end + 32) >> 6);
    };
    run(static_cast<Sample*>(top_out), static_cast<const Sample*>(top));
    run(static_cast<Sample*>(left_out), static_cast<const Sample*>(left));
}

} // namespace

constinit kernel_table<intra_smooth_fn, depth_rows> intra_strong_smooth_table =
    make_table<kernel_table<intra_smooth_fn, depth_rows>>(
        [](auto depth) { return &smooth_strongly<sample_of<8 + depth>>; });

constinit kernel_table<intra_smooth_fn, depth_rows, 3> intra_ref_smooth_table =
    make_table<kernel_table<intra_smooth_fn, depth_rows, 3>>(
        [](auto depth, auto size) { return &smooth<sample_of<8 + depth>, 8 << size>; });

} // namespace dec_hevc_core
