// Which pipeline a picture takes.
#pragma once

#include "ctu/segment_start.hpp"

#include <cstdint>

namespace dec_hevc_core {
class picture_c;
}

namespace hevc::decoder::pipeline {

// How a picture is cut into regions, how the work is threaded, and whether pictures are decoded at all.
enum class type : uint32_t {
    plain = 0x100,
    tiles = 0x200,
    wavefront = 0x400,
    division = 0xF00,

    single_threaded = 0x10,
    one_picture = 0x20,      // regions of one picture in parallel
    several_pictures = 0x40, // several pictures in flight
    threading = 0xF0,

    decode = 0x1,
    leave_undecoded = 0x2,
    variant = 0xF,
};
constexpr type operator|(type a, type b) { return type(uint32_t(a) | uint32_t(b)); }
constexpr type operator&(type a, type b) { return type(uint32_t(a) & uint32_t(b)); }

// The pipeline that the decoder's settings ask for with the parameter sets of this picture.
type choose_type(const dec_hevc_core::picture_c& picture);
dec_hevc_core::picture_division division_of(type type);

} // namespace hevc::decoder::pipeline
