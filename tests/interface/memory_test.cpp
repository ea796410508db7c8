// Whose memory decoding takes.
#include "host.hpp"

#include <gtest/gtest.h>

#include <new>

namespace {

std::atomic<size_t> bytes_past_the_host;

// A host that gives so much and no more. Each block begins with its size.
std::atomic<size_t> bytes_left, fewest_left;

void* measured_malloc(size_t size) {
    size_t left = bytes_left;
    do {
        if (size > left) return nullptr;
    } while (!bytes_left.compare_exchange_weak(left, left - size));
    left -= size;
    for (size_t fewest = fewest_left; left < fewest && !fewest_left.compare_exchange_weak(fewest, left);) {
    }
    auto* const block = static_cast<std::max_align_t*>(std::malloc(sizeof(std::max_align_t) + size));
    std::memcpy(block, &size, sizeof size);
    return block + 1;
}
void measured_free(void* memory) {
    if (!memory) return;
    auto* const block = static_cast<std::max_align_t*>(memory) - 1;
    size_t size;
    std::memcpy(&size, block, sizeof size);
    bytes_left += size;
    std::free(block);
}
void* measured_memory(const char* name) {
    if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(&measured_malloc);
    if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(&measured_free);
    return nullptr;
}

int count_pictures(uint32_t threading, const std::vector<uint8_t>& data, size_t memory) {
    bytes_left = fewest_left = memory;
    host host(measured_memory);
    host.command(CMD_SET_THREADING, threading);
    host.command(CMD_SET_THREADS, 4);
    host.command(CMD_START);
    int pictures = 0;
    while (host.next_picture(data)) ++pictures;
    return pictures;
}

} // namespace

// Where the compiler sees through to malloc and free, it calls them a mismatch.
[[gnu::noinline]] void* operator new(size_t size) {
    bytes_past_the_host += size;
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
    bytes_past_the_host += size;
    return std::malloc(size);
}
void* operator new(size_t size, std::align_val_t alignment) {
    bytes_past_the_host += size;
    if (void* block =
            std::aligned_alloc(size_t(alignment), (size + size_t(alignment) - 1) & -size_t(alignment)))
        return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }

TEST(memory, comes_from_the_host) {
    const auto data = read_stream("wavefront_entry_points.hevc");
    allocations_left = -1;
    const host first; // has brought what all decoders of a process share
    for (const uint32_t threading : all_threadings) {
        const size_t before = bytes_past_the_host;
        {
            host host(counted_memory);
            host.command(CMD_SET_THREADING, threading);
            host.command(CMD_SET_THREADS, 4);
            host.command(CMD_START);
            while (host.next_picture(data)) {
            }
        }
        EXPECT_LE(bytes_past_the_host - before, 4 * 64u)
            << "more than the C++ library needs for four threads";
    }
}

// Where not all pictures find room that could be on their way, fewer are. And where the stream itself needs
// more, it loses some pictures, but not all from there on.
TEST(memory, that_is_short_does_not_end_the_stream) {
    const auto data = read_stream("landscape.hevc");
    constexpr size_t plenty = size_t{1} << 32;
    const int all = count_pictures(HEVCIN_THREADING_OFF, data, plenty);
    const size_t needed = plenty - fewest_left;
    EXPECT_GT(count_pictures(HEVCIN_THREADING_OFF, data, needed - needed / 10), all / 2);
    EXPECT_GT(count_pictures(HEVCIN_THREADING_PICTURES, data, 2 * needed), all - 5);
}
