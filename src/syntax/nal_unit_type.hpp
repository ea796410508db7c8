// What the type of a NAL unit says about its picture (Table 7-1).
#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum nal_unit_type : uint8_t {
    stsa_r = 5,
    radl_n = 6,
    rasl_n = 8,
    rasl_r = 9,
    bla_w_lp = 16,
    bla_n_lp = 18,
    idr_w_radl = 19,
    idr_n_lp = 20,
    cra = 21,
    vps_nut = 32,
    sps_nut = 33,
    pps_nut = 34,
    aud_nut = 35,
    eos_nut = 36,
    eob_nut = 37,
    fd_nut = 38,
    prefix_sei_nut = 39,
    suffix_sei_nut = 40,
    unspec48 = 48, // from here on, applications may use them
};

constexpr bool is_bla(uint8_t type) { return type >= bla_w_lp && type <= bla_n_lp; }
constexpr bool is_idr(uint8_t type) { return type == idr_w_radl || type == idr_n_lp; }
constexpr bool is_irap(uint8_t type) { return type >= bla_w_lp && type <= cra; }
constexpr bool is_leading(uint8_t type) { return type >= radl_n && type <= rasl_r; }
constexpr bool is_slice(uint8_t type) { return type <= rasl_r || is_irap(type); }
// No picture of the same temporal sub-layer predicts from it.
constexpr bool is_sub_layer_non_reference(uint8_t type) { return type <= rasl_n && type % 2 == 0; }

} // namespace dec_hevc_core
