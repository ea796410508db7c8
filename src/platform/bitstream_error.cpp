#include "platform/bitstream_error.hpp"

void throw_bitstream_error() { throw bitstream_error(); }
