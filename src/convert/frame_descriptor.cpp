#include "convert/frame_descriptor.hpp"

namespace hevc::convert {

bool describe_frame(const frame_record& record, frame_descriptor& frame) {
    const format_record* format = find_format(record.fourcc);
    if (!format) return false;
    frame = {.format = {.layout = format->layout,
                        .width = record.width,
                        .height = record.height,
                        .full_range = !format->limited}};
    for (int plane = 0; plane < format->layout.plane_count; ++plane) {
        const int place = plane && format->cr_first ? 3 - plane : plane;
        frame.planes[plane] = record.planes[place];
        frame.strides[plane] = int32_t(record.strides[place]);
    }
    return true;
}

} // namespace hevc::convert
