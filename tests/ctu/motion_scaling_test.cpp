#include "ctu/motion_scaling.hpp"

#include <gtest/gtest.h>

#include <random>

using namespace dec_hevc_core;

namespace {

int clip3(int low, int high, int x) { return x < low ? low : x > high ? high : x; }

// (8-179) to (8-183), as they are written.
int scaled(int mv, int to, int from) {
    const int td = clip3(-128, 127, from), tb = clip3(-128, 127, to);
    const int tx = (16384 + (std::abs(td) >> 1)) / td;
    const int factor = clip3(-4096, 4095, (tb * tx + 32) >> 6), product = factor * mv;
    const int magnitude = (std::abs(product) + 127) >> 8;
    return clip3(-32768, 32767, product < 0 ? -magnitude : magnitude);
}

// Streams have few of the distances.
TEST(motion_scaling, follows_the_formula) {
    std::minstd_rand random;
    for (int from = -140; from <= 140; ++from)
        for (int to = -140; to <= 140; ++to) {
            if (from == 0 || from == to) continue;
            const motion_vector v{int16_t(random()), int16_t(int(random() % 200) - 100)};
            const motion_vector expected{int16_t(scaled(v.x, to, from)), int16_t(scaled(v.y, to, from))};
            ASSERT_EQ(scale(v, to, from), expected) << v.x << ", " << v.y << " from " << from << " to " << to;
        }
}

} // namespace
