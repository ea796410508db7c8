#include "filter/deblocker.hpp"

namespace hevc::decoder::Filter {

using dec_hevc_core::deblock_kernels;

void deblocker::deblock(const ctu_surroundings& around, bool finishing) {
    finder_.find(around, finishing, edges_);

    // Every vertical edge precedes the horizontal ones that share samples with it (8.7.2).
    for (const edge_direction direction : {vertical_edges, horizontal_edges}) {
        // Where an edge begins: one span before the CTB.
        const auto start = [&](const picture_plane& plane, int step, int ctb, int span) {
            const int x = around.column * ctb + (direction == vertical_edges ? 8 * step : -span),
                      y = around.row * ctb + (direction == vertical_edges ? -span : 8 * step);
            return plane.at(x, y);
        };
        const int ctb = 1 << picture_->ctb_log2;
        const picture_plane& luma = picture_->planes[0];
        for (int step = 0; step < ctb / 8; ++step)
            if (const auto& edge = edges_.luma[direction][step]; edge.active)
                deblock_kernels.luma[direction][luma.depth - 8](start(luma, step, ctb, 8), luma.stride,
                                                                edge.segment.data(), edge.active);
        for (int step = 0; step < ctb / 16; ++step)
            if (const auto& edge = edges_.chroma[direction][step]; edge.active)
                for (int c = 0; c < 2; ++c) {
                    const picture_plane& plane = picture_->planes[c + 1];
                    deblock_kernels.chroma[direction][plane.depth - 8](
                        start(plane, step, ctb / 2, 4), plane.stride, edge.segment[c].data(), edge.active);
                }
    }
}

} // namespace hevc::decoder::Filter
