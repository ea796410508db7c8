#include "interface/information_band.hpp"

#include <gtest/gtest.h>

using namespace hevc::convert;

namespace {

TEST(InformationBand, IsAsLongAsItsText) {
    struct {
        uint32_t picture_width, picture_height;
        int32_t poc;
        uint32_t group;
        uint32_t width, height; // 0: does not fit
    } cases[]{
        {1920, 1080, 7, 1, 224, 24},       // 2 * 106
        {400, 300, 0, 1, 112, 12},         // 106
        {400, 300, -12, 1, 144, 12},       // 130
        {400, 300, INT32_MIN, 1, 240, 12}, // 226
        {400, 300, 7, 6, 144, 12},         // groups of six columns
        {96, 300, 7, 1, 0, 0},
        {400, 8, 7, 1, 0, 0},
    };
    information_band band({});
    for (const auto& c : cases)
        for (const uint8_t depth : {8, 10}) {
            const picture_format picture{.layout = planar_layout(colour_model::yuv, depth, {2, 2}),
                                         .width = c.picture_width,
                                         .height = c.picture_height};
            frame_descriptor drawn;
            ASSERT_EQ(band.draw(picture, 2, c.poc, c.group, drawn), c.width > 0) << c.poc;
            if (!c.width) continue;
            EXPECT_EQ(drawn.format.width, c.width) << c.poc;
            EXPECT_EQ(drawn.format.height, c.height) << c.poc;
        }
}

} // namespace
