// Decodes the CTUs of a region: from slice data to final samples.
#pragma once

#include "ctu/ctu_decoder.hpp"
#include "filter/ctu_filter.hpp"
#include "pipeline/picture_regions.hpp"

#include <memory>

namespace hevc::decoder::pipeline {

// What one task needs for it. Serves pictures of one format, one region at a time.
class region_decoder {
public:
    explicit region_decoder(const dec_hevc_core::param_set_refs& refs);

    // Parses, reconstructs and filters all CTUs of a region. Throws a bitstream_error when its slice data are
    // damaged; what was decoded until then stays.
    void decode(picture_regions& regions, uint32_t index);

    // Filters across the borders with the regions before. Every region is being decoded. After an error,
    // called once more without the filter.
    void finish(picture_regions& regions, uint32_t index, bool filter = true);

    // After an error: nobody may wait for the rest of the region, or read what was there before.
    void give_up(picture_regions& regions, uint32_t index);

private:
    void wait_for_row_above(const picture_regions& regions, uint32_t ctu) const;
    // Returns end_of_slice_segment_flag.
    bool decode_ctu(picture_regions& regions, uint32_t address);
    void end_first_pass(dec_hevc_core::picture_c& picture, uint32_t address);

    dec_hevc_core::entropy_c entropy_;
    const std::unique_ptr<dec_hevc_core::BaseCtuDecoder> decoder_;
    const std::unique_ptr<Filter::BaseCtuFilter> filter_;
};

} // namespace hevc::decoder::pipeline
