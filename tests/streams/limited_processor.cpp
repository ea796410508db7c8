// Instead of this_processor.cpp: the processor without the instruction sets above the one that the
// environment variable HIGHEST_SET names, one of none, sse2 and ssse3.
#include "platform/processor.hpp"

#include <cstdlib>
#include <string>

namespace {

uint32_t hidden_features() {
    const char* set = std::getenv("HIGHEST_SET");
    const std::string highest = set ? set : "";
    if (highest == "ssse3") return 0;
    if (highest == "sse2") return cpu_ssse3;
    if (highest == "none") return cpu_ssse3 | cpu_sse2;
    std::abort();
}

} // namespace

uint32_t cpu_feature_mask() { return read_feature_mask(this_processor) & ~hidden_features(); }
bool cpu_avx2_usable() { return false; }
uint32_t cpu_detect_features() { return read_converter_features(this_processor); }
uint32_t cpu_count() { return 1; }
