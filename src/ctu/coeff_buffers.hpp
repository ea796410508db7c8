// What the parser leaves to reconstruction besides the records of a CTU.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace dec_hevc_core {

// The coefficient levels and PCM samples of one CTU, by colour component, on their way from the entropy_c to
// the CtuDecoder. A luma block of N x N starts at `luma_position` of its first minimum transform block and
// holds N rows of N levels; the chroma blocks that belong to it start at a quarter of that index, and have
// half its width and height. The chroma of four 4x4 luma blocks belongs to the first of them. Levels that are
// not written are 0.
struct coeff_buffers {
    static constexpr size_t size = 4096;

    alignas(32) std::array<std::array<int16_t, size>, 3> level;
    // Which sub-blocks of 4x4 a transform block has coded: see dsp/residual/residual_tables.hpp. By the index
    // of its first level / 16.
    std::array<std::array<uint64_t, size / 16>, 3> coded;
    std::array<std::array<bool, size / 16>, 3> dc_only;       // the first level is the only one, likewise
    std::array<int, 3> highest{size - 1, size - 1, size - 1}; // no index above these has been written

    // block: index of a minimum transform block in z-scan order inside the CTB.
    static constexpr unsigned luma_position(unsigned block, unsigned log2_samples_in_min_tb) {
        return block << log2_samples_in_min_tb;
    }

    void clear() {
        for (unsigned c = 0; c < 3; ++c) {
            std::fill_n(level[c].begin(), highest[c] + 1, int16_t{0});
            highest[c] = -1;
        }
    }
};

} // namespace dec_hevc_core
