#include "interface/remembered_frames.hpp"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

// Of the records that hosts have. Each belongs to a group, where the newest take turns: it stays until some
// thousand others have come. Without a lock, which a fork() could leave closed.
struct fingerprint_group {
    std::array<std::atomic<uint64_t>, 15> places;
    std::atomic<uint64_t> next;
};
constinit std::array<fingerprint_group, 4096> groups{};

uint64_t fingerprint(const frame_record& record) {
    uint64_t sum = record.fourcc;
    const auto add = [&sum](uint64_t value) {
        sum = (sum ^ value) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
    };
    add(uint64_t{record.width} << 32 | record.height);
    for (const uint8_t* plane : record.planes) add(reinterpret_cast<uintptr_t>(plane));
    for (const uint32_t stride : record.strides) add(stride);
    return sum;
}

} // namespace

void remember_native_frame(const frame_record& record) {
    const uint64_t wanted = fingerprint(record);
    auto& [places, next] = groups[wanted % groups.size()];
    // Pictures come again and again. One that is among the newer half stays for long enough.
    const uint64_t end = next.load(std::memory_order_relaxed) + places.size();
    for (uint64_t back = 1; back <= places.size() / 2; ++back)
        if (places[(end - back) % places.size()].load(std::memory_order_relaxed) == wanted) return;
    const uint64_t place = next.fetch_add(1, std::memory_order_relaxed);
    places[place % places.size()].store(wanted, std::memory_order_relaxed);
}

bool is_native_frame(const frame_record& record) {
    const uint64_t wanted = fingerprint(record);
    return std::ranges::any_of(groups[wanted % groups.size()].places, [=](const auto& known) {
        return known.load(std::memory_order_relaxed) == wanted;
    });
}
