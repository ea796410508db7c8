#include "dsp/inter/inter_predict.hpp"

#include "dsp/inter/filter_coefficients.hpp"
#include "dsp/inter/inter_tables.hpp"

#include <cassert>

namespace dec_hevc_core {

namespace {

template <size_t Count> constexpr auto make_places(const std::array<uint8_t, Count>& widths) {
    std::array<uint8_t, 33> places{};
    for (size_t i = 0; i < Count; ++i) places[widths[i] / 2] = uint8_t(i);
    return places;
}

// The place of a width in its list, by half the width.
constexpr auto luma_place = make_places(luma_widths);
constexpr auto chroma_place = make_places(chroma_widths);
constexpr auto combine_place = make_places(combine_widths);

struct luma {
    static constexpr int fraction_bits = 2;
    static constexpr auto& coefficients = luma_filter_coefficients;
    static constexpr auto& place = luma_place;
    static constexpr auto uni = &inter_kernel_tables::inter_luma_uni_table;
    static constexpr auto bi_stage1 = &inter_kernel_tables::inter_luma_bi_stage1_table;
    static constexpr auto uni_weighted = &inter_kernel_tables::inter_luma_uni_weighted_table;
};

struct chroma {
    static constexpr int fraction_bits = 3;
    static constexpr auto& coefficients = chroma_filter_coefficients;
    static constexpr auto& place = chroma_place;
    static constexpr auto uni = &inter_kernel_tables::inter_chroma_uni_table;
    static constexpr auto bi_stage1 = &inter_kernel_tables::inter_chroma_bi_stage1_table;
    static constexpr auto uni_weighted = &inter_kernel_tables::inter_chroma_uni_weighted_table;
};

// Where a reference shows the block, without the fractions of its vector.
template <class Component> const void* source_of(const inter_reference& reference, const inter_block& block) {
    const ptrdiff_t column = block.x + (reference.mv_x >> Component::fraction_bits);
    const ptrdiff_t row = block.y + (reference.mv_y >> Component::fraction_bits);
    const ptrdiff_t sample_size = block.bit_depth == 8 ? 1 : 2;
    return static_cast<const uint8_t*>(reference.plane) + (row * block.stride + column) * sample_size;
}

template <class Component> constexpr int fraction_mask = (1 << Component::fraction_bits) - 1;

template <class Component>
void predict_from(const inter_reference& reference, const inter_block& block,
                  inter_filter_table inter_kernel_tables::*table, void* dst) {
    const int fraction_x = reference.mv_x & fraction_mask<Component>,
              fraction_y = reference.mv_y & fraction_mask<Component>;
    const int way = 2 * (fraction_x != 0) + (fraction_y != 0); // a filter_case
    const auto kernel = (inter_kernels.*table)[block.bit_depth - 8][Component::place[block.width / 2]][way];
    kernel(dst, source_of<Component>(reference, block), uint8_t(block.height), block.stride,
           Component::coefficients[fraction_x], Component::coefficients[fraction_y], reference.weights);
}

bool same_prediction(const inter_reference& a, const inter_reference& b) {
    return a.plane == b.plane && a.mv_x == b.mv_x && a.mv_y == b.mv_y;
}

template <class Component> void predict(const inter_block& block, std::span<const inter_reference> lists) {
    assert(lists.size() == 1 || lists.size() == 2);
    const bool weighted = lists[0].weights != nullptr;

    // The mean of two equal predictions is the single one, except at 14 bits, where the two round
    // differently.
    if (lists.size() == 1 || (!weighted && block.bit_depth < 14 && same_prediction(lists[0], lists[1]))) {
        const auto table = weighted ? Component::uni_weighted : Component::uni;
        predict_from<Component>(lists[0], block, table, block.dst);
        return;
    }

    const int place = combine_place[block.width / 2];
    const int fractions = lists[0].mv_x | lists[0].mv_y | lists[1].mv_x | lists[1].mv_y;
    if (!weighted && !(fractions & fraction_mask<Component>)) {
        inter_kernels.inter_bi_copy_table[block.bit_depth - 8][place](
            block.dst, source_of<Component>(lists[0], block), source_of<Component>(lists[1], block),
            uint8_t(block.height), block.stride);
        return;
    }

    bi_pred_buffer prediction[2];
    for (int list = 0; list < 2; ++list)
        predict_from<Component>(lists[list], block, Component::bi_stage1, prediction[list].values);

    const auto& table =
        weighted ? inter_kernels.inter_bi_weighted_table : inter_kernels.inter_bi_average_table;
    const auto kernel = table[block.bit_depth - 8][place];
    kernel(block.dst, prediction[0].values, prediction[1].values, uint8_t(block.height), block.stride,
           lists[0].weights, lists[1].weights);
}

} // namespace

void inter_predict_luma(const inter_block& block, std::span<const inter_reference> lists) {
    predict<luma>(block, lists);
}

void inter_predict_chroma(const inter_block& block, std::span<const inter_reference> lists) {
    predict<chroma>(block, lists);
}

} // namespace dec_hevc_core
