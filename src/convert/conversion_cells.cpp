#include "convert/cell_lists.hpp"

#include <algorithm>

const conversion_cell* find_conversion(cell_end from, int depth, cell_end to) {
    for (const auto& cells : {rgb_cells(), yuv_cells(), colour_cells(), xyz_cells()}) {
        const auto found = std::find_if(cells.begin(), cells.end(), [&](const conversion_cell& cell) {
            return cell.from == from && cell.to == to && (cell.bits > 8) == (depth > 8);
        });
        if (found != cells.end()) return &*found;
    }
    return nullptr;
}
