#include "cycles.hpp"
#include "reports.hpp"

#include "hevcin.h"

#include <cstdio>

void report_decoding(const std::vector<stream>& streams, const report_options& options) {
    std::puts("                     bits/sample  cycles/sample  without SIMD  ratio");
    for (const stream& stream : streams) {
        std::vector<double> with_simd, without, ratios;
        double bits = 0;
        for (unsigned round = 0; round < options.rounds; ++round) {
            const auto cycles = [&](bool simd) {
                const double rate = cycles_per_second();
                const playback p = play(stream, {HEVCIN_THREADING_OFF, 1, 1, simd}, options.seconds);
                bits = 8 * p.bytes / p.luma_samples;
                return p.processor_time * rate / p.luma_samples;
            };
            with_simd.push_back(cycles(true));
            without.push_back(cycles(false));
            ratios.push_back(without.back() / with_simd.back());
        }
        std::printf("%-20s %11.3f %14.2f %13.2f %6.2f\n", stream.name.c_str(), bits, median(with_simd),
                    median(without), median(ratios));
        std::fflush(stdout);
    }
}

void report_luma_samples(const std::vector<stream>& streams, const report_options&) {
    for (const stream& stream : streams)
        std::printf("%.0f\n", play(stream, {HEVCIN_THREADING_OFF, 1, 1}, 0).luma_samples);
}
