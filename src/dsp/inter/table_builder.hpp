#pragma once

#include "dsp/inter/inter_tables.hpp"

#include <cstddef>
#include <type_traits>
#include <utility>

// Lays a family of kernels out in the tables. A family is written once for all widths and depths:
//
//   struct family {
//       static constexpr bool filters(int depth, filter_case way); // which slots it fills, the others stay
//       null static constexpr bool combines(int depth); template <class Sample, int Taps, inter_output
//       Output, filter_case Way> static void filter(void* dst, const void* src, int height, ptrdiff_t stride,
//       const int16_t* coef_x,
//                          const int16_t* coef_y, const weight_params* weights, int width, int depth);
//       template <class Sample, bool Weighted>
//       static void combine(void* dst, const int16_t* list0, const int16_t* list1, int height, ptrdiff_t
//       stride,
//                           const weight_params* weights0, const weight_params* weights1, int width, int
//                           depth);
//   };
//
// A slot is a tiny function that adds its two constants, width and depth. Some 50 bodies serve 1,484 slots
// that way, as fast as one body for each, since a row's width is soon known to the branch predictor.

namespace dec_hevc_core {

enum class inter_output { samples, bi_stage1, weighted };

template <int Depth> using sample_of_depth = std::conditional_t<Depth == 8, uint8_t, uint16_t>;

template <class Family, int Depth, int Width, int Taps, inter_output Output, filter_case Way>
void filter_slot(void* dst, const void* src, uint8_t height, uint16_t stride, const int16_t* coef_x,
                 const int16_t* coef_y, const weight_params* weights) {
    Family::template filter<sample_of_depth<Depth>, Taps, Output, Way>(dst, src, height, stride, coef_x,
                                                                       coef_y, weights, Width, Depth);
}

template <class Family, int Depth, int Width, bool Weighted>
void combine_slot(void* dst, const int16_t* list0, const int16_t* list1, uint8_t height, uint16_t stride,
                  const weight_params* weights0, const weight_params* weights1) {
    Family::template combine<sample_of_depth<Depth>, Weighted>(dst, list0, list1, height, stride, weights0,
                                                               weights1, Width, Depth);
}

// Everything below runs in the compiler only.

template <class Family, int Depth, int Width, int Taps, inter_output Output, filter_case Way>
consteval inter_filter_kernel filter_or_null() {
    constexpr int taps = Way == filter_case::copy ? 0 : Taps; // luma and chroma share the copies
    if constexpr (Family::filters(Depth, Way))
        return filter_slot<Family, Depth, Width, taps, Output, Way>;
    else
        return nullptr;
}

template <class Family, int Taps, inter_output Output, size_t... Slot>
consteval inter_filter_table make_filter_table(std::index_sequence<Slot...>) {
    constexpr auto& widths = Taps == 8 ? luma_widths : chroma_widths;
    inter_filter_table table{};
    ((table[Slot / 32][Slot / 4 % 8][Slot % 4] =
          filter_or_null<Family, 8 + Slot / 32, widths[Slot / 4 % 8], Taps, Output, filter_case(Slot % 4)>()),
     ...);
    return table;
}

template <class Family, int Depth, int Width, bool Weighted>
consteval inter_combine_kernel combine_or_null() {
    if constexpr (Family::combines(Depth))
        return combine_slot<Family, Depth, Width, Weighted>;
    else
        return nullptr;
}

template <class Family, bool Weighted, size_t... Slot>
consteval inter_combine_table make_combine_table(std::index_sequence<Slot...>) {
    inter_combine_table table{};
    ((table[Slot / 10][Slot % 10] =
          combine_or_null<Family, 8 + Slot / 10, combine_widths[Slot % 10], Weighted>()),
     ...);
    return table;
}

template <class Family> consteval inter_kernel_tables make_inter_tables() {
    constexpr std::make_index_sequence<bit_depths * 8 * 4> filters;
    constexpr std::make_index_sequence<bit_depths * 10> combines;
    return {
        make_filter_table<Family, 8, inter_output::samples>(filters),
        make_filter_table<Family, 8, inter_output::bi_stage1>(filters),
        make_filter_table<Family, 8, inter_output::weighted>(filters),
        make_filter_table<Family, 4, inter_output::samples>(filters),
        make_filter_table<Family, 4, inter_output::bi_stage1>(filters),
        make_filter_table<Family, 4, inter_output::weighted>(filters),
        make_combine_table<Family, false>(combines),
        make_combine_table<Family, true>(combines),
    };
}

} // namespace dec_hevc_core
