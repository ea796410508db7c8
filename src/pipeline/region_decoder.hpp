// Decodes the CTUs of a region: from slice data to final samples.
#pragma once

#include "ctu/ctu_decoder.hpp"
#include "ctu/entropy.hpp"
#include "filter/ctu_filter.hpp"
#include "pipeline/picture_regions.hpp"

#include <memory>

namespace hevc::decoder::pipeline {

// What one task needs for it. Serves pictures with the bit depths of an SPS, one region at a time.
class region_decoder {
public:
    region_decoder(const allocator_pair& memory, const sps_t& sps);

    // Parses, reconstructs and filters all CTUs of a region. Where its slice data are damaged or missing, it
    // marks the picture, replaces the CTUs up to the next slice segment that needs nothing of those before
    // it, and goes on there.
    void decode(picture_regions& regions, uint32_t index) noexcept;

    // Filters across the borders with the regions before. Every region is being decoded.
    void finish(picture_regions& regions, uint32_t index) noexcept;

private:
    // In tile scan: the next CTU to decode, and where it stands in the slice segments.
    struct place {
        uint32_t ctu;
        dec_hevc_core::segment_position at;
    };
    void decode_segments(picture_regions& regions, const picture_region& region, place& next);
    void replace_ctus(picture_regions& regions, uint32_t first, uint32_t end);
    void finish_ctus(picture_regions& regions, const picture_region& region, bool filter);
    void wait_for_row_above(const picture_regions& regions, uint32_t ctu) const;
    // Returns end_of_slice_segment_flag.
    bool decode_ctu(picture_regions& regions, uint32_t address);
    void end_first_pass(dec_hevc_core::picture_c& picture, uint32_t address);

    aligned_object<dec_hevc_core::coeff_buffers> levels_; // from entropy_ to decoder_
    dec_hevc_core::entropy_c entropy_;
    const std::unique_ptr<dec_hevc_core::BaseCtuDecoder> decoder_;
    const std::unique_ptr<Filter::BaseCtuFilter> filter_;
};

} // namespace hevc::decoder::pipeline
