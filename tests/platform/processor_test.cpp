#include "platform/processor.hpp"

#include <gtest/gtest.h>

#include <sched.h>

#include <thread>

namespace {

constexpr uint32_t bit(unsigned position) { return uint32_t{1} << position; }

struct processor {
    const char* name;
    uint32_t last_leaf;
    bool amd;
    uint32_t leaf1_eax, leaf1_ecx, leaf1_edx;
    uint32_t leaf7_ebx;
    uint32_t last_extended_leaf, extended_eax, extended_ecx, extended_edx;
    uint64_t enabled_states;

    uint32_t mask;
    uint32_t converter_features;
    bool avx2;
};

const processor* current;

constexpr processor_id table{
    [](uint32_t leaf) -> processor_id::registers {
        const processor& p = *current;
        switch (leaf) {
        case 0: // AuthenticAMD or GenuineIntel
            if (p.amd) return {p.last_leaf, 0x68747541, 0x444d4163, 0x69746e65};
            return {p.last_leaf, 0x756e6547, 0x6c65746e, 0x49656e69};
        case 1:
            return {p.leaf1_eax, 0, p.leaf1_ecx, p.leaf1_edx};
        case 7:
            return {0, p.leaf7_ebx, 0, 0};
        case 0x80000000:
            return {p.last_extended_leaf, 0, 0, 0};
        case 0x80000001:
            return {p.extended_eax, 0, p.extended_ecx, p.extended_edx};
        }
        return {};
    },
    [] { return current->enabled_states; },
};

constexpr uint32_t sse2_edx = bit(23) | bit(25) | bit(26);
constexpr uint32_t sse42_ecx = bit(0) | bit(9) | bit(19) | bit(20);
constexpr uint32_t avx_ecx = sse42_ecx | bit(12) | bit(27) | bit(28);

const processor processors[] = {
    {"no leaves", 0, false, 0, ~0u, ~0u, ~0u, 0x80000001, 0, ~0u, ~0u, 7, 0, 1, false},
    {"SSE2 only", 1, false, 0, 0, sse2_edx, 0, 0, 0, 0, 0, 0, 0x12220, 0x2623, false},
    {"SSE4.2", 2, false, 0, sse42_ecx, sse2_edx, 0, 0x80000000, 0, bit(5), bit(31), 0, 0xFA220, 0xA627 | 0x80,
     false},
    {"AVX2", 7, false, 0, avx_ecx, sse2_edx, bit(5), 0x80000008, 0, bit(5), 0, 7, 0x5FA220, 0xA627, true},
    {"AVX2 without YMM state", 7, false, 0, avx_ecx, sse2_edx, bit(5), 0, 0, 0, 0, 3, 0xFA220, 0xA623, false},
    {"AVX2 without FMA", 7, false, 0, avx_ecx & ~bit(12), sse2_edx, bit(5), 0, 0, 0, 0, 7, 0xFA220, 0xA623,
     false},
    {"AMD, before SSE", 1, true, 0x58C, 0, bit(4) | bit(15) | bit(23), 0, 0x80000005, 0x58C, 0,
     bit(22) | bit(30) | bit(31), 0, 0x2A0, 0xBF7, false},
};

TEST(Processor, FeatureWordsFollowCpuid) {
    for (const processor& p : processors) {
        SCOPED_TRACE(p.name);
        current = &p;
        EXPECT_EQ(read_feature_mask(table), p.mask);
        EXPECT_EQ(read_converter_features(table), p.converter_features);
        EXPECT_EQ(read_avx2_usable(table), p.avx2);
    }
}

// The compiler's run-time asks the processor by its own code.
TEST(Processor, KnowsThisOne) {
    __builtin_cpu_init();
    EXPECT_EQ(!!cpu_feature_enabled(cpu_sse2), !!__builtin_cpu_supports("sse2"));
    EXPECT_EQ(!!cpu_feature_enabled(cpu_ssse3), !!__builtin_cpu_supports("ssse3"));
    EXPECT_EQ(!!cpu_feature_enabled(cpu_sse42), !!__builtin_cpu_supports("sse4.2"));
    EXPECT_EQ(!!cpu_feature_enabled(cpu_avx), __builtin_cpu_supports("avx") && __builtin_cpu_supports("fma"));
    EXPECT_EQ(cpu_avx2_usable(), __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"));
}

TEST(Processor, CountsOnlyWhatTheThreadMayUse) {
    const uint32_t all = cpu_count();
    std::thread([] {
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        sched_setaffinity(0, sizeof one, &one);
        EXPECT_EQ(cpu_count(), 1u);
    }).join();
    EXPECT_EQ(cpu_count(), all);
}

} // namespace
