#include "convert/range_map.hpp"

#include "convert/fixed_point.hpp"
#include "convert/sample_lane.hpp"
#include "convert/sse2_filters.hpp"

#include <algorithm>
#include <bit>
#include <iterator>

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

// Without a shift, 16 bits do for all numbers.
template <class In, class Out, bool Shifts>
void map_row(uint8_t* out, const uint8_t* in, int count, const range_map& given) {
    const range_map map = given; // a copy, which no store to the row can change
    const In* samples = reinterpret_cast<const In*>(in);
    const auto first = static_cast<In>(map.in_first), last = static_cast<In>(map.in_last);
    for (int i = 0; i < count; ++i) {
        const In sample = std::clamp(one_sample::load(samples + i), first, last);
        using number = std::conditional_t<Shifts, uint32_t, uint16_t>;
        const auto sum = static_cast<number>(number{sample} * map.scale + map.offset);
        const auto scaled = static_cast<uint16_t>(Shifts ? sum >> map.shift : sum);
        one_sample::store<Out>(out + i * sizeof(Out), std::min(scaled, map.out_range) + map.out_black);
    }
}

template <bool Shifts> range_map::row_function plain_row(int in_depth, int out_depth) {
    using u8 = uint8_t;
    using u16 = uint16_t;
    static constexpr range_map::row_function rows[2][2] = {
        {map_row<u8, u8, Shifts>, map_row<u8, u16, Shifts>},
        {map_row<u16, u8, Shifts>, map_row<u16, u16, Shifts>}};
    return rows[in_depth > 8][out_depth > 8];
}

template <class Out, bool Scales>
void map_row_sse2(uint8_t* out, const uint8_t* in, int count, const range_map& map) {
    const int done = sse2::map_range<Out, Scales>(out, in, count, map);
    map_row<uint16_t, Out, true>(out + done * sizeof(Out), in + done * sizeof(uint16_t), count - done, map);
}

} // namespace

range_map range_map::make(const range& in, const range& out) {
    const float factor = static_cast<float>(out.levels.white - out.levels.black + 1) /
                         static_cast<float>(in.levels.white - in.levels.black + 1);
    // The scale has as many bits as the samples; from 8 to 16 bits, those are too few.
    const int limit = in.depth > 8 ? 65535 : out.depth == 16 ? 32767 : 255;
    int shift = std::max(fixed_point_shift(factor, 0, limit), 0);
    if (limit > 255) shift = std::min(shift, 16);
    auto scale = static_cast<uint32_t>(factor * static_cast<float>(1 << shift) + 0.5);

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
    return {.in_first = static_cast<uint16_t>(std::max<int64_t>(in.levels.black, first)),
            .in_last = static_cast<uint16_t>(std::min<int64_t>((1 << in.depth) - 1, last)),
            .scale = static_cast<uint16_t>(scale),
            .offset = static_cast<uint32_t>(offset), // may pass below 0 and back
            .shift = shift,
            .out_black = static_cast<uint16_t>(out.levels.black),
            .out_range = static_cast<uint16_t>(out.levels.white - out.levels.black)};
}

range_map::row_function range_map::row(int in_depth, int out_depth, bool plain_rows) const {
    if (in_depth > 8 && !plain_rows) {
        if (shift == 16) return out_depth > 8 ? map_row_sse2<uint16_t, true> : map_row_sse2<uint8_t, true>;
        if (scale == 1) return out_depth > 8 ? map_row_sse2<uint16_t, false> : map_row_sse2<uint8_t, false>;
    }
    return shift ? plain_row<true>(in_depth, out_depth) : plain_row<false>(in_depth, out_depth);
}
