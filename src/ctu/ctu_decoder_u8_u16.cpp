#include "ctu/ctu_decoder_body.hpp"

template class dec_hevc_core::CtuDecoder<uint8_t, uint16_t>;
