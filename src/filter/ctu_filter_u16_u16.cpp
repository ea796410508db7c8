#include "filter/ctu_filter_body.hpp"

template class hevc::decoder::Filter::CtuFilter<uint16_t, uint16_t>;
