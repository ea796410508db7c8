// Lays a family of kernels out in the tables. A family is a struct of static function templates, `copy`,
// `filter`, `combine` and `mean`, written once for all widths and depths. Its `filters` (which counts copies
// in) and `combines` tell which slots it fills; the others stay null.
//
// A slot is a tiny function that adds its two constants, width and depth. Some 50 bodies serve 1,484 slots
// that way and are no slower than a body for each.
#pragma once

#include "dsp/inter/inter_tables.hpp"

namespace dec_hevc_core {

enum class inter_output { samples, bi_stage1, weighted };

template <class Family, int Depth, int Width, inter_output Output>
void copy_slot(void* dst, const void* src, uint8_t height, uint16_t stride, const int16_t*, const int16_t*,
               const weight_params* weights) {
    Family::template copy<sample_of<Depth>, Output>(dst, src, height, stride, weights, Width, Depth);
}

template <class Family, int Depth, int Width, int Taps, inter_output Output, filter_case Way>
void filter_slot(void* dst, const void* src, uint8_t height, uint16_t stride, const int16_t* coef_x,
                 const int16_t* coef_y, const weight_params* weights) {
    Family::template filter<sample_of<Depth>, Taps, Output, Way>(dst, src, height, stride, coef_x, coef_y,
                                                                 weights, Width, Depth);
}

template <class Family, int Depth, int Width, bool Weighted>
void combine_slot(void* dst, const int16_t* list0, const int16_t* list1, uint8_t height, uint16_t stride,
                  const weight_params* weights0, const weight_params* weights1) {
    Family::template combine<sample_of<Depth>, Weighted>(dst, list0, list1, height, stride, weights0,
                                                         weights1, Width, Depth);
}

template <class Family, int Depth, int Width>
void mean_slot(void* dst, const void* src0, const void* src1, uint8_t height, uint16_t stride) {
    Family::template mean<sample_of<Depth>>(dst, src0, src1, height, stride, Width);
}

template <class Family, int Taps, inter_output Output> consteval inter_filter_table make_filter_table() {
    return make_table<inter_filter_table>([](auto row, auto place, auto column) -> inter_filter_kernel {
        constexpr int depth = 8 + row, width = Taps == 8 ? luma_widths[place] : chroma_widths[place];
        constexpr auto way = filter_case(column());
        if constexpr (!Family::filters(depth, width, way))
            return nullptr;
        else if constexpr (way == filter_case::copy)
            return copy_slot<Family, depth, width, Output>; // the same for luma and chroma
        else
            return filter_slot<Family, depth, width, Taps, Output, way>;
    });
}

template <class Family, bool Weighted> consteval inter_combine_table make_combine_table() {
    return make_table<inter_combine_table>([](auto row, auto column) -> inter_combine_kernel {
        constexpr int depth = 8 + row, width = combine_widths[column];
        if constexpr (Family::combines(depth, width))
            return combine_slot<Family, depth, width, Weighted>;
        else
            return nullptr;
    });
}

template <class Family> consteval inter_mean_table make_mean_table() {
    return make_table<inter_mean_table>([](auto row, auto column) -> inter_mean_kernel {
        constexpr int depth = 8 + row, width = combine_widths[column];
        if constexpr (Family::combines(depth, width))
            return mean_slot<Family, depth, width>;
        else
            return nullptr;
    });
}

template <class Family> consteval inter_kernel_tables make_inter_tables() {
    return {
        make_filter_table<Family, 8, inter_output::samples>(),
        make_filter_table<Family, 8, inter_output::bi_stage1>(),
        make_filter_table<Family, 8, inter_output::weighted>(),
        make_filter_table<Family, 4, inter_output::samples>(),
        make_filter_table<Family, 4, inter_output::bi_stage1>(),
        make_filter_table<Family, 4, inter_output::weighted>(),
        make_combine_table<Family, false>(),
        make_combine_table<Family, true>(),
        make_mean_table<Family>(),
    };
}

} // namespace dec_hevc_core
