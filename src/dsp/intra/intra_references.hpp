// The reconstructed samples around a transform block that intra prediction reads (8.4.4.2.2).
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace dec_hevc_core {

// Which samples beside a block of N x N may be used: one bit for each 4 samples of the 2N above it, from the
// left, and of the 2N left of it, from the top.
struct intra_availability {
    static constexpr int unit = 4;

    uint32_t top, left;
    bool corner;
};

// Two runs of samples from the corner on, which each of them has at index -1: as the intra kernels want them.
template <class Sample> class intra_references {
public:
    Sample* top() { return top_.data() + margin; }
    Sample* left() { return left_.data() + margin; }

    // block: the block's first sample in the plane. middle: stands in where nothing is available.
    void gather(const Sample* block, ptrdiff_t stride, int size, const intra_availability& available,
                Sample middle);

private:
    static constexpr int margin = 16;
    alignas(32) std::array<Sample, margin + 64 + margin> top_, left_;
};

template <class Sample>
void intra_references<Sample>::gather(const Sample* block, ptrdiff_t stride, int size,
                                      const intra_availability& available, Sample middle) {
    constexpr int unit = intra_availability::unit;
    const int units = 2 * size / unit;
    const uint32_t all = (1u << units) - 1;
    Sample *top = this->top(), *left = this->left();

    if (!available.top && !available.left && !available.corner) {
        std::fill_n(top - 1, 2 * size + 1, middle);
        std::fill_n(left - 1, 2 * size + 1, middle);
        return;
    }

    // Copy what there is; then every gap takes the value before it, from the bottom left to the top right.
    if (available.corner) top[-1] = block[-stride - 1];
    for (int i = 0; i < units; ++i) {
        if (!(available.left >> i & 1)) continue;
        const Sample* in = block + i * unit * stride - 1;
        for (int k = 0; k < unit; ++k) left[i * unit + k] = in[k * stride];
    }
    if (available.top == all)
        std::memcpy(top, block - stride, 2 * size * sizeof(Sample));
    else
        for (int i = 0; i < units; ++i)
            if (available.top >> i & 1)
                std::memcpy(top + i * unit, block - stride + i * unit, unit * sizeof(Sample));

    if (available.left != all) {
        int i = units - 1;
        if (!(available.left >> i & 1)) {
            // The line starts with a gap, which takes the first sample there is.
            Sample first;
            if (available.left) {
                i = std::bit_width(available.left) - 1;
                first = left[i * unit + unit - 1];
            } else {
                i = -1;
                first = available.corner ? top[-1] : top[std::countr_zero(available.top) * unit];
            }
            std::fill(left + (i + 1) * unit, left + 2 * size, first);
        }
        for (; i >= 0; i--)
            if (!(available.left >> i & 1)) std::fill_n(left + i * unit, unit, left[(i + 1) * unit]);
    }
    if (!available.corner) top[-1] = left[0];
    left[-1] = top[-1];
    if (available.top != all)
        for (int i = 0; i < units; ++i)
            if (!(available.top >> i & 1)) std::fill_n(top + i * unit, unit, top[i * unit - 1]);
}

} // namespace dec_hevc_core
