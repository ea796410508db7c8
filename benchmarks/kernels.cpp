#include "cycles.hpp"
#include "kernel_tables.hpp"
#include "reports.hpp"

#include "dsp/inter/filter_coefficients.hpp"

#include <array>
#include <cstdio>
#include <random>

using namespace dec_hevc_core;

namespace {

// Memory for one block and all around it, the same for every kernel, and aligned like the decoder's.
struct scratch {
    static constexpr uint16_t stride = 2112;
    alignas(64) std::array<uint16_t, stride * 100> source, target;
    alignas(64) std::array<int16_t, 64 * 64> levels;
    std::array<int16_t, stride * 100> deltas{};
    uint8_t factors[64];
    static constexpr uint64_t coded = 0x0303; // the sub-blocks of `levels` that are not 0

    scratch() : target{} {
        std::minstd_rand random;
        for (uint16_t& sample : source) sample = random() & 0xFF;
        for (size_t i = 0; i < levels.size(); ++i)
            levels[i] = i % 64 < 8 && i < 512 ? int16_t(random() % 64) : 0;
        for (uint8_t& factor : factors) factor = uint8_t(16 + random() % 64);
    }
    uint16_t* in() { return &source[16 * stride + 64]; }
    uint16_t* out() { return &target[16 * stride + 64]; }
};

// Weights in 64ths, for the bit depth of a table's row.
weight_params weights_for(size_t row) {
    return {.offset = 1, .shift = int16_t(12 - row), .round = int16_t(1 << (11 - row)), .weight = 70};
}

template <class Call> double time_of(Call&& call) {
    constexpr int calls = 200;
    const double start = thread_time();
    for (int i = 0; i < calls; ++i) call();
    return thread_time() - start;
}

// The ratios of a family, one for each slot that some instruction set fills.
class family {
public:
    family(const char* name, unsigned rounds) : name_(name), rounds_(rounds) {}
    ~family() {
        if (ratios_.empty()) return;
        const auto [lowest, highest] = std::minmax_element(ratios_.begin(), ratios_.end());
        std::printf("%-24s %7zu %7.1f %7.1f %7.1f\n", name_, ratios_.size(), *lowest, median(ratios_),
                    *highest);
        std::fflush(stdout);
    }

    // Calls call(kernel, index...) for both kernels of each slot, in turns.
    template <class Table, class Call, class... Index>
    void measure(const Table& portable, const Table& fastest, Call call, Index... index) {
        if constexpr (std::is_pointer_v<Table>) {
            if (portable == fastest) return;
            std::vector<double> ratios;
            for (unsigned round = 0; round < rounds_; ++round) {
                const double slow = time_of([&] { call(portable, index...); });
                ratios.push_back(slow / time_of([&] { call(fastest, index...); }));
            }
            ratios_.push_back(median(ratios));
        } else {
            for (size_t i = 0; i < portable.size(); ++i) measure(portable[i], fastest[i], call, index..., i);
        }
    }

private:
    const char* const name_;
    const unsigned rounds_;
    std::vector<double> ratios_;
};

} // namespace

void report_kernels(const std::vector<stream>&, const report_options& options) {
    const kernel_tables &slow = portable_kernels, &fast = fastest_kernels();
    static scratch memory;
    std::puts("times faster             kernels  lowest  median highest");

    const auto filter = [&](const char* name, inter_filter_table inter_kernel_tables::*table, bool luma) {
        family(name, options.rounds)
            .measure(slow.inter.*table, fast.inter.*table,
                     [&](inter_filter_kernel kernel, size_t row, size_t, size_t) {
                         const int16_t* taps =
                             luma ? luma_filter_coefficients[1] : chroma_filter_coefficients[3];
                         const weight_params weights = weights_for(row);
                         kernel(memory.out(), memory.in(), 16, scratch::stride, taps, taps, &weights);
                     });
    };
    filter("luma, one list", &inter_kernel_tables::inter_luma_uni_table, true);
    filter("luma, first of two", &inter_kernel_tables::inter_luma_bi_stage1_table, true);
    filter("luma, weighted", &inter_kernel_tables::inter_luma_uni_weighted_table, true);
    filter("chroma, one list", &inter_kernel_tables::inter_chroma_uni_table, false);
    filter("chroma, first of two", &inter_kernel_tables::inter_chroma_bi_stage1_table, false);
    filter("chroma, weighted", &inter_kernel_tables::inter_chroma_uni_weighted_table, false);

    const auto combine = [&](const char* name, inter_combine_table inter_kernel_tables::*table) {
        family(name, options.rounds)
            .measure(slow.inter.*table, fast.inter.*table,
                     [&](inter_combine_kernel kernel, size_t row, size_t) {
                         const weight_params weights = weights_for(row);
                         kernel(memory.out(), memory.levels.data(), memory.levels.data(), 16, scratch::stride,
                                &weights, &weights);
                     });
    };
    combine("mean of two lists", &inter_kernel_tables::inter_bi_average_table);
    combine("weighted sum of two", &inter_kernel_tables::inter_bi_weighted_table);

    family("intra, angular", options.rounds)
        .measure(slow.intra.intra_angular_table, fast.intra.intra_angular_table,
                 [&](intra_angular_fn kernel, size_t, size_t, size_t vertical) {
                     kernel(memory.out(), memory.in(), vertical ? 29 : 5, scratch::stride);
                 });
    family("intra, planar", options.rounds)
        .measure(slow.intra.intra_planar_table, fast.intra.intra_planar_table,
                 [&](intra_two_ref_fn kernel, size_t, size_t) {
                     kernel(memory.out(), memory.in(), memory.in(), scratch::stride);
                 });
    family("scaling of levels", options.rounds)
        .measure(slow.residual.dequant_table, fast.residual.dequant_table,
                 [&](dequant_fn kernel, size_t, size_t) {
                     kernel(memory.levels.data(), memory.deltas.data(), memory.coded, 57, 4, 6, 16,
                            memory.factors);
                 });
    family("inverse transform", options.rounds)
        .measure(slow.residual.inv_transform_add_table, fast.residual.inv_transform_add_table,
                 [&](inv_transform_add_fn kernel, size_t, size_t) {
                     kernel(memory.out(), memory.levels.data(), memory.coded, scratch::stride);
                 });
    std::fill(memory.target.begin(), memory.target.end(), uint16_t{0x0101}); // smooth: noise is not filtered
    const auto deblock = [&]<class Segment>(const char* name, const auto& slow, const auto& fast,
                                            Segment segment) {
        std::array<Segment, 8> segments;
        segments.fill(segment);
        family(name, options.rounds).measure(slow, fast, [&](auto kernel, size_t, size_t) {
            kernel(memory.out(), scratch::stride, segments.data(), 0xFF);
        });
    };
    deblock("deblocking of luma", slow.deblock.luma, fast.deblock.luma, luma_segment{64, 10, 10, 10});
    deblock("deblocking of chroma", slow.deblock.chroma, fast.deblock.chroma, chroma_segment{10, 10});

    const auto sao = [&]<class Sample>(Sample, const char* name, const sao_kernel_table<Sample>& slow,
                                       const sao_kernel_table<Sample>& fast) {
        family(name, options.rounds)
            .measure(slow, fast, [&](sao_kernel<Sample> kernel, size_t type, size_t, size_t) {
                const sao_params params{sao_type(sao_band + type), 9, 2, {0, 1, 2, -1, -2}};
                const sao_area<Sample> area{
                    reinterpret_cast<Sample*>(memory.in()), scratch::stride,
                    reinterpret_cast<sao_delta<Sample>*>(&memory.deltas[scratch::stride + 64]),
                    scratch::stride};
                kernel(area, params, 56, 56);
            });
    };
    sao(uint8_t{}, "SAO, 8 bits", slow.sao.samples_8, fast.sao.samples_8);
    sao(uint16_t{}, "SAO, more bits", slow.sao.samples_16, fast.sao.samples_16);
}
