// How parsers and CTU decoding leave data that H.265 does not allow: by exception to the innermost
// run_guarded().
#pragma once

#include <exception>

class bitstream_error final : public std::exception {
public:
    const char* what() const noexcept override { return "malformed bitstream"; }
};

// Out of line and cold, so that a check inside a hot loop costs one branch.
[[noreturn, gnu::cold, gnu::noinline]] void throw_bitstream_error();
