#include "interface/frame_converter.hpp"

#include <gtest/gtest.h>

#include <vector>

namespace {

// The shares of red and blue in luma, Kr and Kb (E.3.1).
struct colour_case {
    uint8_t matrix_coeffs;
    double kr, kb;
};

TEST(frame_converter, takes_the_matrix_of_the_stream) {
    constexpr uint32_t size = 16;
    constexpr int y = 60, chroma = 90; // above the middle
    std::vector<uint8_t> luma(size * size, y), colour(size * size / 4, 128 + chroma);
    sps_t sps{};
    sps.chroma_format_idc = 1;
    sps.BitDepthY = sps.BitDepthC = 8;
    sps.pic_width_in_luma_samples = sps.pic_height_in_luma_samples = size;
    sps.vui_parameters_present_flag = 1;
    sps.vui.video_signal_type_present_flag = sps.vui.colour_description_present_flag = 1;
    picture_frame_info picture{};
    picture.sps = &sps;
    for (int plane = 0; plane < 3; ++plane) {
        picture.plane[plane] = plane ? colour.data() : luma.data();
        picture.stride[plane] = plane ? size / 2 : size;
    }

    for (const auto& [matrix_coeffs, kr, kb] : {colour_case{1, 0.2126, 0.0722},
                                                {2, 0.2126, 0.0722},
                                                {4, 0.30, 0.11},
                                                {5, 0.299, 0.114},
                                                {6, 0.299, 0.114},
                                                {7, 0.212, 0.087},
                                                {9, 0.2627, 0.0593}}) {
        sps.vui.matrix_coeffs = matrix_coeffs;
        std::vector<uint8_t> bgra(size * size * 4);
        frame_record out{};
        out.width = out.height = size;
        out.fourcc = 0x41524742; // "BGRA"
        out.planes[0] = bgra.data();
        out.strides[0] = 4 * size;
        ASSERT_TRUE(frame_converter({}).convert(picture, out, false, nullptr));
        EXPECT_NEAR(bgra[2], y + 2 * (1 - kr) * chroma, 1.5) << "red by matrix " << int(matrix_coeffs);
        EXPECT_NEAR(bgra[0], y + 2 * (1 - kb) * chroma, 1.5) << "blue by matrix " << int(matrix_coeffs);
    }
}

} // namespace
