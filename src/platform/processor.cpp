#include "platform/processor.hpp"

#include <cpuid.h>

#include <cstddef>

namespace {

using registers = processor_id::registers;

constexpr uint32_t bit(unsigned position) { return uint32_t{1} << position; }

// A processor flag and the bits of a feature word that it raises.
struct feature {
    uint32_t flag;
    uint32_t bits;
};

template <size_t Count> uint32_t collect(uint32_t flags, const feature (&features)[Count]) {
    uint32_t word = 0;
    for (const feature& f : features)
        if (flags & f.flag) word |= f.bits;
    return word;
}

bool made_by_amd(const registers& leaf0) {
    return leaf0.ebx == signature_AMD_ebx && leaf0.edx == signature_AMD_edx && leaf0.ecx == signature_AMD_ecx;
}

bool avx_usable(const processor_id& id) {
    constexpr uint32_t fma_osxsave_avx = bit(12) | bit(27) | bit(28);
    constexpr uint64_t xmm_and_ymm = 0x6;
    return (id.cpuid(1).ecx & fma_osxsave_avx) == fma_osxsave_avx &&
           (id.enabled_states() & xmm_and_ymm) == xmm_and_ymm;
}

} // namespace

uint32_t read_feature_mask(const processor_id& id) {
    const registers leaf0 = id.cpuid(0);
    if (leaf0.eax == 0) return 0;

    const registers leaf1 = id.cpuid(1);
    uint32_t mask =
        collect(leaf1.edx,
                {{bit(23), cpu_mmx}, {bit(25), cpu_sse | cpu_mmx_extensions}, {bit(26), cpu_sse2}}) |
        collect(leaf1.ecx,
                {{bit(0), cpu_sse3}, {bit(9), cpu_ssse3}, {bit(19), cpu_sse41}, {bit(20), cpu_sse42}});
    if (avx_usable(id)) mask |= cpu_avx;

    if (id.cpuid(0x80000000).eax > 0x80000000) {
        const registers extended = id.cpuid(0x80000001);
        mask |= collect(extended.edx, {{bit(31), cpu_3dnow}}) | collect(extended.ecx, {{bit(5), cpu_lzcnt}});
        if (made_by_amd(leaf0)) mask |= collect(extended.edx, {{bit(22), cpu_mmx_extensions}});
    }
    return mask;
}

uint32_t read_converter_features(const processor_id& id) {
    const registers leaf0 = id.cpuid(0);
    if (leaf0.eax == 0) return 1;

    const registers leaf1 = id.cpuid(1);
    uint32_t word = 3 |
                    collect(leaf1.edx, {{bit(4), 0x10},
                                        {bit(23), 0x20},
                                        {bit(15), 0x40},
                                        {bit(12), 0x1000},
                                        {bit(25), 0x600},
                                        {bit(26), 0x2000},
                                        {bit(28), 0x4000}}) |
                    collect(leaf1.ecx, {{bit(0), 0x8000}});
    if (!(id.cpuid(0x80000000).eax & bit(31))) return word;

    const registers extended = id.cpuid(0x80000001);
    word |= 4 | collect(extended.edx, {{bit(31), 0x80}});
    if (!made_by_amd(leaf0)) return word;

    word |= collect(extended.edx, {{bit(30), 0x100}, {bit(22), 0x200}});
    const uint32_t model = extended.eax & 0xFFF;
    if (model >= 0x588 && model <= 0x5FF) word |= 0x800;
    return word;
}

bool read_avx2_usable(const processor_id& id) {
    return id.cpuid(0).eax >= 7 && avx_usable(id) && (id.cpuid(7).ebx & bit(5));
}

constinit const processor_id this_processor{
    [](uint32_t leaf) {
        registers r;
        __cpuid_count(leaf, 0, r.eax, r.ebx, r.ecx, r.edx);
        return r;
    },
    [] {
        uint32_t low, high;
        asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
        return uint64_t{high} << 32 | low;
    },
};
