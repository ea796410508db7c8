#include "interface/native_frame.hpp"

#include <cstddef>

static_assert(sizeof(frame_record) == 88 && offsetof(frame_record, planes) == 16 &&
              offsetof(frame_record, strides) == 48);

namespace {

// "I420", or above 8 bits "X0" and the depth, for 4:2:0; a 2 or 4 for the other chroma formats.
uint32_t output_fourcc_for_format(unsigned chroma_format_idc, unsigned luma_depth) {
    const auto code = [](char a, char b, char c, char d) {
        return uint32_t(a) | uint32_t(b) << 8 | uint32_t(c) << 16 | uint32_t(d) << 24;
    };
    if (luma_depth == 8) return code('I', '4', "2224"[chroma_format_idc], "0024"[chroma_format_idc]);
    return code('X', "0024"[chroma_format_idc], char('0' + luma_depth / 10), char('0' + luma_depth % 10));
}

} // namespace

uint32_t chroma_sub_width(const sps_t& sps) { return sps.chroma_format_idc == 3 ? 1 : 2; }
uint32_t chroma_sub_height(const sps_t& sps) { return sps.chroma_format_idc >= 2 ? 1 : 2; }

picture_size cropped_size(const sps_t& sps) {
    const uint32_t columns = sps.conf_win_left_offset + sps.conf_win_right_offset;
    const uint32_t rows = sps.conf_win_top_offset + sps.conf_win_bottom_offset;
    return {sps.pic_width_in_luma_samples - columns * chroma_sub_width(sps),
            sps.pic_height_in_luma_samples - rows * chroma_sub_height(sps)};
}

void describe_native_frame(const picture_frame_info& picture, frame_record& out) {
    const sps_t& sps = *picture.sps;
    const picture_size size = cropped_size(sps);
    out.width = size.width;
    out.height = size.height;
    out.fourcc = output_fourcc_for_format(sps.chroma_format_idc, sps.BitDepthY);

    // The window's offsets count chroma samples, and are 0 where there is no window.
    const uint32_t left = sps.conf_win_left_offset, top = sps.conf_win_top_offset;
    for (int plane = 0; plane < 3; ++plane) {
        const uint32_t columns = plane ? left : left * chroma_sub_width(sps);
        const uint32_t rows = plane ? top : top * chroma_sub_height(sps);
        const uint32_t sample_size = (plane ? sps.BitDepthC : sps.BitDepthY) > 8 ? 2 : 1;
        out.strides[plane] = picture.stride[plane];
        out.planes[plane] =
            picture.plane[plane] + size_t{rows} * picture.stride[plane] + size_t{columns} * sample_size;
    }
}
