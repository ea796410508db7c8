// The library's own services, for hosts that bring none.
#pragma once

// Answers "malloc", "free" and the five text outputs.
void* default_get_rc(const char* name);

// Writes one line of at most 255 characters to standard output.
[[gnu::format(printf, 1, 2)]] int default_printf(const char* format, ...);
