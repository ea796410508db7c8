#include "filter/ctu_filter.hpp"

namespace hevc::decoder::Filter {

extern template class CtuFilter<uint8_t, uint8_t>;
extern template class CtuFilter<uint16_t, uint8_t>;
extern template class CtuFilter<uint8_t, uint16_t>;
extern template class CtuFilter<uint16_t, uint16_t>;

std::unique_ptr<BaseCtuFilter> make_ctu_filter(const allocator_pair& memory, int luma_depth,
                                               int chroma_depth) {
    const bool deep_luma = luma_depth > 8, deep_chroma = chroma_depth > 8;
    if (deep_luma && deep_chroma) return make_object<CtuFilter<uint16_t, uint16_t>>(memory);
    if (deep_luma) return make_object<CtuFilter<uint16_t, uint8_t>>(memory);
    if (deep_chroma) return make_object<CtuFilter<uint8_t, uint16_t>>(memory);
    return make_object<CtuFilter<uint8_t, uint8_t>>(memory);
}

} // namespace hevc::decoder::Filter
