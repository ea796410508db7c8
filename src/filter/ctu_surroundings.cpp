#include "filter/ctu_surroundings.hpp"

#include <algorithm>

namespace hevc::decoder::Filter {

ctu_surroundings look_around(const filter_picture& p, uint32_t address) {
    ctu_surroundings s;
    const uint32_t a = address, w = p.columns;
    s.address = a;
    s.column = int(a % w);
    s.row = int(a / w);
    s.has_left = s.column > 0 && !p.apart(a, a - 1);
    s.has_above = s.row > 0 && !p.apart(a, a - w);
    s.right_end = s.column == p.columns - 1 || p.apart(a, a + 1);
    s.bottom_end = s.row == p.rows - 1 || p.apart(a, a + w);

    s.ctu[own_ctu] = a;
    s.ctu[left_ctu] = s.has_left ? a - 1 : a;
    s.ctu[above_ctu] = s.has_above ? a - w : a;
    s.ctu[above_left_ctu] = s.has_left && s.has_above ? a - w - 1 : a;
    s.foreign_left = p.foreign(a, s.ctu[left_ctu]);
    s.foreign_above = p.foreign(a, s.ctu[above_ctu]);
    s.foreign_above_left = p.foreign(a, s.ctu[above_left_ctu]);
    bool one_slice = true, across = true;
    for (unsigned k = 0; k < 4; ++k) {
        s.data[k] = p.record(s.ctu[k]);
        const unsigned slice = p.several_slices ? p.slice_of[s.ctu[k]] : 0;
        s.slice[k] = p.slices + slice;
        one_slice = one_slice && s.slice[k] == s.slice[0];
        across = across && s.slice[k]->across;
    }
    s.undivided = one_slice || across;
    return s;
}

walk_range::walk_range(const ctu_surroundings& around, int blocks, const picture_plane& plane)
    : first_column(!around.has_left), first_row(!around.has_above) {
    const auto last = [&](int size, int ctu, bool end) {
        return end ? std::min(blocks, (size + 7) / 8 - ctu * blocks) : blocks - 1;
    };
    last_column = last(plane.width, around.column, around.right_end);
    last_row = last(plane.height, around.row, around.bottom_end);
}

} // namespace hevc::decoder::Filter
