// What one task needs to decode CTUs, from slice data to final samples.
#pragma once

#include "core/picture.hpp"
#include "ctu/ctu_decoder.hpp"
#include "ctu/entropy.hpp"
#include "filter/ctu_filter.hpp"

#include <memory>

namespace hevc::decoder::pipeline {

class ctu_engine {
public:
    // For pictures of one format.
    explicit ctu_engine(const dec_hevc_core::param_set_refs& refs);

    // The picture of the next CTUs, as the filter sees it; stays until they are decoded.
    void begin_picture(const Filter::filter_picture& picture) { filter_->begin_picture(picture); }

    // Parses, reconstructs and filters one CTU, given by its address in raster scan, and brings its state up
    // to `complete`. Returns end_of_slice_segment_flag; throws bitstream_error.
    bool decode_ctu(dec_hevc_core::coding_tree_c& tree, uint32_t address);

    dec_hevc_core::entropy_c entropy;

private:
    const std::unique_ptr<dec_hevc_core::BaseCtuDecoder> decoder_;
    const std::unique_ptr<Filter::BaseCtuFilter> filter_;
};

} // namespace hevc::decoder::pipeline
