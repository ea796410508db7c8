// Asks for the rows of a block before they are needed: processors fetch ahead along a row, but do not guess
// the next one. The addresses may be any.
#pragma once

#include <cstddef>
#include <cstdint>

// Calls `fetch` with an address in every cache line of the rows. By distance instead of by line, so that all
// rows take the same steps and no branch has to be guessed.
template <class Fetch>
void for_each_line(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows, Fetch fetch) {
    constexpr ptrdiff_t line = 64;
    for (; rows > 0; --rows, first += uintptr_t(stride_bytes)) {
        for (ptrdiff_t at = 0; at < row_bytes - 1; at += line) fetch(first + uintptr_t(at));
        fetch(first + uintptr_t(row_bytes - 1));
    }
}

// Lines go to the second-level cache: a block and its surroundings would push each other out of the first.
inline void prefetch_rows(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows) {
    for_each_line(first, row_bytes, stride_bytes, rows,
                  [](uintptr_t at) { __builtin_prefetch(reinterpret_cast<const void*>(at), 0, 2); });
}

// For rows that will be written. Another core may still hold their lines: it gives them up now, not when the
// first write waits for it. Processors without the instruction take it for a nop.
inline void prefetch_rows_to_write(uintptr_t first, ptrdiff_t row_bytes, ptrdiff_t stride_bytes, int rows) {
    for_each_line(first, row_bytes, stride_bytes, rows, [](uintptr_t at) {
        asm volatile("prefetchw (%0)" : : "r"(at));
    });
}
