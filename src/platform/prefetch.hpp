#pragma once

#include <cstddef>
#include <cstdint>

// Asks for the rows of a block that will be written. Another core may still hold their lines: it gives them
// up now, not when the first write waits for it.
inline void prefetch_rows_to_write(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows) {
    constexpr uintptr_t line = 64;
    for (; rows > 0; --rows, first += uintptr_t(stride_bytes))
        for (uintptr_t at = first & ~(line - 1); at < first + uintptr_t(row_bytes); at += line)
            asm volatile("prefetchw (%0)" : : "r"(at));
}

// Asks for the rows of a block before they are needed: processors fetch ahead along a row, but do not guess
// the next one. The address may be any. Lines go to the second-level cache: a block and its surroundings
// would push each other out of the first.
inline void prefetch_rows(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows) {
    // By distance instead of by line, so that every row takes the same steps and no branch has to be guessed.
    constexpr ptrdiff_t line = 64;
    const auto fetch = [](uintptr_t at) { __builtin_prefetch(reinterpret_cast<const void*>(at), 0, 2); };
    for (; rows > 0; --rows, first += uintptr_t(stride_bytes)) {
        for (ptrdiff_t at = 0; at < row_bytes - 1; at += line) fetch(first + uintptr_t(at));
        fetch(first + uintptr_t(row_bytes - 1));
    }
}
