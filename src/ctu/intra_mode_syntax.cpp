#include "ctu/entropy.hpp"
#include "dsp/intra/intra_modes.hpp"
#include "syntax/scan_order.hpp"

#include <algorithm>
#include <array>

namespace dec_hevc_core {

namespace {

// How the levels of small blocks are scanned: across the direction of their prediction (7.4.9.11).
unsigned scan_of(unsigned mode) {
    const auto is_near = [mode](unsigned other) { return mode + 4 >= other && mode <= other + 4; };
    if (is_near(intra_vertical)) return scan_horizontal;
    return is_near(intra_horizontal) ? scan_vertical : scan_diagonal;
}

// 8.4.2, candModeList
std::array<unsigned, 3> likely_modes(unsigned a, unsigned b) {
    if (a != b) {
        if (a != intra_planar && b != intra_planar) return {a, b, intra_planar};
        return {a, b, a == intra_dc || b == intra_dc ? intra_vertical : intra_dc};
    }
    if (a <= intra_dc) return {intra_planar, intra_dc, intra_vertical};
    return {a, 2 + (a + 29) % 32, 2 + (a - 2 + 1) % 32};
}

} // namespace

// What the place counts as when it predicts the mode of a block beside it.
unsigned entropy_c::intra_mode_at(int x, int y) const {
    if (y < 0) return intra_dc; // modes of the CTB row above are not kept
    const cu_record* unit = unit_at(x, y);
    if (!unit || (unit->flags & (cu_record::intra | cu_record::pcm)) != cu_record::intra) return intra_dc;
    const int half = sps_->MinCbLog2SizeY - 1;
    return unit->luma_mode[(y >> half & 1) * 2 + (x >> half & 1)];
}

void entropy_c::decode_intra_modes(coding_unit& cu) {
    const unsigned count = cu.record.part_mode() == part_NxN ? 4 : 1;
    uint8_t* const modes = cu.record.luma_mode;
    bool predicted[4];
    for (unsigned k = 0; k < count; ++k)
        predicted[k] = cabac.decode_decision(context::prev_intra_luma_pred_flag);

    const int half = 1 << cu.log2_size >> 1;
    for (unsigned k = 0; k < count; ++k) {
        const int x = cu.x + (k & 1 ? half : 0), y = cu.y + (k & 2 ? half : 0);
        const unsigned left = k & 1 ? modes[k - 1] : intra_mode_at(x - 1, y);
        const unsigned above = k & 2 ? modes[k - 2] : intra_mode_at(x, y - 1);
        auto likely = likely_modes(left, above);
        if (predicted[k]) {
            const unsigned mpm_idx = !cabac.decode_bypass() ? 0 : cabac.decode_bypass() ? 2 : 1;
            modes[k] = uint8_t(likely[mpm_idx]);
        } else {
            unsigned mode = cabac.decode_bypass_bins(5); // rem_intra_luma_pred_mode
            std::sort(likely.begin(), likely.end());
            for (const unsigned candidate : likely) mode += mode >= candidate;
            modes[k] = uint8_t(mode);
        }
    }
    if (count == 1) std::fill_n(modes + 1, 3, modes[0]);

    unsigned chroma = modes[0]; // 8.4.3
    if (cabac.decode_decision(context::intra_chroma_pred_mode)) {
        static constexpr uint8_t choices[4] = {intra_planar, intra_vertical, intra_horizontal, intra_dc};
        chroma = choices[cabac.decode_bypass_bins(2)];
        if (chroma == modes[0]) chroma = intra_from_above_right;
    }
    cu.record.chroma_mode = uint8_t(chroma);

    for (unsigned k = 0; k < 4; ++k)
        cu.record.flags |= scan_of(modes[k]) << (cu_record::luma_scan_shift + 2 * k);
    cu.record.flags |= scan_of(chroma) << cu_record::chroma_scan_shift;
}

} // namespace dec_hevc_core
