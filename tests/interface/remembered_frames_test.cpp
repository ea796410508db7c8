#include "interface/remembered_frames.hpp"

#include <gtest/gtest.h>

namespace {

// As a picture of 208x120 leaves it.
frame_record record_at(uintptr_t address) {
    frame_record record{};
    record.width = 208;
    record.height = 120;
    record.fourcc = 0x30323449; // "I420"
    for (uint8_t*& plane : record.planes) plane = reinterpret_cast<uint8_t*>(address += 64 * 1024);
    record.strides[0] = 368;
    record.strides[1] = record.strides[2] = 192;
    return record;
}

// A host may keep one for an idle player while others show clip after clip, whose pictures come again and
// again.
TEST(remembered_frames, are_known_after_thousands_of_others) {
    const frame_record idle = record_at(0);
    remember_native_frame(idle);
    for (uintptr_t other = 1; other <= 5000; ++other)
        for (int picture = 0; picture < 20; ++picture) remember_native_frame(record_at(other << 18));
    EXPECT_TRUE(is_native_frame(idle));
    EXPECT_FALSE(is_native_frame(record_at(64))) << "memory of the host";
}

} // namespace
