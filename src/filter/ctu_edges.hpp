// Which edges get deblocked, and how strongly (8.7.2).
#pragma once

#include "dsp/filter/deblock_tables.hpp"
#include "filter/ctu_surroundings.hpp"

#include <array>

namespace hevc::decoder::Filter {

using dec_hevc_core::chroma_segment;
using dec_hevc_core::edge_direction;
using dec_hevc_core::luma_segment;
using enum dec_hevc_core::edge_direction;

// The edges that the walk of a CTU deblocks. They stand on steps of 8 samples from the CTU's upper left and
// are cut into spans of 8 samples, each two segments of luma and one of chroma. The first span lies in the
// CTU before, and only its second half counts; in exchange the last span's second half is left to the next
// CTU's walk.
struct ctu_edges {
    static constexpr int steps = 8, spans = 9; // in the largest CTB

    struct luma_edge {
        uint32_t active; // bit k: segment k is filtered
        std::array<luma_segment, 2 * spans> segment;
    };
    struct chroma_edge {
        uint32_t active;
        std::array<std::array<chroma_segment, spans>, 2> segment; // of Cb and Cr
    };
    std::array<std::array<luma_edge, steps>, edge_directions> luma;
    std::array<std::array<chroma_edge, steps / 2>, edge_directions> chroma; // of every other step
};

// Finds boundary strengths and thresholds from what syntax decoding left (8.7.2.3 to 8.7.2.5).
class edge_finder {
public:
    edge_finder() = default;
    explicit edge_finder(const filter_picture& picture);

    // Finds the edges of a CTU's walk: in the first pass those that need no decoded neighbour of another
    // region, in the finishing pass the rest.
    void find(const ctu_surroundings& around, bool finishing, ctu_edges& edges) const;

private:
    class search;
    // The index of a sample's place in a CTB's arrays is the sum of one for its column and one for its row.
    struct place_index {
        uint16_t block, unit, motion;
    };

    const filter_picture* picture_ = nullptr;
    int last_step_ = 0;                               // of a CTB
    std::array<std::array<place_index, 16>, 2> at_{}; // by column and by row, every 4 samples
};

} // namespace hevc::decoder::Filter
