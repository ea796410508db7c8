// What the colours of a picture mean.
#pragma once

#include <array>
#include <cstdint>

struct colour_description {
    uint32_t primaries_code = 0; // 0: BT.709
    // x and y of red, green, blue and white; of the caller with primaries_code 4.
    std::array<float, 8> primaries{};
    uint32_t transfer_code = 0; // 0: BT.709
    uint32_t matrix_code = 0;   // 0: BT.709
    float kr = 0, kb = 0;       // weights of red and blue in luma; of the caller with matrix_code 3

    bool operator==(const colour_description&) const = default;
};
