#include "core/parameter_set_syntax.hpp"
#include "core/scan_order.hpp"

#include <algorithm>
#include <array>
#include <cstring>

namespace dec_hevc_core {

namespace {

// Raster positions in up-right diagonal order.
template <unsigned Side> constexpr scan_places<Side> diagonal_scan() {
    scan_places<Side> scan = make_scan<Side>(scan_diagonal);
    for (uint8_t& place : scan) place = uint8_t((place >> 3) * Side + (place & 7));
    return scan;
}

constexpr auto scan_4x4 = diagonal_scan<4>();
constexpr auto scan_8x8 = diagonal_scan<8>();

using coefficients = std::array<uint8_t, 64>;

constexpr coefficients in_raster_order(const coefficients& diagonal) {
    coefficients raster{};
    for (size_t i = 0; i < raster.size(); ++i) raster[scan_8x8[i]] = diagonal[i];
    return raster;
}

// Table 7-6
constexpr coefficients intra_default =
    in_raster_order({16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 16, 17, 16, 17, 18, 17, 18, 18, 17, 18, 21,
                     19, 20, 21, 20, 19, 21, 24, 22, 22, 24, 24, 22, 22, 24, 25, 25, 27, 30, 27, 25, 25, 29,
                     31, 35, 35, 31, 29, 36, 41, 44, 41, 36, 47, 54, 54, 47, 65, 70, 65, 88, 88, 115});
constexpr coefficients inter_default =
    in_raster_order({16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 17, 17, 17, 17, 18, 18, 18, 18, 18, 18, 20,
                     20, 20, 20, 20, 20, 20, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 28,
                     28, 28, 28, 28, 28, 33, 33, 33, 33, 33, 41, 41, 41, 41, 54, 54, 54, 71, 71, 91});

constexpr unsigned matrix_count(unsigned size_id) { return size_id == 3 ? 2 : 6; }

void set_default_list(scaling_list_t& lists, unsigned size_id, unsigned matrix_id) {
    uint8_t* const list = lists.list[size_id][matrix_id];
    lists.dc[size_id][matrix_id] = 16;
    if (size_id == 0)
        std::fill_n(list, 16, uint8_t{16});
    else
        std::ranges::copy(matrix_id < matrix_count(size_id) / 2 ? intra_default : inter_default, list);
}

void parse_coefficients(scaling_list_t& lists, unsigned size_id, unsigned matrix_id, bit_reader& reader) {
    int32_t next = 8;
    if (size_id > 1) {
        next = reader.read_se(-7, 247) + 8; // scaling_list_dc_coef_minus8
        lists.dc[size_id][matrix_id] = static_cast<uint8_t>(next);
    }
    const std::span<const uint8_t> scan = size_id ? std::span<const uint8_t>(scan_8x8) : scan_4x4;
    for (const uint8_t position : scan) {
        next += reader.read_se(-128, 127); // scaling_list_delta_coef
        lists.list[size_id][matrix_id][position] = static_cast<uint8_t>(next);
    }
}

} // namespace

void set_default_scaling_lists(scaling_list_t& lists) {
    std::memset(&lists.dc, 16, sizeof lists.dc);
    for (unsigned size_id = 0; size_id < 4; ++size_id)
        for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id)
            set_default_list(lists, size_id, matrix_id);
}

void parse_scaling_list_data(scaling_list_t& lists, bit_reader& reader) {
    std::memset(&lists.dc, 16, sizeof lists.dc);
    for (unsigned size_id = 0; size_id < 4; ++size_id)
        for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id) {
            if (reader.read_bit()) { // scaling_list_pred_mode_flag
                parse_coefficients(lists, size_id, matrix_id, reader);
            } else if (const uint32_t delta =
                           reader.read_ue(matrix_id)) { // scaling_list_pred_matrix_id_delta
                std::memcpy(lists.list[size_id][matrix_id], lists.list[size_id][matrix_id - delta], 64);
                lists.dc[size_id][matrix_id] = lists.dc[size_id][matrix_id - delta];
            } else {
                set_default_list(lists, size_id, matrix_id);
            }
        }
}

} // namespace dec_hevc_core
