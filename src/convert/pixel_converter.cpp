#include "convert/pixel_converter.hpp"

struct pixel_converter_c::state {};

pixel_converter_c::pixel_converter_c(const allocator_pair& memory) : CExtAllacator(memory) {}
pixel_converter_c::~pixel_converter_c() = default;

conversion_result pixel_converter_c::run(const frame_record&, const converter_source&, SharedThreadPool*,
                                         uint32_t) noexcept {
    return conversion_result::no_conversion;
}

bool pixel_converter_c::convert(const picture_frame_info&, const frame_record&) { return false; }
