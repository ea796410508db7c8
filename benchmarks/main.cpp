// Measures how fast the library is, as a whole and in parts.
#include "reports.hpp"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

namespace {

constexpr char usage[] =
    "usage: benchmark REPORT [options] [STREAM...]\n"
    "  decoding        cycles per luma sample on one core, with and without SIMD kernels\n"
    "  syntax          megabits per second of CABAC with the syntax around it\n"
    "  kernels         how much faster each family of SIMD kernels is; needs no stream\n"
    "  conversions     milliseconds of a 1080p picture to another pixel format; needs no stream\n"
    "  scaling         pictures per second by number of threads, and the first one\n"
    "  once            luma samples of each stream, decoded once: for count_instructions\n"
    "  --seconds=S     length of a measurement (1)\n"
    "  --rounds=N      measurements whose median counts (3)\n"
    "  --threads=N,... numbers of threads (1,2,4,8)\n"
    "benchmarks/make_streams makes streams for it, benchmarks/streams holds one with tiles\n"
    "and one with slices.\n";

constexpr struct {
    const char* name;
    void (*run)(const std::vector<stream>&, const report_options&);
    bool needs_streams = true;
} reports[] = {{"decoding", report_decoding},      {"syntax", report_syntax},
               {"kernels", report_kernels, false}, {"conversions", report_conversions, false},
               {"scaling", report_scaling},        {"once", report_luma_samples}};

std::vector<uint32_t> read_numbers(const char* text) {
    std::vector<uint32_t> numbers;
    for (char* end; *text; text = *end ? end + 1 : end) {
        numbers.push_back(uint32_t(std::strtoul(text, &end, 10)));
        if (numbers.back() == 0) throw std::runtime_error(usage);
    }
    return numbers;
}

} // namespace

int main(int count, char** arguments) try {
    const auto* report = std::begin(reports);
    while (report != std::end(reports) && (count < 2 || std::strcmp(report->name, arguments[1]))) ++report;

    report_options options;
    std::vector<stream> streams;
    for (int i = 2; i < count; ++i) {
        const auto value = [&](const char* name) -> const char* {
            const size_t length = std::strlen(name);
            return std::strncmp(arguments[i], name, length) ? nullptr : arguments[i] + length;
        };
        if (const char* seconds = value("--seconds="))
            options.seconds = std::atof(seconds);
        else if (const char* rounds = value("--rounds="))
            options.rounds = read_numbers(rounds).at(0);
        else if (const char* threads = value("--threads="))
            options.threads = read_numbers(threads);
        else
            streams.emplace_back(arguments[i]);
    }
    if (report == std::end(reports) || (streams.empty() && report->needs_streams))
        throw std::runtime_error(usage);
    report->run(streams, options);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 2;
}
