#include "filter/ctu_filter.hpp"

namespace hevc::decoder::Filter {

extern template class CtuFilter<uint8_t, uint8_t>;
extern template class CtuFilter<uint16_t, uint8_t>;
extern template class CtuFilter<uint8_t, uint16_t>;
extern template class CtuFilter<uint16_t, uint16_t>;

std::unique_ptr<BaseCtuFilter> make_ctu_filter(const filter_picture& picture) {
    const bool deep_luma = picture.planes[0].depth > 8, deep_chroma = picture.planes[1].depth > 8;
    if (deep_luma && deep_chroma) return std::make_unique<CtuFilter<uint16_t, uint16_t>>(picture);
    if (deep_luma) return std::make_unique<CtuFilter<uint16_t, uint8_t>>(picture);
    if (deep_chroma) return std::make_unique<CtuFilter<uint8_t, uint16_t>>(picture);
    return std::make_unique<CtuFilter<uint8_t, uint8_t>>(picture);
}

} // namespace hevc::decoder::Filter
