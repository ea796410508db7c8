#include "convert/pixel_converter.hpp"

bool pixel_converter_c::convert(const picture_frame_info&, const frame_record&) { return false; }
