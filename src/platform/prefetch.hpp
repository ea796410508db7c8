#pragma once

#include <cstddef>
#include <cstdint>

// Asks for the rows of a block before they are needed: processors fetch ahead along a row, but do not guess
// the next one. The address may be any. Lines go to the second-level cache: a block and its surroundings
// would push each other out of the first.
inline void prefetch_rows(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows) {
    constexpr uintptr_t line = 64;
    for (; rows > 0; --rows, first += uintptr_t(stride_bytes))
        for (uintptr_t at = first & ~(line - 1); at < first + uintptr_t(row_bytes); at += line)
            __builtin_prefetch(reinterpret_cast<const void*>(at), 0, 2);
}
