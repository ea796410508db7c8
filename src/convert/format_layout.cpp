#include "convert/format_layout.hpp"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace hevc::convert {

namespace {

constexpr subsampling_t yuv444{1, 1}, yuv422{2, 1}, yuv420{2, 2}, yuv411{4, 1}, yuv410{4, 4};

constexpr format_layout yuv(subsampling_t chroma, uint8_t depth) {
    return planar_layout(colour_model::yuv, depth, chroma);
}
constexpr format_layout rgb(uint8_t depth) { return planar_layout(colour_model::rgb, depth); }

constexpr format_layout luma_only(uint8_t depth) {
    format_layout layout = yuv(yuv444, depth);
    layout.components = layout.plane_count = 1;
    return layout;
}

constexpr format_layout semi_planar(packing_t packing, subsampling_t chroma, uint8_t depth) {
    format_layout layout = yuv(chroma, depth);
    layout.packing = packing;
    layout.plane_count = 2;
    layout.planes[1].bytes *= 2;
    return layout;
}

// `pixels` neighbours take `bytes`.
constexpr format_layout packed(packing_t packing, colour_model model, uint8_t depth, uint8_t pixels,
                               uint8_t bytes, subsampling_t chroma = yuv444, subsampling_t luma = {}) {
    return {.model = model,
            .packing = packing,
            .depth = depth,
            .luma = luma,
            .chroma = chroma,
            .plane_count = 1,
            .planes = {{{pixels, bytes, 1}}}};
}
constexpr format_layout packed_yuv(packing_t packing, uint8_t depth, uint8_t pixels, uint8_t bytes,
                                   subsampling_t chroma = yuv444, subsampling_t luma = {}) {
    return packed(packing, colour_model::yuv, depth, pixels, bytes, chroma, luma);
}
constexpr format_layout packed_rgb(packing_t packing, uint8_t bytes, uint8_t depth = 8) {
    return packed(packing, colour_model::rgb, depth, 1, bytes);
}

constexpr bool cr_first = true, stream_levels = true, limited = true;

constexpr format_record formats[] = {
    {"I420", yuv(yuv420, 8)},
    {"IYUV", yuv(yuv420, 8)},
    {"IMC3", yuv(yuv420, 8)},
    {"IMC4", yuv(yuv420, 8)},
    {"YV12", yuv(yuv420, 8), cr_first},
    {"IMC1", yuv(yuv420, 8), cr_first},
    {"IMC2", yuv(yuv420, 8), cr_first},
    {"I422", yuv(yuv422, 8)},
    {"YV16", yuv(yuv422, 8), cr_first},
    {"I444", yuv(yuv444, 8)},
    {"YV24", yuv(yuv444, 8), cr_first},
    {"YUV9", yuv(yuv410, 8)},
    {"YVU9", yuv(yuv410, 8), cr_first},

    {"X009", yuv(yuv420, 9)},
    {"X010", yuv(yuv420, 10)},
    {"X011", yuv(yuv420, 11)},
    {"X012", yuv(yuv420, 12)},
    {"X014", yuv(yuv420, 14)},
    {"X016", yuv(yuv420, 16)},
    {"X209", yuv(yuv422, 9)},
    {"X210", yuv(yuv422, 10)},
    {"X211", yuv(yuv422, 11)},
    {"X212", yuv(yuv422, 12)},
    {"X214", yuv(yuv422, 14)},
    {"X216", yuv(yuv422, 16)},
    {"X409", yuv(yuv444, 9)},
    {"X410", yuv(yuv444, 10)},
    {"X411", yuv(yuv444, 11)},
    {"X412", yuv(yuv444, 12)},
    {"X414", yuv(yuv444, 14)},
    {"X416", yuv(yuv444, 16)},
    {"W009", yuv(yuv420, 9), cr_first},
    {"W010", yuv(yuv420, 10), cr_first},
    {"W011", yuv(yuv420, 11), cr_first},
    {"W012", yuv(yuv420, 12), cr_first},
    {"W014", yuv(yuv420, 14), cr_first},
    {"W016", yuv(yuv420, 16), cr_first},
    {"W209", yuv(yuv422, 9), cr_first},
    {"W210", yuv(yuv422, 10), cr_first},
    {"W211", yuv(yuv422, 11), cr_first},
    {"W212", yuv(yuv422, 12), cr_first},
    {"W214", yuv(yuv422, 14), cr_first},
    {"W216", yuv(yuv422, 16), cr_first},
    {"W409", yuv(yuv444, 9), cr_first},
    {"W410", yuv(yuv444, 10), cr_first},
    {"W411", yuv(yuv444, 11), cr_first},
    {"W412", yuv(yuv444, 12), cr_first},
    {"W414", yuv(yuv444, 14), cr_first},
    {"W416", yuv(yuv444, 16), cr_first},

    {"GRAY", luma_only(8)},
    {" Y10", luma_only(10)},
    {" Y16", luma_only(16)},

    {"NV12", semi_planar(packing_t::cbcr8, yuv420, 8)},
    {"NV21", semi_planar(packing_t::crcb8, yuv420, 8)},
    {"NV24", semi_planar(packing_t::cbcr8, yuv444, 8)},
    {"P010", semi_planar(packing_t::cbcr16, yuv420, 16)},
    {"P016", semi_planar(packing_t::cbcr16, yuv420, 16)},
    {"P210", semi_planar(packing_t::cbcr16, yuv422, 16)},
    {"P216", semi_planar(packing_t::cbcr16, yuv422, 16)},

    {"AYUV", packed_yuv(packing_t::ayuv, 8, 1, 4)},
    {"VUYA", packed_yuv(packing_t::vuya, 8, 1, 4)},
    {"Y410", packed_yuv(packing_t::y410, 10, 1, 4)},
    {"Y416", packed_yuv(packing_t::y416, 16, 1, 8)},
    {"Y32F", packed_yuv(packing_t::y32f, 8, 1, 16)},
    {"UYVY", packed_yuv(packing_t::uyvy, 8, 2, 4, yuv422)},
    {"UyVy", packed_yuv(packing_t::uyvy, 8, 2, 4, yuv422), !cr_first, stream_levels, limited},
    {"YUY2", packed_yuv(packing_t::yuyv, 8, 2, 4, yuv422)},
    {"YUYV", packed_yuv(packing_t::yuyv, 8, 2, 4, yuv422)},
    {"YuYv", packed_yuv(packing_t::yuyv, 8, 2, 4, yuv422), !cr_first, stream_levels, limited},
    {"YVYU", packed_yuv(packing_t::yvyu, 8, 2, 4, yuv422)},
    {"VYUY", packed_yuv(packing_t::vyuy, 8, 2, 4, yuv422)},
    {"Y210", packed_yuv(packing_t::y210, 10, 2, 8, yuv422)},
    {"Y216", packed_yuv(packing_t::y216, 16, 2, 8, yuv422)},
    {"v210", packed_yuv(packing_t::v210, 10, 6, 16, yuv422)},
    {"v216", packed_yuv(packing_t::v216, 16, 2, 8, yuv422)},
    {"Y41P", packed_yuv(packing_t::y41p, 8, 8, 12, yuv411)},
    {"CLJR", packed_yuv(packing_t::cljr, 8, 4, 4, yuv411)},
    {"Y211", packed_yuv(packing_t::yuyv, 8, 4, 4, yuv411, {2, 1})},

    {"BGRA", packed_rgb(packing_t::bgra, 4), !cr_first, stream_levels},
    {"R32C", packed_rgb(packing_t::bgra, 4), !cr_first, stream_levels},
    {"ARGB", packed_rgb(packing_t::argb, 4), !cr_first, stream_levels},
    {"argb", packed_rgb(packing_t::argb, 4), !cr_first, stream_levels, limited},
    {"RGBA", packed_rgb(packing_t::rgba, 4), !cr_first, stream_levels},
    {"BGR4", packed_rgb(packing_t::bgr4, 4), !cr_first, stream_levels},
    {"BGR3", packed_rgb(packing_t::bgr3, 3), !cr_first, stream_levels},
    {"R24C", packed_rgb(packing_t::bgr3, 3), !cr_first, stream_levels},
    {"R555", packed_rgb(packing_t::r555, 2), !cr_first, stream_levels},
    {"R565", packed_rgb(packing_t::r565, 2), !cr_first, stream_levels},
    {"B32F", packed_rgb(packing_t::b32f, 16), !cr_first, stream_levels},
    {"b64a", packed_rgb(packing_t::b64a, 8, 16)},
    {"R30P", rgb(10)},
    {"R36P", rgb(12)},
    {"R42P", rgb(14)},
    {"R48P", rgb(16)},

    {"XYZ\x08", packed(packing_t::xyz8, colour_model::xyz, 8, 1, 3), !cr_first, stream_levels},
    {"XYZ\x0C", packed(packing_t::xyz12, colour_model::xyz, 12, 1, 6), !cr_first, stream_levels},
    {"PXY\x08", planar_layout(colour_model::xyz, 8), !cr_first, stream_levels},
    {"PXY\x0C", planar_layout(colour_model::xyz, 12), !cr_first, stream_levels},

    {"rgb24", packed_rgb(packing_t::rgb24, 3)},
    {"rgb30le", packed_rgb(packing_t::rgb30le, 4, 10)},
    {"bgr30le", packed_rgb(packing_t::bgr30le, 4, 10)},
    {"rgb30be", packed_rgb(packing_t::rgb30be, 4, 10)},
    {"argb64be", packed_rgb(packing_t::argb64be, 8, 16)},
};

} // namespace

const format_record* find_format(std::string_view name) {
    const auto found = std::find_if(std::begin(formats), std::end(formats),
                                    [=](const format_record& format) { return format.name == name; });
    return found == std::end(formats) ? nullptr : found;
}

const format_record* find_format(uint32_t fourcc) {
    char name[4];
    std::memcpy(name, &fourcc, sizeof name); // the first character is in the lowest byte
    return find_format(std::string_view(name, sizeof name));
}

} // namespace hevc::convert
