// Vectors that point far beside the picture, against a margin that is as wide as they are long.

#include "core/picture_margin.hpp"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace dec_hevc_core;

namespace {

constexpr int width = 72, ctb = 16, rows = 32;
constexpr int widest = 8192 + ctb + 8; // what a vector reaches, and a block of a CTB's size with its taps

std::minstd_rand random_bits;
int pick(int from, int to) { return from + int(random_bits() % unsigned(to - from + 1)); }

// One plane of a picture; its samples are as deep as words.
struct wide_plane {
    const int size, stride = size + 2 * widest;
    std::vector<uint16_t> samples = std::vector<uint16_t>(size_t(stride) * rows + 8);

    wide_plane(int size, int depth) : size(size) {
        for (int y = 0; y < rows; ++y) {
            for (int x = 0; x < size; ++x) *at(x, y) = uint16_t(pick(0, (1 << depth) - 1));
            for (int x = 1; x <= widest; ++x) *at(-x, y) = *at(0, y), *at(size - 1 + x, y) = *at(size - 1, y);
        }
    }
    uint16_t* at(int x, int y) { return &samples[size_t(y * stride + widest + x)]; }
};

TEST(far_vectors, predict_the_same_from_a_narrow_margin) {
    for (const int depth : {10, 14})
        for (const bool chroma : {false, true}) {
            wide_plane reference(width >> chroma, depth);
            const int size = ctb >> chroma, fraction = chroma ? 7 : 3, margin = picture_margin(ctb) >> chroma;
            const filter_reach reach = chroma ? chroma_reach : luma_reach;
            const auto predict = [&](int position, int mv_x, int mv_y) {
                static std::vector<uint16_t> target(size_t{UINT16_MAX} * ctb);
                const inter_block place{
                    target.data(), uint16_t(reference.stride), position >> chroma, 8, size, size, depth};
                const inter_reference from{reference.at(0, 0), int16_t(mv_x), int16_t(mv_y), nullptr};
                (chroma ? inter_predict_chroma : inter_predict_luma)(place, {&from, 1});
                std::vector<uint16_t> block;
                for (int y = 0; y < size; ++y)
                    block.insert(block.end(), &target[y * reference.stride],
                                 &target[y * reference.stride + size]);
                return block;
            };
            for (int n = 0; n < 3000; ++n) {
                const int position = 8 * pick(0, width / 8 - 1), mv_y = pick(0, fraction);
                const int mv = n % 2 ? pick(-32768, 32767) : pick(-4 * (position + 60), 4 * (width + 60));
                const int kept = keep_near_picture(mv, position, width, ctb);
                const int first = (position >> chroma) + (kept >> (2 + chroma)), last = first + size - 1;
                const bool filtered = kept & fraction;
                ASSERT_GE(first - filtered * reach.before, -margin) << mv;
                ASSERT_LT(last + filtered * reach.after, (width >> chroma) + margin) << mv;
                ASSERT_EQ(predict(position, kept, mv_y), predict(position, mv, mv_y))
                    << depth << " bits, chroma " << chroma << ", vector " << mv << " at " << position;
            }
        }
}

} // namespace
