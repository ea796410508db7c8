#include "dsp/inter/table_builder.hpp"

#include <algorithm>

// The formulas of fractional sample interpolation and weighted prediction (8.5.3.3.3, 8.5.3.3.4), written
// plainly. Faster kernels must give the same results.

namespace dec_hevc_core {

namespace {

template <int Taps, class Value> int filter_sum(const Value* p, ptrdiff_t step, const int16_t* coef) {
    int sum = 0;
    for (int k = 0; k < Taps; ++k) sum += coef[k] * p[(k - (Taps / 2 - 1)) * step];
    return sum;
}

template <class Sample> Sample clip_sample(int value, int depth) {
    return Sample(std::clamp(value, 0, (1 << depth) - 1));
}

// Brings a prediction from 14 bits less 8192 to its output.
template <class Sample, inter_output Output> auto finish(int value, const weight_params* weights, int depth) {
    if constexpr (Output == inter_output::bi_stage1) {
        return int16_t(value);
    } else if constexpr (Output == inter_output::weighted) {
        const int weighted = ((value + 8192) * weights->weight + weights->round) >> weights->shift;
        return clip_sample<Sample>(weighted + weights->offset, depth);
    } else {
        const int shift = 14 - depth;
        return clip_sample<Sample>((value + 8192 + (1 << shift >> 1)) >> shift, depth);
    }
}

struct portable_kernels {
    static constexpr bool filters(int, int, filter_case) { return true; }
    static constexpr bool combines(int, int) { return true; }

    template <class Sample, int Taps, inter_output Output, filter_case Way>
    [[gnu::noinline]] static void filter(void* dst, const void* src, int height, ptrdiff_t stride,
                                         const int16_t* coef_x, const int16_t* coef_y,
                                         const weight_params* weights, int width, int depth) {
        using Target = std::conditional_t<Output == inter_output::bi_stage1, int16_t, Sample>;
        const ptrdiff_t dst_stride = Output == inter_output::bi_stage1 ? bi_pred_buffer::stride : stride;
        const int shift = depth - 8, bias = 8192 << shift;
        // At 14 bits the output has no shift left that could round, and the last filter rounds instead.
        const int round = Output == inter_output::samples && depth == 14 ? 32 : 0;

        auto* out = static_cast<Target*>(dst);
        auto* in = static_cast<const Sample*>(src);

        if constexpr (Way == filter_case::both) {
            constexpr int before = Taps / 2 - 1;
            int16_t rows[64 + Taps - 1][64];
            in -= before * stride;
            for (int y = 0; y < height + Taps - 1; ++y, in += stride)
                for (int x = 0; x < width; ++x)
                    rows[y][x] = int16_t((filter_sum<Taps>(in + x, 1, coef_x) - bias) >> shift);
            for (int y = 0; y < height; ++y, out += dst_stride)
                for (int x = 0; x < width; ++x) {
                    const int value = (filter_sum<Taps>(&rows[y + before][x], 64, coef_y) + round) >> 6;
                    out[x] = finish<Sample, Output>(value, weights, depth);
                }
        } else {
            const ptrdiff_t step = Way == filter_case::horizontal ? 1 : stride;
            const int16_t* coef = Way == filter_case::horizontal ? coef_x : coef_y;
            for (int y = 0; y < height; ++y, in += stride, out += dst_stride)
                for (int x = 0; x < width; ++x) {
                    const int value = (filter_sum<Taps>(in + x, step, coef) - bias + round) >> shift;
                    out[x] = finish<Sample, Output>(value, weights, depth);
                }
        }
    }

    template <class Sample, inter_output Output>
    [[gnu::noinline]] static void copy(void* dst, const void* src, int height, ptrdiff_t stride,
                                       const weight_params* weights, int width, int depth) {
        using Target = std::conditional_t<Output == inter_output::bi_stage1, int16_t, Sample>;
        const ptrdiff_t dst_stride = Output == inter_output::bi_stage1 ? bi_pred_buffer::stride : stride;
        auto* out = static_cast<Target*>(dst);
        auto* in = static_cast<const Sample*>(src);
        for (int y = 0; y < height; ++y, in += stride, out += dst_stride)
            if constexpr (Output == inter_output::samples)
                std::copy_n(in, width, out);
            else
                for (int x = 0; x < width; ++x)
                    out[x] = finish<Sample, Output>((in[x] << (14 - depth)) - 8192, weights, depth);
    }

    template <class Sample, bool Weighted>
    [[gnu::noinline]] static void combine(void* dst, const int16_t* list0, const int16_t* list1, int height,
                                          ptrdiff_t stride, const weight_params* weights0,
                                          const weight_params* weights1, int width, int depth) {
        constexpr int list_stride = bi_pred_buffer::stride;
        auto* out = static_cast<Sample*>(dst);
        for (int y = 0; y < height; ++y, out += stride, list0 += list_stride, list1 += list_stride)
            for (int x = 0; x < width; ++x)
                if constexpr (Weighted) {
                    // Unsigned, since the weights of a broken stream can overflow the sum.
                    const unsigned sum =
                        unsigned((list0[x] + 8192) * weights0->weight) +
                        unsigned((list1[x] + 8192) * weights1->weight) +
                        (unsigned(weights0->offset + weights1->offset + 1) << weights0->shift);
                    out[x] = clip_sample<Sample>(int(sum) >> (weights0->shift + 1), depth);
                } else {
                    const int sum = list0[x] + list1[x] + 2 * 8192 + (1 << (14 - depth));
                    out[x] = clip_sample<Sample>(sum >> (15 - depth), depth);
                }
    }

    template <class Sample>
    [[gnu::noinline]] static void mean(void* dst, const void* src0, const void* src1, int height,
                                       ptrdiff_t stride, int width) {
        auto* out = static_cast<Sample*>(dst);
        auto *in0 = static_cast<const Sample*>(src0), *in1 = static_cast<const Sample*>(src1);
        for (int y = 0; y < height; ++y, out += stride, in0 += stride, in1 += stride)
            for (int x = 0; x < width; ++x) out[x] = Sample((in0[x] + in1[x] + 1) >> 1);
    }
};

} // namespace

constinit inter_kernel_tables inter_kernels = make_inter_tables<portable_kernels>();

} // namespace dec_hevc_core
