// The part of the CTU decoder that depends on the sample types: included by the files that instantiate it.
#pragma once

#include "ctu/ctu_decoder.hpp"
#include "dsp/intra/intra_predict.hpp"
#include "hevcin_records.h"

namespace dec_hevc_core {

template <class Luma, class Chroma>
template <class Sample>
void CtuDecoder<Luma, Chroma>::copy_pcm_plane(const block& unit, unsigned component) const {
    const int size = (1 << unit.log2_size) >> (component != 0);
    const int16_t* in = this->levels(component, unit);
    auto* out = reinterpret_cast<Sample*>(this->samples(component, unit.x, unit.y));
    for (int y = 0; y < size; ++y, in += size, out += this->plane(component).stride)
        for (int x = 0; x < size; ++x) out[x] = Sample(in[x]);
}

template <class Luma, class Chroma> void CtuDecoder<Luma, Chroma>::copy_pcm(const block& unit) const {
    copy_pcm_plane<Luma>(unit, 0);
    copy_pcm_plane<Chroma>(unit, 1);
    copy_pcm_plane<Chroma>(unit, 2);
}

template <class Luma, class Chroma>
void CtuDecoder<Luma, Chroma>::predict_intra_luma(const block& unit, unsigned mode) const {
    const picture_plane& plane = this->plane(0);
    const bool strong_smoothing = this->ctu().sps->strong_intra_smoothing_enabled_flag;
    intra_predict<intra_plane::luma>(
        intra_block<Luma>{.dst = reinterpret_cast<Luma*>(this->samples(0, unit.x, unit.y)),
                          .stride = uint16_t(plane.stride),
                          .log2_size = int(unit.log2_size),
                          .bit_depth = plane.depth,
                          .available = this->available_around(unit, 0),
                          .strong_smoothing = strong_smoothing},
        mode);
}

template <class Luma, class Chroma>
void CtuDecoder<Luma, Chroma>::predict_intra_chroma(const block& unit, unsigned mode) const {
    const intra_availability available = this->available_around(unit, 1);
    for (unsigned component : {1, 2}) {
        const picture_plane& plane = this->plane(component);
        intra_predict<intra_plane::chroma>(
            intra_block<Chroma>{.dst = reinterpret_cast<Chroma*>(this->samples(component, unit.x, unit.y)),
                                .stride = uint16_t(plane.stride),
                                .log2_size = int(unit.log2_size) - 1,
                                .bit_depth = plane.depth,
                                .available = available},
            mode);
    }
}

} // namespace dec_hevc_core
