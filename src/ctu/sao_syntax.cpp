#include "ctu/entropy.hpp"

#include <algorithm>

namespace dec_hevc_core {

// 7.3.8.3
void entropy_c::decode_sao_syntax() {
    sao_ctb_params& sao = *ctu_->data.sao;
    for (const sao_ctb_params* from : {ctu_->left.sao, ctu_->above.sao})
        if (from && cabac.decode_decision(context::sao_merge_flag)) {
            sao = *from;
            return;
        }

    sao = {};
    const auto decode_type = [this] {
        if (!cabac.decode_decision(context::sao_type_idx)) return sao_off;
        return cabac.decode_bypass() ? sao_edge : sao_band;
    };
    const auto decode_class = [this](sao_params& component) {
        if (component.type == sao_edge) component.edge_class = uint8_t(cabac.decode_bypass_bins(2));
    };
    auto& [luma, cb, cr] = sao.component;
    if (header_->slice_sao_luma_flag && (luma.type = decode_type())) {
        decode_sao_offsets(luma, sps_->BitDepthY);
        decode_class(luma);
    }
    if (header_->slice_sao_chroma_flag && (cb.type = cr.type = decode_type())) {
        decode_sao_offsets(cb, sps_->BitDepthC);
        decode_class(cb);
        cr.edge_class = cb.edge_class;
        decode_sao_offsets(cr, sps_->BitDepthC);
    }
}

void entropy_c::decode_sao_offsets(sao_params& sao, unsigned bit_depth) {
    const unsigned coded_depth = std::min(bit_depth, 10u);
    const int largest = (1 << (coded_depth - 5)) - 1;
    int offsets[4];
    for (int& offset : offsets)
        for (offset = 0; offset < largest && cabac.decode_bypass();) ++offset;

    if (sao.type == sao_band) {
        for (int& offset : offsets)
            if (offset && cabac.decode_bypass()) offset = -offset;
        sao.band_position = uint8_t(cabac.decode_bypass_bins(5));
    } else {
        offsets[2] = -offsets[2];
        offsets[3] = -offsets[3];
    }
    // The first edition of H.265 scales them by bit depth. Later ones, whose profiles use the reserved bits,
    // do not.
    const int scale = sps_->profile_reserved_bits ? 1 : 1 << (bit_depth - coded_depth);
    for (unsigned i = 0; i < 4; ++i) sao.offset[i + 1] = int16_t(offsets[i] * scale);
}

} // namespace dec_hevc_core
