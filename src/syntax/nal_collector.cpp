#include "syntax/nal_collector.hpp"

#include "syntax/nal_unit_type.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

// The two bytes of a NAL unit header (7.3.1.2).
bool has_use_for(uint8_t first, uint8_t second) {
    const uint8_t type = first >> 1 & 0x3F, layer = (first & 1) << 5 | second >> 3;
    return layer == 0 && (is_slice(type) || (type >= vps_nut && type <= pps_nut) || type == prefix_sei_nut ||
                          type == suffix_sei_nut);
}

} // namespace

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
            // Three of them end a unit (7.4.2), unless its encoder forgot to prevent them; so many always do.
            constexpr uint32_t end_of_unit = 1000;
            if (zeros_ < end_of_unit && ++zeros_ == end_of_unit) {
                keep_until(at);
                ignoring_ = true;
            }
            continue;
        }
        const bool is_payload = zeros_ < 2 || (byte != 1 && byte != 3);
        zeros_ = 0;
        if (is_payload) continue;
        keep_until(at - 1);
        kept = at;
        if (byte == 3) { // emulation_prevention_three_byte
            if (in_unit_ && !ignoring_) dropped_.push_back(uint32_t(size_ + dropped_.size()));
        } else if (in_unit_) {
            finish_unit();
            return at;
        } else {
            in_unit_ = true;
            ignoring_ = false;
        }
    }
    keep_until(bytes.size());
    return bytes.size();
}

void nal_collector_t::expect_pictures(uint32_t luma_samples) {
    // A CTU takes up to 5/3 of its raw size (A.3.2), here 14 bits for each sample; half as much again for
    // encoders that don't know.
    longest_unit_ = std::max(longest_unit_, longest_message + size_t{luma_samples} * 6);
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
    complete_ = ignoring_ = false;
}

void nal_collector_t::clear() {
    next_unit();
    zeros_ = 0;
    in_unit_ = false;
}

void nal_collector_t::append(std::span<const uint8_t> bytes) {
    constexpr size_t header_size = 2;
    if (!ignoring_ && size_ < header_size) {
        const size_t count = std::min(bytes.size(), header_size - size_);
        store(bytes.first(count));
        bytes = bytes.subspan(count);
        ignoring_ = size_ == header_size && !has_use_for(buffer_[0], buffer_[1]);
    }
    if (ignoring_) return;
    store(bytes.first(std::min(bytes.size(), longest_unit_ - size_)));
    ignoring_ = size_ == longest_unit_;
}

void nal_collector_t::store(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return;
    if (size_ + bytes.size() > buffer_.capacity()) {
        constexpr size_t step = 262144;
        const size_t wanted = std::max(size_ + bytes.size(), buffer_.capacity() * 2);
        buffer_.reserve(round_up(wanted, step));
    }
    std::memcpy(buffer_.data() + size_, bytes.data(), bytes.size());
    size_ += bytes.size();
}

} // namespace dec_hevc_core
