#include "interface/host_services.hpp"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string_view>

int default_printf(const char* format, ...) {
    char line[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return std::puts(line);
}

void* default_get_rc(const char* name) {
    const std::string_view wanted = name;
    if (wanted == "malloc") return reinterpret_cast<void*>(&std::malloc);
    if (wanted == "free") return reinterpret_cast<void*>(&std::free);
    for (const char* output : {"err_printf", "prg_printf", "wrn_printf", "inf_printf", "dbg_printf"})
        if (wanted == output) return reinterpret_cast<void*>(&default_printf);
    return nullptr;
}
