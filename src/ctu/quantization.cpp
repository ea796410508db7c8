#include "ctu/entropy.hpp"
#include "platform/bitstream_error.hpp"

namespace dec_hevc_core {

// 8.6.1: qp_ becomes qPY_PRED. Neighbours count only inside the CTB.
void entropy_c::begin_quantization_group(int x, int y) {
    const auto qp_at = [this](int beside_x, int beside_y) {
        if (beside_x < 0 || beside_y < 0) return qp_;
        return int{ctu_->data.blocks[block_index(*sps_, beside_x, beside_y)].qp};
    };
    qp_ = (qp_at(x - 1, y) + qp_at(x, y - 1) + 1) >> 1;
    qp_delta_coded_ = false;
}

// 7.3.8.14
void entropy_c::decode_cu_qp_delta() {
    int64_t delta = 0;
    while (delta < 5 && cabac.decode_decision(context::cu_qp_delta_abs + (delta != 0))) ++delta;
    if (delta == 5) delta += cabac.decode_exp_golomb(0);
    if (delta && cabac.decode_bypass()) delta = -delta;

    // Some encoders write the plain difference, outside of the range that H.265 allows.
    const int offset = sps_->QpBdOffsetY;
    const int64_t lifted = qp_ + delta + 52 + 2 * offset;
    if (lifted < 0) throw_bitstream_error();
    qp_ = int(lifted % (52 + offset)) - offset;
    qp_delta_coded_ = true;
}

} // namespace dec_hevc_core
