#include "syntax/sei_messages.hpp"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {

namespace {

// payloadType and payloadSize (7.3.5): a byte of 0xFF announces another one.
bool read_ff_coded(std::span<const uint8_t>& bytes, size_t& value) {
    value = 0;
    while (!bytes.empty()) {
        const uint8_t byte = bytes.front();
        bytes = bytes.subspan(1);
        value += byte;
        if (byte != 0xFF) return true;
    }
    return false;
}

} // namespace

bool hevc_sei_messages_c::next_message(std::span<const uint8_t>& rbsp, message& out) {
    // What remains after the last message is rbsp_trailing_bits().
    if (rbsp.size() < 2) return false;
    size_t type, size;
    if (!read_ff_coded(rbsp, type) || !read_ff_coded(rbsp, size) || size > rbsp.size()) return false;
    out = {uint32_t(type), rbsp.first(size)};
    rbsp = rbsp.subspan(size);
    return true;
}

const sei_message_record& hevc_sei_messages_c::append(const message& m) {
    const size_t length = sizeof(sei_message_record) + m.payload.size();
    // Half of them at a time, or each new one would move all others.
    if (used_ + length > max_size) forget_oldest(std::max(used_ / 2, used_ + length - max_size));
    if (used_ + length > block_.capacity()) {
        block_.reserve(
            std::min(max_size, std::max<size_t>({1024, 2 * block_.capacity(), used_ + 2 * length})));
        find_payloads();
    }
    uint8_t* const payload = block_.data() + used_ + sizeof(sei_message_record);
    sei_message_record& record = record_at(used_);
    record = {m.type, uint32_t(m.payload.size()), payload};
    std::copy(m.payload.begin(), m.payload.end(), payload);
    used_ += length;
    ++count_;
    return record;
}

void hevc_sei_messages_c::take_all(hevc_sei_messages_c& from) {
    for (size_t at = 0; at < from.used_; at += size_of(from.record_at(at))) {
        const sei_message_record& record = from.record_at(at);
        append({record.payload_type, {record.payload, record.payload_size}});
    }
    from.clear();
}

void hevc_sei_messages_c::forget_oldest(size_t size) {
    size_t end = 0;
    for (; end < size; --count_) end += size_of(record_at(end));
    used_ -= end;
    std::memmove(block_.data(), block_.data() + end, used_);
    find_payloads();
}

// Records that have been moved still point to where their payloads were.
void hevc_sei_messages_c::find_payloads() {
    for (size_t at = 0; at < used_; at += size_of(record_at(at)))
        record_at(at).payload = block_.data() + at + sizeof(sei_message_record);
}

sei_message_list hevc_sei_messages_c::list() const {
    return {reinterpret_cast<const sei_message_record*>(block_.data()), count_, used_};
}

void hevc_sei_messages_c::swap(hevc_sei_messages_c& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(used_, other.used_);
    std::swap(count_, other.count_);
}

} // namespace dec_hevc_core
