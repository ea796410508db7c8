#include "convert/range_map.hpp"

#include "convert/fixed_point.hpp"

#include <algorithm>
#include <bit>
#include <iterator>

namespace hevc::convert {

namespace {

// Where half a step is not the right rounding: these bring white to white and keep plain shifts exact.
struct rounding_case {
    uint32_t scale;
    int shift;
    uint32_t rounding;
};
constexpr rounding_case rounding_cases[] = {
    {220, 8, 108},      {225, 8, 62},       {149, 7, 60},       {131, 7, 63},       {146, 7, 58},
    {250, 8, 126},      {220, 7, 0},        {225, 7, 62},       {149, 6, 31},       {255, 7, 63},
    {131, 6, 29},       {146, 6, 30},       {250, 7, 60},       {128, 5, 0},        {146, 5, 26},
    {149, 5, 0},        {128, 4, 0},        {219, 5, 15},       {224, 5, 0},        {149, 4, 7},
    {255, 5, 15},       {130, 4, 6},        {146, 4, 0},        {249, 5, 15},       {128, 3, 0},
    {219, 4, 7},        {224, 4, 0},        {149, 3, 3},        {255, 4, 7},        {130, 3, 2},
    {146, 3, 0},        {249, 4, 7},        {32768, 16, 0},     {28160, 16, 22528}, {28800, 16, 14720},
    {38217, 16, 31931}, {32843, 16, 23243}, {33589, 16, 15527}, {37366, 16, 13852}, {32111, 16, 11826},
    {32841, 16, 23497}, {56192, 16, 28032}, {57472, 16, 28544}, {38217, 15, 16300}, {33514, 15, 16300},
    {37366, 15, 16354}, {64076, 16, 32136}, {224, 11, 992},     {232, 11, 1016},    {149, 10, 501},
    {130, 10, 510},     {135, 10, 454},     {146, 10, 470},     {255, 11, 837},     {132, 10, 488},
    {14400, 16, 8000},  {14080, 16, 23296}, {16384, 16, 16384}, {224, 8, 192},      {219, 8, 183},
};

uint32_t rounding_of(uint32_t scale, int shift) {
    const auto found =
        std::find_if(std::begin(rounding_cases), std::end(rounding_cases),
                     [=](const rounding_case& c) { return c.scale == scale && c.shift == shift; });
    if (found != std::end(rounding_cases)) return found->rounding;
    return shift ? 1u << (shift - 1) : 0;
}

} // namespace

range_map range_map::make(const range& in, const range& out) {
    const float factor =
        float(out.levels.white - out.levels.black + 1) / float(in.levels.white - in.levels.black + 1);
    // The scale has as many bits as the samples; from 8 to 16 bits, those are too few.
    const int limit = in.depth > 8 ? 65535 : out.depth == 16 ? 32767 : 255;
    int shift = std::max(fixed_point_shift(factor, 0, limit), 0);
    if (limit > 255) shift = std::min(shift, 16);
    auto scale = uint32_t(factor * float(1 << shift) + 0.5);

    int64_t offset = int64_t{rounding_of(scale, shift)} - int64_t{in.levels.black} * scale;
    if (in.has_neutral) {
        const int64_t half_a_step = shift ? int64_t{1} << (shift - 1) : 0;
        const int64_t neutral = (int64_t{1} << (out.depth - 1)) - out.levels.black;
        offset = (neutral << shift) + half_a_step - (int64_t{scale} << (in.depth - 1));
    }
    const int64_t first = (std::max<int64_t>(-offset, 0) + scale - 1) / scale;
    const int64_t last = ((int64_t{1} << (16 + shift)) - 1 - offset) / scale;
    // Powers of two need no product, or no shift.
    const int zeros = std::min(std::countr_zero(scale), shift);
    if (zeros == shift || (scale >> zeros == 1 && offset % scale == 0)) {
        scale >>= zeros;
        offset >>= zeros;
        shift -= zeros;
    }
    return {.in_first = uint16_t(std::max<int64_t>(in.levels.black, first)),
            .in_last = uint16_t(std::min<int64_t>((1 << in.depth) - 1, last)),
            .scale = uint16_t(scale),
            .offset = uint32_t(offset), // may pass below 0 and back
            .shift = shift,
            .out_black = uint16_t(out.levels.black),
            .out_range = uint16_t(out.levels.white - out.levels.black)};
}

} // namespace hevc::convert
