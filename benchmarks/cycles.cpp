#include "cycles.hpp"

#include <algorithm>
#include <ctime>

double thread_time() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

double cycles_per_second() {
    // Each addition waits one cycle for the one before; additions of a constant take some processors no time.
    constexpr int rounds = 500000, chain = 8;
    double best = 0;
    for (int attempt = 0; attempt < 5; ++attempt) {
        const double start = thread_time();
        unsigned long sum = 1;
        for (int i = 0; i < rounds; ++i)
            asm volatile("add %0, %0\n add %0, %0\n add %0, %0\n add %0, %0\n"
                         "add %0, %0\n add %0, %0\n add %0, %0\n add %0, %0"
                         : "+r"(sum));
        best = std::max(best, rounds * chain / (thread_time() - start));
    }
    return best;
}
