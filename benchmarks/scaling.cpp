#include "reports.hpp"

#include "hevcin.h"

#include <cstdio>

namespace {

struct mode {
    const char* name;
    uint32_t threading;
};
constexpr mode modes[] = {{"pictures and regions", HEVCIN_THREADING_PICTURES},
                          {"regions only", HEVCIN_THREADING_REGIONS}};

// Shares are taken round by round, from measurements that follow each other directly.
struct series {
    std::vector<double> rates, shares, milliseconds, first_pictures;

    void add(const playback& p, double ideal_rate) {
        rates.push_back(p.rate);
        shares.push_back(100 * p.rate / ideal_rate);
        milliseconds.push_back(1000 * p.processor_time / p.pictures);
        first_pictures.push_back(1000 * p.first_picture);
    }
    void print(const char* name, uint32_t threads) const {
        std::printf("  %-22s %7u %10.1f %7.0f %% %10.2f %9.1f\n", name, threads, median(rates),
                    median(shares), median(milliseconds), median(first_pictures));
    }
};

} // namespace

void report_scaling(const std::vector<stream>& streams, const report_options& options) {
    std::puts("                         threads pictures/s    share  ms/picture  first ms");
    for (const stream& stream : streams) {
        std::printf("%s\n", stream.name.c_str());
        for (const uint32_t threads : options.threads) {
            series alone, together[std::size(modes)];
            for (unsigned round = 0; round < options.rounds; ++round) {
                const playback ideal = play(stream, {HEVCIN_THREADING_OFF, 1, threads}, options.seconds);
                alone.add(ideal, ideal.rate);
                for (size_t i = 0; i < std::size(modes); ++i)
                    together[i].add(play(stream, {modes[i].threading, threads, 1}, options.seconds),
                                    ideal.rate);
            }
            alone.print("processes, no threads", threads);
            for (size_t i = 0; i < std::size(modes); ++i) together[i].print(modes[i].name, threads);
            std::fflush(stdout);
        }
    }
}
