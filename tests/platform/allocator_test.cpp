#include "platform/allocator.hpp"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <vector>

namespace {

int live_blocks = 0;
int blocks_left = 0; // a host that runs out of memory

void* host_malloc(size_t size) {
    if (blocks_left-- <= 0) return nullptr;
    ++live_blocks;
    return std::malloc(size);
}
void host_free(void* block) {
    --live_blocks;
    std::free(block);
}
constexpr allocator_pair host{host_malloc, host_free};

template <bool Malloc, bool Free> void* answer(const char* name) {
    if (Malloc && !std::strcmp(name, "malloc")) return reinterpret_cast<void*>(host_malloc);
    if (Free && !std::strcmp(name, "free")) return reinterpret_cast<void*>(host_free);
    return nullptr;
}

struct i_part : CExtAllacator {
    using CExtAllacator::CExtAllacator;
    virtual size_t size() const = 0;
};

struct part : i_part {
    part(const allocator_pair& memory, size_t size) : i_part(memory), values(size, 0, memory) {
        if (size == 13) throw 13;
    }
    size_t size() const override { return values.size(); }
    std::vector<int, host_allocator_of<int>> values;
};

class Allocator : public testing::Test {
protected:
    void SetUp() override { live_blocks = 0, blocks_left = 100; }
    void TearDown() override { EXPECT_EQ(live_blocks, 0); }
};

TEST_F(Allocator, TakesTheHostsPairOnlyWhole) {
    EXPECT_EQ(host_allocator(answer<true, true>), host);
    EXPECT_EQ(host_allocator(answer<true, false>), allocator_pair{});
    EXPECT_EQ(host_allocator(answer<false, true>), allocator_pair{});
    EXPECT_EQ(host_allocator(nullptr), allocator_pair{});
}

TEST_F(Allocator, ObjectsGoBackWhereTheyCameFrom) {
    const std::unique_ptr<i_part> object = make_object<part>(host, 5u);
    EXPECT_EQ(object->size(), 5u);
    EXPECT_EQ(live_blocks, 2);

    EXPECT_THROW(make_object<part>(host, 13u), int);
    for (blocks_left = 0; blocks_left < 2; ++blocks_left) {
        const int before = blocks_left;
        EXPECT_THROW(make_object<part>(host, 5u), std::bad_alloc);
        blocks_left = before;
    }
    EXPECT_EQ(live_blocks, 2);
}

TEST_F(Allocator, BufferGrowsAlignedAndKeepsItsValues) {
    aligned_buffer_c<uint16_t, 64> buffer(host);
    for (size_t count : {1, 100, 5000}) {
        buffer.reserve(count);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer.data()) % 64, 0u);
        buffer[count - 1] = uint16_t(count);
    }
    blocks_left = 0;
    EXPECT_THROW(buffer.reserve(5001), std::bad_alloc);
    EXPECT_THROW(buffer.reserve(SIZE_MAX / 2), std::bad_alloc);
    EXPECT_EQ(buffer.capacity(), 5000u);
    EXPECT_EQ(buffer[0], 1);
    EXPECT_EQ(buffer[99], 100);
    EXPECT_EQ(buffer[4999], 5000);

    aligned_buffer_c<uint16_t, 64> other = std::move(buffer);
    EXPECT_EQ(buffer.capacity(), 0u);
    EXPECT_EQ(other[99], 100);
}

} // namespace
