#pragma once

// The part of the CTU decoder that depends on the sample types: included by the files that instantiate it.

#include "ctu/ctu_decoder.hpp"
#include "ctu/intra_prediction.hpp"
#include "hevcin_records.h"

namespace dec_hevc_core {

template <class Luma, class Chroma>
template <class Sample>
void CtuDecoder<Luma, Chroma>::copy_pcm_plane(const block& unit, unsigned component) const {
    const int size = (1 << unit.log2_size) >> (component != 0);
    const int16_t* in = this->levels(component, unit);
    auto* out = reinterpret_cast<Sample*>(this->samples(component, unit.x, unit.y));
    for (int y = 0; y < size; y++, in += size, out += this->plane(component).stride)
        for (int x = 0; x < size; x++) out[x] = Sample(in[x]);
}

template <class Luma, class Chroma> void CtuDecoder<Luma, Chroma>::copy_pcm(const block& unit) const {
    copy_pcm_plane<Luma>(unit, 0);
    copy_pcm_plane<Chroma>(unit, 1);
    copy_pcm_plane<Chroma>(unit, 2);
}

template <class Luma, class Chroma>
void CtuDecoder<Luma, Chroma>::predict_intra_luma(const block& unit, unsigned mode) const {
    const picture_plane& plane = this->plane(0);
    auto* dst = reinterpret_cast<Luma*>(this->samples(0, unit.x, unit.y));
    intra_references<Luma> refs;
    refs.gather(dst, plane.stride, 1 << unit.log2_size, this->available_around(unit, 0),
                Luma(1 << (plane.depth - 1)));
    intra_predict_block<intra_plane::luma>(dst, uint16_t(plane.stride), mode, int(unit.log2_size),
                                           plane.depth, this->ctu().sps->strong_intra_smoothing_enabled_flag,
                                           refs);
}

template <class Luma, class Chroma>
void CtuDecoder<Luma, Chroma>::predict_intra_chroma(const block& unit, unsigned mode) const {
    const intra_availability available = this->available_around(unit, 1);
    const unsigned log2_size = unit.log2_size - 1;
    for (unsigned component : {1, 2}) {
        const picture_plane& plane = this->plane(component);
        auto* dst = reinterpret_cast<Chroma*>(this->samples(component, unit.x, unit.y));
        intra_references<Chroma> refs;
        refs.gather(dst, plane.stride, 1 << log2_size, available, Chroma(1 << (plane.depth - 1)));
        intra_predict_block<intra_plane::chroma>(dst, uint16_t(plane.stride), mode, int(log2_size),
                                                 plane.depth, false, refs);
    }
}

} // namespace dec_hevc_core
