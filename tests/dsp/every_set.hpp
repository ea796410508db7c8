// Tests of kernels, once for each instruction set.
#pragma once

#include "dsp/kernel_sets.hpp"
#include "platform/processor.hpp"

#include <gtest/gtest.h>

namespace dec_hevc_core {

// Runs a test of `tables` with the portable kernels, and again each time that an instruction set of this
// processor has laid its own over them. Null: the set has none. Where the processor lacks one that has, the
// test counts as skipped after all others have run.
template <class Tables, class Test>
void with_every_set(Tables& tables, const std::type_identity_t<Tables>* sse2,
                    const std::type_identity_t<Tables>* ssse3, const std::type_identity_t<Tables>* avx2,
                    Test test) {
    const Tables portable = tables;
    const char* missing = nullptr;
    const auto run = [&](const char* name) {
        SCOPED_TRACE(name);
        test();
    };
    const auto add = [&](const char* name, const Tables* set, bool usable) {
        if (!set) return;
        if (!usable) {
            missing = name;
            return;
        }
        overlay(tables, *set);
        run(name);
    };
    run("portable kernels");
    add("SSE2", sse2, cpu_feature_enabled(cpu_sse2));
    add("SSSE3", ssse3, cpu_feature_enabled(cpu_ssse3));
    add("AVX2", avx2, cpu_avx2_usable());
    tables = portable;
    if (missing) GTEST_SKIP() << "this processor has no " << missing;
}

// Calls check(portable kernel, SIMD kernel, index...) for every slot that is not null.
template <class Table, class Check, class... Index>
void for_each_slot(const Table& portable, const Table& simd, Check check, Index... index) {
    if constexpr (std::is_pointer_v<Table>) {
        if (simd) check(portable, simd, index...);
    } else {
        for (int i = 0; i < int(portable.size()); ++i)
            for_each_slot(portable[i], simd[i], check, index..., i);
    }
}

} // namespace dec_hevc_core
