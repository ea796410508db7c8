// How the decoder's settings spread its work over threads.
#pragma once

#include "core/decoder_interface.hpp"

namespace dec_hevc_core {

enum class threading : uint8_t {
    off,              // all on the thread that pushes the stream
    one_picture,      // at a time, its regions side by side
    several_pictures, // at a time, and their regions
};
threading choose_threading(const dec_settings_t& settings, const sps_t& sps);

} // namespace dec_hevc_core
