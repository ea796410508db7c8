// Does the decoder support what a sound parameter set asks for?
#pragma once

#include "syntax/parameter_sets.hpp"

namespace dec_hevc_core {

// The host's "err_printf".
using print_fn = int (*)(const char* format, ...);

// False after a line for every reason and a summary. The set is to be dropped then.
bool check_sps_support(print_fn print, const sps_t& sps);
// `sps`: the current SPS that the PPS names, or null.
bool check_pps_support(print_fn print, const pps_t& pps, const sps_t* sps);

// Says why a VPS was refused. False when it is just damaged.
bool explain_refused_vps(print_fn print, bit_reader vps);
// Says why no slice that refers to this PPS can be decoded. False when there is nothing to say.
bool explain_refused_slices(print_fn print, const parameter_sets& sets, unsigned pps_id);

} // namespace dec_hevc_core
