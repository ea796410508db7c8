#include "ctu/ctu_decoder_body.hpp"

template class dec_hevc_core::CtuDecoder<uint16_t, uint8_t>;
