#include "ctu/arithmetic_decoder.hpp"

#include "platform/bitstream_error.hpp"

namespace dec_hevc_core {

void arithmetic_decoder::start(std::span<const uint8_t> data) {
    next_ = data.data();
    end_ = data.data() + data.size();
    padding_ = 0;
    offset_ = 0;
    ahead_ = -9;
    range_ = 510;
    refill();
    // Everything after relies on an offset below the range.
    if (offset_ >= uint64_t{range_} << ahead_) throw_bitstream_error();
}

void arithmetic_decoder::refill_at_end() {
    while (ahead_ < window) {
        unsigned byte = 0;
        if (next_ != end_)
            byte = *next_++;
        else
            ++padding_;
        offset_ = offset_ << 8 | byte;
        ahead_ += 8;
    }
}

} // namespace dec_hevc_core
