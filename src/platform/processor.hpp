// What the processor can do and how many of them there are. All that asks this machine stands in
// this_processor.cpp, for which a test can put another file.
#pragma once

#include <cstdint>

// Bits of the processor feature word. Kernels are chosen by those of SSE2 and SSSE3.
enum cpu_feature : uint32_t {
    cpu_mmx = 0x20,
    cpu_3dnow = 0x80,
    cpu_mmx_extensions = 0x200, // with SSE, or alone on AMD processors
    cpu_sse2 = 0x2000,
    cpu_sse3 = 0x8000,
    cpu_sse = 0x10000,
    cpu_ssse3 = 0x20000,
    cpu_sse42 = 0x40000,
    cpu_sse41 = 0x80000,
    cpu_lzcnt = 0x100000,
    cpu_avx = 0x400000, // AVX with FMA, and the operating system saves the YMM registers
};

// Read once per process.
uint32_t cpu_feature_mask();
inline uint32_t cpu_feature_enabled(uint32_t bits) { return cpu_feature_mask() & bits; }

// AVX2 kernels have no bit in the feature word. Includes all that cpu_avx asks for.
bool cpu_avx2_usable();

// The pixel-format converter's own feature word; its bits differ from those above. Its kernels are chosen by
// cpu_avx2_usable() alone.
uint32_t cpu_detect_features();

// The number of processors that this thread may use now, and with it those that it starts; at least 1.
uint32_t cpu_count();

// The same words from any source of CPUID and XGETBV answers.
struct processor_id {
    struct registers {
        uint32_t eax, ebx, ecx, edx;
    };
    registers (*cpuid)(uint32_t leaf); // subleaf 0, if there are any
    uint64_t (*enabled_states)();      // XCR0; asked only when CPUID says that XGETBV exists
};
uint32_t read_feature_mask(const processor_id& id);
uint32_t read_converter_features(const processor_id& id);
bool read_avx2_usable(const processor_id& id);
extern const processor_id this_processor;
