#include "every_set.hpp"

#include "dsp/inter/filter_coefficients.hpp"
#include "dsp/inter/inter_predict.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

using namespace dec_hevc_core;

namespace {

std::mt19937 engine(2013);
int random(int low, int high) { return std::uniform_int_distribution(low, high)(engine); }

// Samples as the kernels see them: bytes at 8 bits, words above.
struct plane {
    static constexpr int stride = 160, rows = 96;

    int depth;
    std::vector<uint8_t> bytes;

    explicit plane(int depth) : depth(depth), bytes(stride * rows * sample_size(), 0xA5) {}
    size_t sample_size() const { return depth == 8 ? 1 : 2; }
    void* at(int x, int y) { return &bytes[size_t(y * stride + x) * sample_size()]; }
    int get(int x, int y) {
        return depth == 8 ? *static_cast<uint8_t*>(at(x, y)) : *static_cast<uint16_t*>(at(x, y));
    }
    void set(int x, int y, int value) {
        if (depth == 8)
            *static_cast<uint8_t*>(at(x, y)) = uint8_t(value);
        else
            *static_cast<uint16_t*>(at(x, y)) = uint16_t(value);
    }
    int clip(int value) const { return std::clamp(value, 0, (1 << depth) - 1); }
};

struct interpolation {
    int taps; // 8 luma, 4 chroma
    int fraction_x, fraction_y;

    const int16_t* coef(int fraction) const {
        return taps == 8 ? luma_filter_coefficients[fraction] : chroma_filter_coefficients[fraction];
    }
    int way() const { return 2 * (fraction_x != 0) + (fraction_y != 0); }
    // Samples that the filter of a direction needs around a block.
    int before(int fraction) const { return fraction ? taps / 2 - 1 : 0; }
    int after(int fraction) const { return fraction ? taps / 2 : 0; }

    // predSampleLX at 14 bits (8.5.3.3.3), the last filter rounded by `round`.
    int operator()(plane& p, int x, int y, int round = 0) const {
        const int shift1 = p.depth - 8, before = taps / 2 - 1;
        auto row = [&](int y, int round) {
            int sum = 0;
            for (int k = 0; k < taps; ++k) sum += coef(fraction_x)[k] * p.get(x + k - before, y);
            return (sum + round) >> shift1;
        };
        if (way() == 0) return p.get(x, y) << (14 - p.depth);
        if (fraction_y == 0) return row(y, round);
        int sum = 0;
        for (int k = 0; k < taps; ++k)
            sum += coef(fraction_y)[k] * (fraction_x ? row(y + k - before, 0) : p.get(x, y + k - before));
        return (sum + round) >> (fraction_x ? 6 : shift1);
    }
};

int rounded(int value, int shift) { return (value + (1 << shift >> 1)) >> shift; }

// At 14 bits a single prediction rounds in its last filter, for want of a later shift.
int uni(plane& p, const interpolation& f, int x, int y) {
    return p.clip(p.depth == 14 ? f(p, x, y, 32) : rounded(f(p, x, y), 14 - p.depth));
}
int uni_weighted(const plane& p, int value, const weight_params& w) {
    return p.clip(rounded(value * w.weight, w.shift) + w.offset);
}
int average(const plane& p, int value0, int value1) {
    return p.clip((value0 + value1 + (1 << (14 - p.depth))) >> (15 - p.depth));
}
int bi_weighted(const plane& p, int value0, int value1, const weight_params& w0, const weight_params& w1) {
    const int sum = value0 * w0.weight + value1 * w1.weight + (w0.offset + w1.offset + 1) * (1 << w0.shift);
    return p.clip(sum >> (w0.shift + 1));
}

weight_params random_weights(int depth, int denominator) {
    const int shift = denominator + 14 - depth;
    return {.offset = int16_t(random(-128, 127) * (1 << (depth - 8))),
            .shift = int16_t(shift),
            .round = int16_t(1 << shift >> 1),
            .weight = int16_t((1 << denominator) + random(-128, 127))};
}

// Noise, or with `extreme` a pattern that drives the filter to its largest and smallest sums.
void fill(plane& p, const interpolation& f, bool extreme) {
    const int max = (1 << p.depth) - 1;
    const int16_t *coef_x = f.coef(f.fraction_x), *coef_y = f.coef(f.fraction_y);
    const bool lowest = random(0, 1);
    for (int y = 0; y < p.rows; ++y)
        for (int x = 0; x < p.stride; ++x) {
            const bool adds = (coef_x[x % f.taps] < 0) == (coef_y[y % f.taps] < 0);
            p.set(x, y, !extreme ? random(0, max) : adds != lowest ? max : 0);
        }
}

void with_every_kernel(void (*check)()) {
    with_every_set(inter_kernels, &inter_kernels_sse2, &inter_kernels_ssse3, &inter_kernels_avx2, check);
}

void check_filters() {
    struct {
        int taps;
        inter_filter_table inter_kernel_tables::*uni, inter_kernel_tables::*bi_stage1,
            inter_kernel_tables::*weighted;
    } const components[] = {
        {8, &inter_kernel_tables::inter_luma_uni_table, &inter_kernel_tables::inter_luma_bi_stage1_table,
         &inter_kernel_tables::inter_luma_uni_weighted_table},
        {4, &inter_kernel_tables::inter_chroma_uni_table, &inter_kernel_tables::inter_chroma_bi_stage1_table,
         &inter_kernel_tables::inter_chroma_uni_weighted_table},
    };
    for (const auto& component : components)
        for (int slot = 0; slot < 7 * 8 * 4 * 4; ++slot) {
            const int depth = 8 + slot / 128, place = slot / 16 % 8, way = slot / 4 % 4;
            const bool is_luma = component.taps == 8, extreme = slot % 2;
            const int width = is_luma ? luma_widths[place] : chroma_widths[place];
            const int height = is_luma ? 4 * random(1, 16) : 2 * random(1, 16);
            const int last_fraction = is_luma ? 3 : 7;
            const interpolation f{component.taps, way & 2 ? random(1, last_fraction) : 0,
                                  way & 1 ? random(1, last_fraction) : 0};
            const weight_params weights = random_weights(depth, random(0, 7));
            SCOPED_TRACE(testing::Message()
                         << "depth " << depth << " width " << width << " height " << height << " taps "
                         << f.taps << " fractions " << f.fraction_x << ' ' << f.fraction_y);

            const int left = random(60, 76), top = 12;
            plane source(depth), samples(depth), weighted(depth);
            fill(source, f, extreme);
            plane expected_samples = samples, expected_weighted = weighted;
            std::vector<int16_t> intermediate(64 * 64, 77), expected_intermediate = intermediate;
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const int value = f(source, left + x, top + y);
                    expected_samples.set(left + x, top + y, uni(source, f, left + x, top + y));
                    expected_weighted.set(left + x, top + y, uni_weighted(source, value, weights));
                    expected_intermediate[size_t(y * 64 + x)] = int16_t(value - 8192);
                }

            // What a kernel may read, and no memory behind it: the sanitizers see a row too many.
            const auto at = [&](int x, int y) { return static_cast<const uint8_t*>(source.at(x, y)); };
            const uint8_t* first = at(left - f.before(f.fraction_x), top - f.before(f.fraction_y));
            const uint8_t* last =
                at(left + width + f.after(f.fraction_x), top + height - 1 + f.after(f.fraction_y)) + 8;
            const std::vector<uint8_t> readable(first, last);
            const uint8_t* block = readable.data() + (at(left, top) - first);

            auto run = [&](auto table, void* dst) {
                (inter_kernels.*table)[depth - 8][place][way](dst, block, uint8_t(height), plane::stride,
                                                              f.coef(f.fraction_x), f.coef(f.fraction_y),
                                                              &weights);
            };
            run(component.uni, samples.at(left, top));
            run(component.weighted, weighted.at(left, top));
            run(component.bi_stage1, intermediate.data());
            ASSERT_EQ(samples.bytes, expected_samples.bytes);
            ASSERT_EQ(weighted.bytes, expected_weighted.bytes);
            ASSERT_EQ(intermediate, expected_intermediate);
        }
}

void check_combinations() {
    for (int slot = 0; slot < 7 * 10 * 4; ++slot) {
        const int depth = 8 + slot / 40, place = slot / 4 % 10, width = combine_widths[place];
        const int height = 2 * random(1, 32), denominator = random(0, 7);
        const weight_params w0 = random_weights(depth, denominator), w1 = random_weights(depth, denominator);
        SCOPED_TRACE(testing::Message() << "depth " << depth << " width " << width << " height " << height);

        // The last of four rounds takes the widest range that two filters leave.
        const int reach = slot % 4 == 3 ? 25022 : 8192;
        std::vector<int16_t> list0(64 * 64), list1(64 * 64);
        for (auto* list : {&list0, &list1})
            for (int16_t& value : *list) value = int16_t(random(-reach, reach - 1));

        plane first(depth), second(depth); // without fractions, the samples themselves are the lists
        for (plane* p : {&first, &second}) fill(*p, {8, 0, 0}, false);

        plane mean(depth), weighted(depth), copied(depth);
        plane expected_mean = mean, expected_weighted = weighted, expected_copied = copied;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const int value0 = list0[size_t(y * 64 + x)] + 8192,
                          value1 = list1[size_t(y * 64 + x)] + 8192;
                expected_mean.set(x, y, average(mean, value0, value1));
                expected_weighted.set(x, y, bi_weighted(mean, value0, value1, w0, w1));
                const int shift = 14 - depth;
                expected_copied.set(x, y,
                                    average(copied, first.get(x, y) << shift, second.get(x, y) << shift));
            }
        auto run = [&](const inter_combine_table& table, plane& dst) {
            table[depth - 8][place](dst.at(0, 0), list0.data(), list1.data(), uint8_t(height), plane::stride,
                                    &w0, &w1);
        };
        run(inter_kernels.inter_bi_average_table, mean);
        run(inter_kernels.inter_bi_weighted_table, weighted);
        inter_kernels.inter_bi_copy_table[depth - 8][place](copied.at(0, 0), first.at(0, 0), second.at(0, 0),
                                                            uint8_t(height), plane::stride);
        ASSERT_EQ(mean.bytes, expected_mean.bytes);
        ASSERT_EQ(weighted.bytes, expected_weighted.bytes);
        ASSERT_EQ(copied.bytes, expected_copied.bytes);
    }
}

TEST(InterKernels, FilterByTheFormula) { with_every_kernel(check_filters); }
TEST(InterKernels, CombineByTheFormula) { with_every_kernel(check_combinations); }

// Blocks of every size, by one or two lists, weighted or not, with vectors of both signs.
TEST(InterPredict, PlacesEveryBlock) {
    for (int round = 0; round < 2000; ++round) {
        const int depth = random(8, 14), taps = round % 2 ? 8 : 4, fraction_bits = taps == 8 ? 2 : 3;
        const int width = taps == 8 ? luma_widths[random(0, 7)] : chroma_widths[random(0, 7)];
        const int height = 4 * random(1, taps == 8 ? 16 : 8), lists = random(1, 2),
                  denominator = random(0, 7);
        const bool explicit_weights = random(0, 1);
        const int left = 40, top = 16;

        plane references[2] = {plane(depth), plane(depth)};
        weight_params weights[2];
        std::vector<inter_reference> used;
        for (int list = 0; list < lists; ++list) {
            fill(references[list], {taps, 0, 0}, false);
            weights[list] = random_weights(depth, denominator);
            used.push_back({references[list].at(0, 0), int16_t(random(-30, 30)), int16_t(random(-30, 30)),
                            explicit_weights ? &weights[list] : nullptr});
        }
        if (random(0, 3) == 0) // without fractions
            for (inter_reference& reference : used) reference.mv_x &= ~7, reference.mv_y &= ~7;
        // Twice the same prediction must also come out as the mean of two, which rounds in its own way at 14
        // bits.
        if (lists == 2 && random(0, 2) == 0) {
            references[1] = references[0];
            used[1] = used[0];
            if (explicit_weights) used[1].weights = &weights[1];
        }

        plane picture(depth);
        plane expected = picture;
        for (int y = top; y < top + height; ++y)
            for (int x = left; x < left + width; ++x) {
                int value[2] = {}, single = 0;
                for (int list = 0; list < lists; ++list) {
                    const int mv_x = used[list].mv_x, mv_y = used[list].mv_y, mask = (1 << fraction_bits) - 1;
                    const interpolation f{taps, mv_x & mask, mv_y & mask};
                    const int from_x = x + (mv_x >> fraction_bits), from_y = y + (mv_y >> fraction_bits);
                    value[list] = f(references[list], from_x, from_y);
                    if (list == 0) single = uni(references[0], f, from_x, from_y);
                }
                if (lists == 1)
                    expected.set(x, y,
                                 explicit_weights ? uni_weighted(picture, value[0], weights[0]) : single);
                else
                    expected.set(x, y,
                                 explicit_weights
                                     ? bi_weighted(picture, value[0], value[1], weights[0], weights[1])
                                     : average(picture, value[0], value[1]));
            }

        const inter_block block{picture.at(left, top), plane::stride, left, top, width, height, depth};
        (taps == 8 ? inter_predict_luma : inter_predict_chroma)(block, used);
        ASSERT_EQ(picture.bytes, expected.bytes)
            << "depth " << depth << " taps " << taps << " width " << width << " height " << height
            << " lists " << lists << " weighted " << explicit_weights;
    }
}

} // namespace
