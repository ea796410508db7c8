// QpC by qPi in 4:2:0 (Table 8-10).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

constexpr int chroma_qp(int qpi) {
    constexpr uint8_t bend[14] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
    return qpi < 30 ? qpi : qpi < 44 ? bend[qpi - 30] : qpi - 6;
}

} // namespace dec_hevc_core
