#include "filter/ctu_filter_body.hpp"

template class hevc::decoder::Filter::CtuFilter<uint8_t, uint8_t>;
