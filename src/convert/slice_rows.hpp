// The rows that one slice of a picture is made of, each computed when it is asked for.
#pragma once

#include "convert/frame_descriptor.hpp"
#include "platform/allocator.hpp"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace hevc::convert {

class slice_rows;

// Makes the rows of one plane, or of some planes at a time, out of those of earlier planes. Slices share it
// and never change it.
class conversion_stage : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;
    virtual void make_row(slice_rows& rows, int y, uint8_t* const* out) const = 0;
};

inline constexpr int source_planes = 3; // come first, without a stage
struct conversion_plane {
    int row_bytes = 0, rows = 0;
    std::unique_ptr<conversion_stage> stage{};
    bool made_with_last = false; // by the stage of the plane before it
    int above = 0, below = 0;    // further rows, for filters
};
using conversion_planes = host_vector<conversion_plane>;

class slice_rows {
public:
    // Keeps the last rows of every plane: enough for the taps of a vertical filter.
    static constexpr int kept_rows = 8;

    slice_rows(const allocator_pair& memory, const conversion_planes& planes);

    // Forgets the rows of the last picture.
    void begin(const frame_descriptor& source);

    // Rows beyond the plane repeat its first or last one. Stays valid while no eight others are asked for.
    const uint8_t* row(int plane, int y) {
        const kept_plane& kept = kept_[plane];
        y = std::clamp(y, kept.first_y, kept.last_y);
        if (plane < source_planes) return source_->planes[plane] + y * source_->strides[plane];
        if (kept.y[place_in_ring(y)] != y) make_row(kept.made_with, y);
        return kept.rows[place_in_ring(y)];
    }
    // Like row(), with `samples` repetitions of the first and the last sample in front of it and behind it.
    // Stays valid until the next call.
    const uint8_t* widened_row(int plane, int y, int samples, int sample_size);

    // Rows from `begin` to before `end` belong into the destination. Those of the source are copied at once,
    // others get made there when row() is asked for them.
    void set_destination(int plane, uint8_t* first, ptrdiff_t stride, int begin, int end);

private:
    struct kept_plane {
        std::array<int, kept_rows> y;
        std::array<uint8_t*, kept_rows> rows; // where these are
        int first_y, last_y;
        int made_with, together; // the first plane that the stage makes at a time, and how many
        uint8_t* buffer = nullptr;
        size_t stride = 0;
        uint8_t* destination = nullptr;
        ptrdiff_t destination_stride = 0;
        int destination_begin = 0, destination_end = 0;

        uint8_t* own_place_of(int y) const { return buffer + place_in_ring(y) * stride; }
        uint8_t* place_of(int y) const;
    };

    static constexpr int place_in_ring(int y) { return y & (kept_rows - 1); } // y may be below 0
    void make_row(int plane, int y);

    const conversion_planes& planes_;
    const frame_descriptor* source_ = nullptr;
    host_vector<kept_plane> kept_;
    aligned_buffer_c<uint8_t, 64> buffer_;
};

} // namespace hevc::convert
