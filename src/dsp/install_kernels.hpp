// Where kernels for this processor come into the tables.
#pragma once

namespace dec_hevc_core {

// Puts the fastest kernels that this processor runs into all kernel tables, which hold the portable ones
// until then. To be called before anything decodes: only the first call in a process writes, so that no
// running decoder sees a table change.
void install_kernels();

} // namespace dec_hevc_core
