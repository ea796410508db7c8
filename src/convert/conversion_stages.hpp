// What makes the rows of a plane out of others.
#pragma once

#include "convert/luma_rows.hpp"
#include "convert/rows/row_set.hpp"
#include "convert/slice_rows.hpp"

#include <algorithm>
#include <array>
#include <cstring>

namespace hevc::convert {

inline constexpr int no_plane = -1;

// One component of a picture on its way.
struct component_plane {
    int plane = no_plane; // in the plan
    int width = 0, height = 0;
    subsampling_t subsampling{};
    int depth = 8;
    int above = 0, below = 0; // further rows, for filters

    int sample_size() const { return depth > 8 ? 2 : 1; }
};

// Changes the depth and the levels of samples.
class range_stage final : public conversion_stage {
public:
    range_stage(const allocator_pair& memory, const component_plane& in, int out_depth, const range_map& map,
                bool plain_rows)
        : conversion_stage(memory),
          in_(in),
          map_(map),
          row_(best_rows().range_row_for(map, in.depth, out_depth, plain_rows)) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        row_(out[0], rows.row(in_.plane, y), in_.width, map_);
    }

private:
    const component_plane in_;
    const range_map map_;
    const range_map::row_function row_;
};

class width_stage final : public conversion_stage {
public:
    width_stage(const allocator_pair& memory, const component_plane& in, int width, int tap_depth,
                sample_levels levels, const filter_shape& shape, bool plain_rows)
        : conversion_stage(memory),
          in_(in),
          width_(width),
          filter_(memory, in.width, width, tap_depth, levels, shape),
          row_(best_rows().horizontal_row_for(filter_, in.depth, plain_rows)) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        row_(out[0], rows.widened_row(in_.plane, y, filter_.reach, in_.sample_size()), width_, filter_);
    }

private:
    const component_plane in_;
    const int width_;
    const resampling_filter filter_;
    const resampling_filter::horizontal_row row_;
};

// Which rows a vertical filter looks at: all of them, those of the same field as its result, or always those
// of one field.
enum class filtered_rows : uint8_t { all, same_field, first_field, second_field };

class height_stage final : public conversion_stage {
public:
    height_stage(const allocator_pair& memory, const component_plane& in, int height, int tap_depth,
                 sample_levels levels, const filter_shape& shape, filtered_rows from, bool plain_rows)
        : conversion_stage(memory),
          in_(in),
          from_(from),
          filter_(memory, in.height, is_one_field() ? 2 * height : height, tap_depth, levels, shape),
          row_(best_rows().vertical_row_for(in.depth, plain_rows)) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        int field = 0;
        if (from_ == filtered_rows::same_field) {
            field = y & 1;
            y >>= 1;
        } else if (from_ == filtered_rows::second_field) {
            field = 1;
        }
        field = std::min(field, in_.height - 1); // a single row is all of both

        int period = y / filter_.out, place = y % filter_.out;
        if (place < 0) [[unlikely]] { // above the picture
            --period;
            place += filter_.out;
        }
        const resampling_filter::phase& phase = filter_.phases[place];
        const int first = period * filter_.in + phase.first_tap;
        std::array<const uint8_t*, resampling_filter::tap_count> taps;
        for (int tap = 0; tap < resampling_filter::tap_count; ++tap) {
            const int row = first + tap;
            taps[tap] = rows.row(in_.plane, from_ == filtered_rows::all ? row : row_of_field(row, field));
        }
        row_(out[0], taps, in_.width, phase.taps, filter_);
    }

private:
    int row_of_field(int row, int field) const {
        const int last = in_.height - 1 + in_.below;
        return 2 * std::clamp(row, -(in_.above + field) / 2, (last - field) / 2) + field;
    }
    bool is_one_field() const {
        return from_ == filtered_rows::first_field || from_ == filtered_rows::second_field;
    }

    const component_plane in_;
    const filtered_rows from_;
    const resampling_filter filter_;
    const resampling_filter::vertical_row row_;
};

class luma_stage final : public conversion_stage {
public:
    luma_stage(const allocator_pair& memory, const component_plane& in, const luma_change& change)
        : conversion_stage(memory), in_(in), change_(change) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        change_.row(out[0], {rows.row(in_.plane, y - 1), rows.row(in_.plane, y), rows.row(in_.plane, y + 1)},
                    in_.width, change_);
    }

private:
    const component_plane in_;
    const luma_change change_;
};

// Exchanges the rows of each pair. A last row without a partner stays.
class field_swap_stage final : public conversion_stage {
public:
    field_swap_stage(const allocator_pair& memory, int plane, int row_bytes, int height)
        : conversion_stage(memory), plane_(plane), row_bytes_(row_bytes), height_(height) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        const int other = y ^ 1;
        std::memcpy(out[0], rows.row(plane_, other < height_ ? other : y), row_bytes_);
    }

private:
    const int plane_, row_bytes_, height_;
};

// A row of a conversion cell.
class cell_stage final : public conversion_stage {
public:
    cell_stage(const allocator_pair& memory, const std::array<int, 3>& in, conversion_row row, int count,
               const colour_parameters& colours)
        : conversion_stage(memory), in_(in), row_(row), count_(count), colours_(colours) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        std::array<const uint8_t*, 3> in{};
        for (int i = 0; i < 3 && in_[i] != no_plane; ++i) in[i] = rows.row(in_[i], y);
        row_(out, in.data(), count_, colours_);
    }

private:
    const std::array<int, 3> in_;
    const conversion_row row_;
    const int count_;
    const colour_parameters& colours_;
};

// A component that the source does not have, or a border.
class flat_stage final : public conversion_stage {
public:
    flat_stage(const allocator_pair& memory, int count, int depth, int value)
        : conversion_stage(memory), count_(count), depth_(depth), value_(value) {}

    void make_row(slice_rows&, int, uint8_t* const* out) const override {
        if (depth_ <= 8) {
            std::memset(out[0], value_, count_);
            return;
        }
        const auto sample = uint16_t(value_);
        for (int x = 0; x < count_; ++x) std::memcpy(out[0] + x * sizeof sample, &sample, sizeof sample);
    }

private:
    const int count_, depth_, value_;
};

} // namespace hevc::convert
