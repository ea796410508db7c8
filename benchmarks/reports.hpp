// What the benchmark program can report.
#pragma once

#include "playback.hpp"

#include <algorithm>
#include <cstddef>
#include <vector>

struct report_options {
    double seconds = 1;  // of each measurement
    unsigned rounds = 3; // whose median counts: other work on the machine comes and goes
    std::vector<uint32_t> threads{1, 2, 4, 8};
};

inline double median(std::vector<double> values) {
    const auto middle = values.begin() + ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// How pictures per second grow with the number of threads, beside as many single-threaded processes.
void report_scaling(const std::vector<stream>& streams, const report_options& options);

// Cycles that one core takes for a luma sample, everything counted in, and what SIMD kernels save.
void report_decoding(const std::vector<stream>& streams, const report_options& options);

// Decodes each stream once and tells how many luma samples it has.
void report_luma_samples(const std::vector<stream>& streams, const report_options& options);

// How fast slice data are parsed, without reconstruction.
void report_syntax(const std::vector<stream>& streams, const report_options& options);

// SIMD kernels against the portable ones of their slots.
void report_kernels(const std::vector<stream>& streams, const report_options& options);

// The time of a picture on its way from one pixel format to another, on one thread.
void report_conversions(const std::vector<stream>& streams, const report_options& options);
