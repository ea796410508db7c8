// Tells the in-loop filter what it needs of a picture.
#pragma once

#include "core/picture.hpp"
#include "filter/filter_picture.hpp"

namespace hevc::decoder::pipeline {

class filter_view {
public:
    explicit filter_view(const allocator_pair& memory) : slices_(memory) {}

    // The picture's segments and tiles are prepared. With `regions` (by CTB) the regions are filtered by
    // tasks of their own; without, one task filters the whole picture.
    void describe(const dec_hevc_core::picture_c& picture, const uint16_t* regions);

    const Filter::filter_picture& picture() const { return picture_; }

private:
    Filter::filter_picture picture_{};
    host_vector<Filter::filter_slice> slices_;
};

} // namespace hevc::decoder::pipeline
