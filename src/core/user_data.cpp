#include "core/user_data.hpp"

#include <algorithm>

namespace dec_hevc_core {

bool user_data_queues::ring::push(std::span<const uint8_t> data, uint64_t position) {
    if (count_ == places - 1) return false;
    if (data.empty()) return true;
    user_data_copy& item = items_[(first_ + count_++) % places];
    item.size = uint32_t(std::min<size_t>(data.size(), item.max_size));
    std::copy_n(data.begin(), item.size, item.bytes.begin());
    item.position = position;
    return true;
}

const user_data_copy* user_data_queues::ring::choose(uint64_t position) {
    while (count_ > 1 && items_[(first_ + 1) % places].position < position) pop();
    return front();
}

void user_data_queues::ring::pop() {
    first_ = (first_ + 1) % places;
    --count_;
}

bool user_data_queues::add(user_data_kind kind, std::span<const uint8_t> data, uint64_t position) {
    return rings_[size_t(kind)].push(data, position);
}

void user_data_queues::give(picture_user_data& out, uint64_t position, bool b_picture) {
    ring& plain = rings_[size_t(user_data_kind::plain)];
    if (const user_data_copy* item = plain.choose(position)) {
        out[size_t(user_data_kind::plain)] = *item;
        plain.pop();
    }
    give_identified(out[size_t(user_data_kind::identified)], position, b_picture);
}

void user_data_queues::give_identified(user_data_copy& out, uint64_t position, bool b_picture) {
    ring& identified = rings_[size_t(user_data_kind::identified)];
    const user_data_copy* item = identified.choose(position);
    if (!item) return;
    out = *item;
    identified.pop();

    // Further items replace it while they carry its identifier, or come after it in the order of the first
    // eight bytes.
    const auto same_identifier = [&] {
        return std::equal(out.bytes.begin(), out.bytes.begin() + 16, item->bytes.begin());
    };
    const auto comes_later = [&] {
        const auto &now = out.bytes, &last = last_identified_.bytes;
        return !b_picture && !((last[7] | now[7]) & 0x80) &&
               std::lexicographical_compare(now.begin(), now.begin() + 8, last.begin(), last.begin() + 8);
    };
    for (item = identified.front(); item && item->size > 16; item = identified.front()) {
        if (!same_identifier() && !comes_later()) break;
        out = *item;
        identified.pop();
    }
    last_identified_ = out;
}

} // namespace dec_hevc_core
