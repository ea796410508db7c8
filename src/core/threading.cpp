#include "core/threading.hpp"

namespace dec_hevc_core {

threading choose_threading(const dec_settings_t& settings, const sps_t& sps) {
    // Regions of such narrow pictures would only wait for each other.
    if (sps.PicWidthInCtbsY <= 3 || settings.threading_mode == 0) return threading::off;
    return settings.threading_mode == 2 ? threading::one_picture : threading::several_pictures;
}

} // namespace dec_hevc_core
