#include "core/user_data.hpp"

namespace dec_hevc_core {

bool user_data_ring::push(std::span<const uint8_t> data, uint64_t position) {
    if (count_ == places - 1) return false;
    if (data.empty()) return true;
    user_data_copy& item = items_[(first_ + count_++) % places];
    item.size = static_cast<uint32_t>(std::min<size_t>(data.size(), item.max_size));
    std::copy_n(data.begin(), item.size, item.bytes.begin());
    item.position = position;
    return true;
}

const user_data_copy* user_data_ring::choose(uint64_t position) {
    while (count_ > 1 && items_[(first_ + 1) % places].position < position) pop();
    return front();
}

void user_data_ring::pop() {
    first_ = (first_ + 1) % places;
    --count_;
}

void attach_identified(user_data_ring& ring, uint64_t position, bool b_picture, user_data_copy& last,
                       user_data_copy& out) {
    const user_data_copy* item = ring.choose(position);
    if (!item) return;
    out = *item;
    ring.pop();

    // Further items replace it while they carry its identifier, or come after it in the order of the first
    // eight bytes.
    const auto comes_later = [&] {
        return !b_picture && !((last.bytes[7] | out.bytes[7]) & 0x80) &&
               std::lexicographical_compare(out.bytes.begin(), out.bytes.begin() + 8, last.bytes.begin(),
                                            last.bytes.begin() + 8);
    };
    for (item = ring.front(); item && item->size > 16; item = ring.front()) {
        if (!item->same_identifier(out) && !comes_later()) break;
        out = *item;
        ring.pop();
    }
    last = out;
}

} // namespace dec_hevc_core
