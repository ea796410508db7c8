// What the converter knows of a pixel format.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace hevc::convert {

enum class colour_model : uint8_t { yuv, rgb, xyz };

// How many luma columns and rows share one sample.
struct subsampling_t {
    uint8_t x = 1, y = 1;
    bool operator==(const subsampling_t&) const = default;
};

// How the components lie in memory: `rows/*_cells.cpp` write it down in letters.
enum class packing_t : uint8_t {
    planar, // Y, Cb, Cr or R, G, B or Y alone
    cbcr8,  // Y, and a plane of pairs
    crcb8,
    cbcr16,
    ayuv,
    vuya,
    y410,
    y416,
    uyvy,
    yuyv,
    yvyu,
    vyuy,
    y210,
    y216,
    v210,
    v216,
    y41p,
    cljr,
    y32f,
    argb,
    bgra,
    rgba,
    bgr4,
    bgr3,
    r555,
    r565,
    b32f,
    b64a,
    rgb24,
    rgb30le,
    bgr30le,
    rgb30be,
    argb64be,
    xyz8,
    xyz12,
};

// A plane in memory: `pixels` columns of the picture take `bytes`, begun groups count whole.
struct plane_shape_t {
    uint8_t pixels = 1, bytes = 1;
    uint8_t rows = 1; // of the picture for each row of the plane

    bool operator==(const plane_shape_t&) const = default;

    uint64_t row_bytes(uint64_t width) const { return (width + pixels - 1) / pixels * bytes; }
};

struct format_layout {
    colour_model model = colour_model::yuv;
    packing_t packing = packing_t::planar;
    uint8_t depth = 8;            // bits of a component when it is packed; fewer may get into memory
    uint8_t chroma_depth = depth; // differs in decoded pictures only
    uint8_t components = 3;
    subsampling_t luma{}, chroma{}; // RGB counts as 4:4:4
    uint8_t plane_count = 3;
    std::array<plane_shape_t, 3> planes{};

    bool operator==(const format_layout&) const = default;

    constexpr subsampling_t subsampling(int component) const { return component ? chroma : luma; }
    constexpr uint8_t bits(int component) const { return component ? chroma_depth : depth; }
};

// Three planes. Samples take 1 byte up to 8 bits, else 2 with the value in the low bits.
constexpr format_layout planar_layout(colour_model model, uint8_t depth, subsampling_t chroma = {},
                                      uint8_t chroma_depth = 0) {
    format_layout layout{.model = model, .depth = depth, .chroma = chroma};
    if (chroma_depth) layout.chroma_depth = chroma_depth;
    for (int plane = 0; plane < 3; ++plane) {
        const subsampling_t s = layout.subsampling(plane);
        layout.planes[plane] = {s.x, uint8_t(layout.bits(plane) > 8 ? 2 : 1), s.y};
    }
    return layout;
}

struct format_record {
    std::string_view name; // four characters: a FourCC. Others are for callers inside the library.
    format_layout layout;
    // The host's planes 1 and 2 are Cr and Cb.
    bool cr_first = false;
    // Hosts get the levels of the stream, as video_full_range_flag tells them, or X'Y'Z' made of these. Other
    // formats take every stream for full range, so that its samples pass unchanged.
    bool stream_levels = false;
    bool limited = false; // the levels, unless somebody says otherwise
};

// Null for an unknown name or FourCC; the case of letters counts.
const format_record* find_format(std::string_view name);
const format_record* find_format(uint32_t fourcc);

// Samples of a component lie between these.
struct sample_levels {
    int black, white;
};
constexpr sample_levels levels_of(colour_model model, int component, int depth, bool full_range) {
    if (full_range) return {0, (1 << depth) - 1};
    const bool chroma = model == colour_model::yuv && component > 0;
    return {16 << (depth - 8), (chroma ? 240 : 235) << (depth - 8)};
}

} // namespace hevc::convert
