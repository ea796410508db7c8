#include "interface/frame_converter.hpp"

#include "interface/native_frame.hpp"
#include "platform/thread_pool.hpp"

#include <algorithm>
#include <new>

using namespace hevc::convert;

namespace {

// The converter's codes for matrix_coeffs (Table E.5).
colour_description describe_colour(uint8_t matrix_coeffs) {
    switch (matrix_coeffs) {
    case 4:
        return {.matrix_code = 6};
    case 5:
    case 6:
        return {.matrix_code = 1};
    case 7:
        return {.matrix_code = 2};
    case 9:
        return {.matrix_code = 4};
    }
    return {};
}

frame_descriptor describe_source(const picture_frame_info& picture) {
    const sps_t& sps = *picture.sps;
    frame_record frame{};
    describe_native_frame(picture, frame);

    const subsampling_t chroma{uint8_t(chroma_sub_width(sps)), uint8_t(chroma_sub_height(sps))};
    frame_descriptor source{
        .format = {.layout = planar_layout(colour_model::yuv, sps.BitDepthY, chroma, sps.BitDepthC),
                   .width = frame.width,
                   .height = frame.height,
                   .full_range = false}};
    for (int plane = 0; plane < 3; ++plane) {
        source.planes[plane] = frame.planes[plane];
        source.strides[plane] = ptrdiff_t(frame.strides[plane]);
    }

    const vui_parameters_t& vui = sps.vui;
    if (sps.vui_parameters_present_flag && vui.video_signal_type_present_flag) {
        source.format.full_range = vui.video_full_range_flag != 0;
        if (vui.colour_description_present_flag) source.format.colour = describe_colour(vui.matrix_coeffs);
    }
    return source;
}

// Writes to a host's buffers, in the colours of the picture.
conversion_result give(pixel_converter_c& converter, const frame_record& out, frame_descriptor source,
                       const conversion_options& options) {
    frame_descriptor destination;
    if (!describe_frame(out, destination)) return conversion_result::refused;
    if (!find_format(out.fourcc)->stream_levels) source.format.full_range = true;
    destination.format.full_range = source.format.full_range;
    destination.format.colour = source.format.colour;
    return converter.run(destination, source, options);
}

} // namespace

bool frame_converter::convert(const picture_frame_info& picture, const frame_record& out, bool with_band,
                              SharedThreadPool* pool) {
    frame_descriptor source = describe_source(picture);
    // A host's buffers get as much of the picture as they have room for.
    source.format.width = std::min(source.format.width, out.width);
    source.format.height = std::min(source.format.height, out.height);

    // To wake a thread takes as long as to convert some ten thousand samples.
    constexpr uint32_t worth_a_thread = 1 << 18;
    const auto worth = uint32_t(1 + uint64_t{out.width} * out.height / worth_a_thread);
    const conversion_options options{.thread_count = pool ? std::min(pool->worker_count(), worth) : 1,
                                     .thread_pool = pool};
    if (give(picture_converter_, out, source, options) != conversion_result::done) return false;
    if (with_band) add_band(picture, source.format, out);
    return true;
}

void frame_converter::add_band(const picture_frame_info& picture, const picture_format& format,
                               const frame_record& out) {
    if (!picture.slice_segment_count) return;
    try {
        frame_descriptor band;
        if (!band_.draw(format, picture.slice_header[0]->slice_type, picture.PicOrderCntVal,
                        find_format(out.fourcc)->layout.planes[0].pixels, band))
            return;
        frame_record corner = out;
        corner.width = band.format.width;
        corner.height = band.format.height;
        give(band_converter_, corner, band, {});
    } catch (const std::bad_alloc&) {
        // The picture is there, and goes without a band.
    }
}
