// Colours by way of linear light: from R, G and B to the X', Y' and Z' of digital cinema, or back.
#pragma once

#include "platform/allocator.hpp"
#include "platform/simd.hpp"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace hevc::convert {

// A sample has its share in all three results. What the shares of three samples add up to is a place in a
// table of results. That one goes on beyond black and white, so that no sum has to be clipped.
class transfer_tables {
public:
    struct conversion {
        bool to_xyz;
        int depth;       // of integer samples
        bool real_rgb;   // R, G and B are floats from 0 to 1
        bool pure_power; // they follow a power law instead of the curve of sRGB
    };

    transfer_tables(const allocator_pair& memory, const conversion& conversion);

    // Results are uint8_t up to 8 bits, else uint16_t, or float. All is inline: rows for different
    // instruction sets must not share a function.
    template <class Result> struct view {
        const uint64_t* shares;
        size_t size; // of the shares of one component
        const Result* results;

        SIMD_INLINE std::array<Result, 3> convert(uint8_t a, uint8_t b, uint8_t c) const {
            return results_of(shares[a] + shares[256 + b] + shares[512 + c]);
        }
        // Samples above their depth count as white.
        SIMD_INLINE std::array<Result, 3> convert(uint16_t a, uint16_t b, uint16_t c) const {
            const auto white = uint16_t(size - 1); // all bits are set
            if ((a | b | c) > white) [[unlikely]] {
                a = std::min(a, white);
                b = std::min(b, white);
                c = std::min(c, white);
            }
            return results_of(shares[a] + shares[size + b] + shares[2 * size + c]);
        }

    private:
        SIMD_INLINE std::array<Result, 3> results_of(uint64_t sums) const {
            return {results[sums >> (2 * sum_bits + fraction_bits)],
                    results[sums >> (sum_bits + fraction_bits) & place_mask],
                    results[sums >> fraction_bits & place_mask]};
        }
    };
    template <class Result> view<Result> view_of() const {
        return {shares_.data(), size_, reinterpret_cast<const Result*>(results_.data())};
    }

    // Light and real samples have so many steps from 0 to 1.
    static constexpr int steps = 65535;

private:
    // Three sums in one word, each with some bits behind the point. The first may have one bit more.
    static constexpr int sum_bits = 21, fraction_bits = 3;
    static constexpr uint64_t place_mask = (uint64_t{1} << (sum_bits - fraction_bits)) - 1;

    size_t size_;
    aligned_buffer_c<uint64_t, 64> shares_;
    aligned_buffer_c<uint8_t, 64> results_;
};

} // namespace hevc::convert
