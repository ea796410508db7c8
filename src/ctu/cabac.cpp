#include "ctu/cabac.hpp"

#include "platform/bitstream_error.hpp"

#include <algorithm>
#include <initializer_list>

namespace dec_hevc_core {

namespace {

struct initial_values {
    uint8_t first;                          // context variable
    std::initializer_list<uint8_t> b, p, i; // initValue by slice type
};

// Tables 9-5 to 9-37. Without a value, 154: the middle state at every QP.
constexpr initial_values elements[] = {
    {context::split_cu_flag, {107, 139, 126}, {107, 139, 126}, {139, 141, 157}},
    {context::cu_skip_flag, {197, 185, 201}, {197, 185, 201}, {}},
    {context::pred_mode_flag, {134}, {149}, {}},
    {context::part_mode, {154, 139}, {154, 139}, {184}},
    {context::prev_intra_luma_pred_flag, {183}, {154}, {184}},
    {context::intra_chroma_pred_mode, {152}, {152}, {63}},
    {context::split_transform_flag, {224, 167, 122}, {124, 138, 94}, {153, 138, 138}},
    {context::cbf_luma, {153, 111}, {153, 111}, {111, 141}},
    {context::cbf_chroma, {149, 92, 167}, {149, 107, 167}, {94, 138, 182}},
    {context::rqt_root_cbf, {79}, {79}, {}},
    {context::transform_skip_flag, {139, 139}, {139, 139}, {139, 139}},
    {context::last_sig_coeff_x_prefix,
     {125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93},
     {125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108},
     {110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63}},
    {context::last_sig_coeff_y_prefix,
     {125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93},
     {125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108},
     {110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63}},
    {context::coded_sub_block_flag, {121, 140, 61, 154}, {121, 140, 61, 154}, {91, 171, 134, 141}},
    {context::sig_coeff_flag,
     {170, 154, 139, 153, 139, 123, 123, 63,  124, 166, 183, 140, 136, 153,
      154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
      153, 138, 138, 122, 121, 122, 121, 167, 151, 183, 140, 151, 183, 140},
     {155, 154, 139, 153, 139, 123, 123, 63,  153, 166, 183, 140, 136, 153,
      154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
      153, 123, 123, 107, 121, 107, 121, 167, 151, 183, 140, 151, 183, 140},
     {111, 111, 125, 110, 110, 94,  124, 108, 124, 107, 125, 141, 179, 153,
      125, 107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125, 140,
      139, 182, 182, 152, 136, 152, 136, 153, 136, 139, 111, 136, 139, 111}},
    {context::coeff_abs_level_greater1_flag,
     {154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136,
      153, 121, 136, 122, 169, 208, 166, 167, 154, 152, 167, 182},
     {154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136,
      153, 121, 136, 137, 169, 194, 166, 167, 154, 167, 137, 182},
     {140, 92,  137, 138, 140, 152, 138, 139, 153, 74,  149, 92,
      139, 107, 122, 152, 140, 179, 166, 182, 140, 227, 122, 197}},
    {context::coeff_abs_level_greater2_flag,
     {107, 167, 91, 107, 107, 167},
     {107, 167, 91, 122, 107, 167},
     {138, 153, 136, 167, 152, 152}},
    {context::sao_merge_flag, {153}, {153}, {153}},
    {context::sao_type_idx, {160}, {185}, {200}},
    {context::merge_flag, {154}, {110}, {}},
    {context::merge_idx, {137}, {122}, {}},
    {context::inter_pred_idc, {95, 79, 63, 31, 31}, {95, 79, 63, 31, 31}, {}},
    {context::abs_mvd_greater0_flag, {169}, {140}, {}},
    {context::abs_mvd_greater1_flag, {198}, {198}, {}},
    {context::ref_idx, {153, 153}, {153, 153}, {}},
    {context::mvp_flag, {168}, {168}, {}},
};

constexpr std::array<context_bytes, 3> init_values = [] {
    std::array<context_bytes, 3> table{};
    for (context_bytes& row : table) row.fill(154);
    for (const initial_values& e : elements) {
        std::copy(e.b.begin(), e.b.end(), table[0].begin() + e.first);
        std::copy(e.p.begin(), e.p.end(), table[1].begin() + e.first);
        std::copy(e.i.begin(), e.i.end(), table[2].begin() + e.first);
    }
    return table;
}();

} // namespace

void cabac_decoder::init_contexts(unsigned init_type, int slice_qp) {
    const int qp = std::clamp(slice_qp, 0, 51);
    for (unsigned k = 0; k < context::count; ++k) {
        const int value = init_values[init_type][k];
        const int slope = (value >> 4) * 5 - 45, offset = ((value & 15) << 3) - 16;
        const int state = std::clamp((slope * qp >> 4) + offset, 1, 126);
        contexts[k] = uint8_t(state >= 64 ? 2 * (state - 64) + 1 : 2 * (63 - state));
    }
}

// 9.3.3.3
uint32_t cabac_decoder::decode_exp_golomb(unsigned order) {
    uint32_t value = 0;
    for (; decode_bypass(); ++order) {
        if (order == 31) throw_bitstream_error();
        value += 1u << order;
    }
    if (order > window) {
        value += decode_bypass_bins(int(order) - window) << window;
        order = window;
    }
    return value + decode_bypass_bins(int(order));
}

} // namespace dec_hevc_core
