// Whose memory decoding takes.
#include "host.hpp"

#include <gtest/gtest.h>

#include <new>

namespace {
std::atomic<size_t> bytes_past_the_host;
}

void* operator new(size_t size) {
    bytes_past_the_host += size;
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}
void* operator new(size_t size, std::align_val_t alignment) {
    bytes_past_the_host += size;
    if (void* block =
            std::aligned_alloc(size_t(alignment), (size + size_t(alignment) - 1) & -size_t(alignment)))
        return block;
    throw std::bad_alloc();
}
// Where the compiler sees through to free, it calls that a mismatch.
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }

TEST(memory, comes_from_the_host) {
    const auto data = read_stream("wavefront_entry_points.hevc");
    allocations_left = -1;
    const host first; // has brought what all decoders of a process share
    for (const uint32_t threading :
         {HEVCIN_THREADING_OFF, HEVCIN_THREADING_PICTURES, HEVCIN_THREADING_REGIONS}) {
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
