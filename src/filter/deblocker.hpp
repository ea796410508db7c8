// Deblocking, CTU by CTU.
#pragma once

#include "filter/ctu_edges.hpp"

namespace hevc::decoder::Filter {

// Deblocks the edges that belong to the walk of a CTU, in all planes.
class deblocker {
public:
    deblocker() = default;
    explicit deblocker(const filter_picture& picture) : picture_(&picture), finder_(picture) {}

    void deblock(const ctu_surroundings& around, bool finishing);

private:
    const filter_picture* picture_ = nullptr;
    edge_finder finder_;
    ctu_edges edges_;
};

} // namespace hevc::decoder::Filter
