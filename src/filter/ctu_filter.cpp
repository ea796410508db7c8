#include "filter/ctu_filter.hpp"

namespace hevc::decoder::Filter {

extern template class CtuFilter<uint8_t, uint8_t>;
extern template class CtuFilter<uint16_t, uint8_t>;
extern template class CtuFilter<uint8_t, uint16_t>;
extern template class CtuFilter<uint16_t, uint16_t>;

std::unique_ptr<BaseCtuFilter> make_ctu_filter(int luma_depth, int chroma_depth) {
    const bool deep_luma = luma_depth > 8, deep_chroma = chroma_depth > 8;
    if (deep_luma && deep_chroma) return std::make_unique<CtuFilter<uint16_t, uint16_t>>();
    if (deep_luma) return std::make_unique<CtuFilter<uint16_t, uint8_t>>();
    if (deep_chroma) return std::make_unique<CtuFilter<uint8_t, uint16_t>>();
    return std::make_unique<CtuFilter<uint8_t, uint8_t>>();
}

} // namespace hevc::decoder::Filter
