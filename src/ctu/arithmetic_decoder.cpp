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

uint32_t arithmetic_decoder::last_word(const uint8_t* next, const uint8_t* end) {
    uint32_t word = 0;
    if (next != end) std::memcpy(&word, next, size_t(end - next));
    return word;
}

} // namespace dec_hevc_core
