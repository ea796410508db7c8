#include "core/nal_collector.hpp"

#include <algorithm>

namespace dec_hevc_core {

size_t nal_collector_t::collect(std::span<const uint8_t> bytes) {
    // `kept` bytes are in the buffer or need no place there.
    size_t at = 0, kept = 0;
    const auto keep_until = [&](size_t end) {
        if (in_unit_) append(bytes.subspan(kept, end - kept));
        kept = end;
    };

    while (at < bytes.size()) {
        if (zeros_ == 0) {
            // Nothing can happen before the next zero byte.
            const void* zero = std::memchr(bytes.data() + at, 0, bytes.size() - at);
            if (!zero) break;
            at = static_cast<const uint8_t*>(zero) - bytes.data() + 1;
            zeros_ = 1;
            continue;
        }
        const uint8_t byte = bytes[at++];
        if (byte == 0) {
            zeros_ = 2;
        } else if (zeros_ < 2 || (byte != 1 && byte != 3)) {
            zeros_ = 0;
        } else if (byte == 3) {
            keep_until(at - 1);
            kept = at;
            zeros_ = 0;
            if (in_unit_) dropped_.push_back(static_cast<uint32_t>(size_ + dropped_.size()));
        } else {
            keep_until(at - 1);
            kept = at;
            zeros_ = 0;
            if (in_unit_) {
                finish_unit();
                return at;
            }
            in_unit_ = true;
        }
    }
    keep_until(bytes.size());
    return bytes.size();
}

void nal_collector_t::end_stream() {
    if (in_unit_) finish_unit();
    zeros_ = 0;
}

void nal_collector_t::finish_unit() {
    // trailing_zero_8bits, the zero_byte and the zeros of the start code; a unit never ends in a zero byte.
    while (size_ && buffer_[size_ - 1] == 0) --size_;
    complete_ = true;
}

void nal_collector_t::next_unit() {
    size_ = 0;
    dropped_.clear();
    complete_ = false;
}

void nal_collector_t::clear() {
    next_unit();
    zeros_ = 0;
    in_unit_ = false;
}

void nal_collector_t::append(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return;
    if (size_ + bytes.size() > buffer_.capacity()) {
        constexpr size_t step = 262144;
        const size_t wanted = std::max(size_ + bytes.size(), buffer_.capacity() * 2);
        buffer_.reserve((wanted + step - 1) / step * step);
    }
    std::memcpy(buffer_.data() + size_, bytes.data(), bytes.size());
    size_ += bytes.size();
}

} // namespace dec_hevc_core
