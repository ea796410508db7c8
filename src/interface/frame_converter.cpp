#include "interface/frame_converter.hpp"

#include "interface/native_frame.hpp"

#include <algorithm>
#include <new>

namespace {

converter_source describe_source(const picture_frame_info& picture) {
    const sps_t& sps = *picture.sps;
    frame_record frame{};
    describe_native_frame(picture, frame);

    converter_source source{.format = {.width = frame.width,
                                       .height = frame.height,
                                       .chroma_format_idc = sps.chroma_format_idc,
                                       .luma_depth = sps.BitDepthY,
                                       .chroma_depth = sps.BitDepthC},
                            .planes = {}};
    for (int plane = 0; plane < 3; ++plane)
        source.planes[plane] = {frame.planes[plane], static_cast<ptrdiff_t>(frame.strides[plane])};

    const vui_parameters_t& vui = sps.vui;
    if (sps.vui_parameters_present_flag && vui.video_signal_type_present_flag) {
        source.format.full_range = vui.video_full_range_flag != 0;
        if (vui.colour_description_present_flag) source.format.matrix_coeffs = vui.matrix_coeffs;
    }
    return source;
}

} // namespace

bool frame_converter::convert(const picture_frame_info& picture, const frame_record& out, bool with_band,
                              SharedThreadPool* pool, uint32_t threads) {
    const converter_source source = describe_source(picture);
    if (picture_.run(out, source, pool, threads) != conversion_result::done) return false;
    if (with_band) add_band(picture, source.format, out);
    return true;
}

void frame_converter::add_band(const picture_frame_info& picture, const picture_format& format,
                               const frame_record& out) {
    if (!picture.slice_segment_count) return;
    picture_format seen = format;
    seen.width = std::min(seen.width, out.width);
    seen.height = std::min(seen.height, out.height);
    try {
        converter_source band;
        if (!band_picture_.draw(seen, picture.slice_header[0]->slice_type, picture.PicOrderCntVal,
                                find_format(out.fourcc)->layout.planes[0].pixels, band))
            return;
        frame_record corner = out;
        corner.width = band.format.width;
        corner.height = band.format.height;
        band_.run(corner, band);
    } catch (const std::bad_alloc&) {
        // The picture is there, and goes without a band.
    }
}
