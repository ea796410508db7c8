// Pixel formats as a host knows them: where each component lies in memory.
#pragma once

#include "convert/format_layout.hpp"

#include <string>
#include <vector>

namespace hevc::convert {

struct component_place {
    int plane = 0, byte = 0; // in the first group of the plane
    int bytes = 1;           // of the little-endian word that holds it
    int shift = 0, bits = 8; // 32 bits: a float
    bool big_endian = false;
};

struct plane_size {
    int columns = 1, bytes = 1; // so many columns of the picture take so many bytes
    int rows = 1;               // of the picture for one row of the plane
};

struct host_format {
    std::string name; // a FourCC, or that of a format for callers inside the library
    colour_model model;
    std::vector<plane_size> planes;
    std::vector<component_place> components; // Y, Cb, Cr or R, G, B or X', Y', Z'

    int row_bytes(int plane, int width) const {
        return (width + planes[plane].columns - 1) / planes[plane].columns * planes[plane].bytes;
    }
};

// Every format that there is.
inline std::vector<host_format> host_formats() {
    const auto bytes = [](int a, int b, int c) {
        return std::vector<component_place>{{0, a}, {0, b}, {0, c}};
    };
    const auto words = [](int a, int b, int c, int bits = 16) {
        const int shift = 16 - bits;
        return std::vector<component_place>{
            {0, a, 2, shift, bits}, {0, b, 2, shift, bits}, {0, c, 2, shift, bits}};
    };
    const auto floats = [](int a, int b, int c) {
        return std::vector<component_place>{{0, a, 4, 0, 32}, {0, b, 4, 0, 32}, {0, c, 4, 0, 32}};
    };
    const auto three_planes = [](int bits, int cb, int cr) {
        const int size = bits > 8 ? 2 : 1;
        return std::vector<component_place>{
            {0, 0, size, 0, bits}, {cb, 0, size, 0, bits}, {cr, 0, size, 0, bits}};
    };
    using enum colour_model;

    std::vector<host_format> formats{
        {"UYVY", yuv, {{2, 4}}, bytes(1, 0, 2)},
        {"UyVy", yuv, {{2, 4}}, bytes(1, 0, 2)},
        {"YUY2", yuv, {{2, 4}}, bytes(0, 1, 3)},
        {"YUYV", yuv, {{2, 4}}, bytes(0, 1, 3)},
        {"YuYv", yuv, {{2, 4}}, bytes(0, 1, 3)},
        {"YVYU", yuv, {{2, 4}}, bytes(0, 3, 1)},
        {"VYUY", yuv, {{2, 4}}, bytes(1, 2, 0)},
        {"Y211", yuv, {{4, 4}}, bytes(0, 1, 3)},
        {"Y41P", yuv, {{8, 12}}, bytes(1, 0, 2)},
        {"CLJR", yuv, {{4, 4}}, {{0, 0, 4, 12, 5}, {0, 0, 4, 6, 6}, {0, 0, 4, 0, 6}}},
        {"AYUV", yuv, {{1, 4}}, bytes(1, 2, 3)},
        {"VUYA", yuv, {{1, 4}}, bytes(2, 1, 0)},
        {"Y410", yuv, {{1, 4}}, {{0, 0, 4, 10, 10}, {0, 0, 4, 0, 10}, {0, 0, 4, 20, 10}}},
        {"Y416", yuv, {{1, 8}}, words(2, 0, 4)},
        {"Y210", yuv, {{2, 8}}, words(0, 2, 6, 10)},
        {"Y216", yuv, {{2, 8}}, words(0, 2, 6)},
        {"v216", yuv, {{2, 8}}, words(2, 0, 4)},
        {"v210", yuv, {{6, 16}}, {{0, 0, 4, 10, 10}, {0, 0, 4, 0, 10}, {0, 0, 4, 20, 10}}},
        {"Y32F", yuv, {{1, 16}}, floats(8, 4, 0)},

        {"GRAY", yuv, {{1, 1}}, {{}}},
        {" Y10", yuv, {{1, 2}}, {{0, 0, 2, 0, 10}}},
        {" Y16", yuv, {{1, 2}}, {{0, 0, 2, 0, 16}}},
        {"NV12", yuv, {{1, 1}, {2, 2, 2}}, {{}, {1, 0}, {1, 1}}},
        {"NV21", yuv, {{1, 1}, {2, 2, 2}}, {{}, {1, 1}, {1, 0}}},
        {"NV24", yuv, {{1, 1}, {1, 2}}, {{}, {1, 0}, {1, 1}}},
        {"YUV9", yuv, {{1, 1}, {4, 1, 4}, {4, 1, 4}}, three_planes(8, 1, 2)},
        {"YVU9", yuv, {{1, 1}, {4, 1, 4}, {4, 1, 4}}, three_planes(8, 2, 1)},
        {"I422", yuv, {{1, 1}, {2, 1}, {2, 1}}, three_planes(8, 1, 2)},
        {"YV16", yuv, {{1, 1}, {2, 1}, {2, 1}}, three_planes(8, 2, 1)},
        {"I444", yuv, {{}, {}, {}}, three_planes(8, 1, 2)},
        {"YV24", yuv, {{}, {}, {}}, three_planes(8, 2, 1)},

        {"BGRA", rgb, {{1, 4}}, bytes(2, 1, 0)},
        {"R32C", rgb, {{1, 4}}, bytes(2, 1, 0)},
        {"ARGB", rgb, {{1, 4}}, bytes(1, 2, 3)},
        {"argb", rgb, {{1, 4}}, bytes(1, 2, 3)},
        {"RGBA", rgb, {{1, 4}}, bytes(0, 1, 2)},
        {"BGR4", rgb, {{1, 4}}, bytes(2, 1, 0)},
        {"BGR3", rgb, {{1, 3}}, bytes(2, 1, 0)},
        {"R24C", rgb, {{1, 3}}, bytes(2, 1, 0)},
        {"R555", rgb, {{1, 2}}, {{0, 0, 2, 10, 5}, {0, 0, 2, 5, 5}, {0, 0, 2, 0, 5}}},
        {"R565", rgb, {{1, 2}}, {{0, 0, 2, 11, 5}, {0, 0, 2, 5, 6}, {0, 0, 2, 0, 5}}},
        {"b64a", rgb, {{1, 8}}, words(4, 2, 0)},
        {"B32F", rgb, {{1, 16}}, floats(8, 4, 0)},
        {"rgb24", rgb, {{1, 3}}, bytes(0, 1, 2)},
        {"rgb30le", rgb, {{1, 4}}, {{0, 0, 4, 2, 10}, {0, 0, 4, 12, 10}, {0, 0, 4, 22, 10}}},
        {"bgr30le", rgb, {{1, 4}}, {{0, 0, 4, 22, 10}, {0, 0, 4, 12, 10}, {0, 0, 4, 2, 10}}},
        {"rgb30be",
         rgb,
         {{1, 4}},
         {{0, 0, 4, 2, 10, true}, {0, 0, 4, 12, 10, true}, {0, 0, 4, 22, 10, true}}},
        {"argb64be", rgb, {{1, 8}}, {{0, 2, 2, 0, 16, true}, {0, 4, 2, 0, 16, true}, {0, 6, 2, 0, 16, true}}},
        {"R30P", rgb, {{1, 2}, {1, 2}, {1, 2}}, three_planes(10, 1, 2)},
        {"R36P", rgb, {{1, 2}, {1, 2}, {1, 2}}, three_planes(12, 1, 2)},
        {"R42P", rgb, {{1, 2}, {1, 2}, {1, 2}}, three_planes(14, 1, 2)},
        {"R48P", rgb, {{1, 2}, {1, 2}, {1, 2}}, three_planes(16, 1, 2)},

        {"XYZ\x08", xyz, {{1, 3}}, bytes(0, 1, 2)},
        {"XYZ\x0C", xyz, {{1, 6}}, {{0, 0, 2, 0, 12}, {0, 2, 2, 0, 12}, {0, 4, 2, 0, 12}}},
        {"PXY\x08", xyz, {{}, {}, {}}, three_planes(8, 1, 2)},
        {"PXY\x0C", xyz, {{1, 2}, {1, 2}, {1, 2}}, three_planes(12, 1, 2)},
    };
    for (const char* name : {"I420", "IYUV", "IMC3", "IMC4"})
        formats.push_back({name, yuv, {{1, 1}, {2, 1, 2}, {2, 1, 2}}, three_planes(8, 1, 2)});
    for (const char* name : {"YV12", "IMC1", "IMC2"})
        formats.push_back({name, yuv, {{1, 1}, {2, 1, 2}, {2, 1, 2}}, three_planes(8, 2, 1)});
    for (const char* name : {"P010", "P016", "P210", "P216"}) {
        const int rows = name[1] == '0' ? 2 : 1;
        formats.push_back(
            {name, yuv, {{1, 2}, {2, 4, rows}}, {{0, 0, 2, 0, 16}, {1, 0, 2, 0, 16}, {1, 2, 2, 0, 16}}});
    }
    // X: Y, Cb, Cr; W: Y, Cr, Cb. Then the chroma format, and the bits of a sample.
    for (const char* bits : {"09", "10", "11", "12", "14", "16"})
        for (const char chroma : {'0', '2', '4'}) {
            const plane_size size{chroma == '4' ? 1 : 2, 2, chroma == '0' ? 2 : 1};
            const std::string name = chroma + std::string(bits);
            formats.push_back({"X" + name, yuv, {{1, 2}, size, size}, three_planes(std::stoi(bits), 1, 2)});
            formats.push_back({"W" + name, yuv, {{1, 2}, size, size}, three_planes(std::stoi(bits), 2, 1)});
        }
    return formats;
}

} // namespace hevc::convert
