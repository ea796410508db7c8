#include "platform/processor.hpp"

#include <sched.h>

#include <cerrno>
#include <cstddef>

uint32_t cpu_feature_mask() {
    static const uint32_t mask = read_feature_mask(this_processor);
    return mask;
}

bool cpu_avx2_usable() {
    static const bool usable = read_avx2_usable(this_processor);
    return usable;
}

uint32_t cpu_detect_features() {
    static const uint32_t word = read_converter_features(this_processor);
    return word;
}

// The affinity mask, which containers and taskset narrow; a machine may have more processors than cpu_set_t
// has bits.
uint32_t cpu_count() {
    for (int processors = CPU_SETSIZE; processors <= 1 << 20; processors *= 2) {
        cpu_set_t* const set = CPU_ALLOC(processors);
        if (!set) break;
        const size_t size = CPU_ALLOC_SIZE(processors);
        const bool known = sched_getaffinity(0, size, set) == 0;
        const bool too_small = !known && errno == EINVAL;
        const int count = known ? CPU_COUNT_S(size, set) : 0;
        CPU_FREE(set);
        if (count > 0) return uint32_t(count);
        if (!too_small) break;
    }
    return 1;
}
