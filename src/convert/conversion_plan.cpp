#include "convert/conversion_plan.hpp"

#include "convert/conversion_cells.hpp"
#include "convert/range_map.hpp"
#include "convert/resampling.hpp"

#include <functional>

namespace {

constexpr int no_plane = -1;

struct component_plane {
    int plane; // in the plan
    int width, height;
    subsampling_t subsampling;
    int depth;

    int sample_size() const { return depth > 8 ? 2 : 1; }
};

class depth_stage final : public conversion_stage {
public:
    depth_stage(const allocator_pair& memory, const component_plane& in, int out_depth, const range_map& map)
        : conversion_stage(memory), in_(in), map_(map), row_(range_map::row(in.depth, out_depth)) {}

    void make_row(slice_rows& rows, int y, uint8_t* out) const override {
        row_(out, rows.row(in_.plane, y), in_.width, map_);
    }

private:
    const component_plane in_;
    const range_map map_;
    const range_map::row_function row_;
};

class width_stage final : public conversion_stage {
public:
    width_stage(const allocator_pair& memory, const component_plane& in, int width, int tap_depth,
                sample_levels levels)
        : conversion_stage(memory),
          in_(in),
          width_(width),
          filter_(memory, in.width, width, tap_depth, levels),
          row_(filter_.row_of_columns(in.depth)) {}

    void make_row(slice_rows& rows, int y, uint8_t* out) const override {
        row_(out, rows.widened_row(in_.plane, y, resampling_filter::reach, in_.sample_size()), width_,
             filter_);
    }

private:
    const component_plane in_;
    const int width_;
    const resampling_filter filter_;
    const resampling_filter::horizontal_row row_;
};

class height_stage final : public conversion_stage {
public:
    height_stage(const allocator_pair& memory, const component_plane& in, int height, int tap_depth,
                 sample_levels levels)
        : conversion_stage(memory),
          in_(in),
          filter_(memory, in.height, height, tap_depth, levels),
          row_(filter_.row_of_rows(in.depth)) {}

    void make_row(slice_rows& rows, int y, uint8_t* out) const override {
        const resampling_filter::phase& phase = filter_.phases[y % filter_.out];
        const int first = y / filter_.out * filter_.in + phase.first_tap;
        std::array<const uint8_t*, resampling_filter::tap_count> taps;
        for (int tap = 0; tap < resampling_filter::tap_count; ++tap)
            taps[tap] = rows.row(in_.plane, first + tap);
        row_(out, taps, in_.width, phase.taps, filter_);
    }

private:
    const component_plane in_;
    const resampling_filter filter_;
    const resampling_filter::vertical_row row_;
};

class cell_stage final : public conversion_stage {
public:
    cell_stage(const allocator_pair& memory, const std::array<component_plane, 3>& in, conversion_row row,
               int count, const colour_matrix& matrix)
        : conversion_stage(memory),
          planes_{in[0].plane, in[1].plane, in[2].plane},
          row_(row),
          count_(count),
          matrix_(matrix) {}

    void make_row(slice_rows& rows, int y, uint8_t* out) const override {
        // The second plane of a semi-planar format takes no luma.
        const uint8_t* const in[]{planes_[0] == no_plane ? nullptr : rows.row(planes_[0], y),
                                  rows.row(planes_[1], y), rows.row(planes_[2], y)};
        row_(out, in, count_, matrix_);
    }

private:
    const std::array<int, 3> planes_;
    const conversion_row row_;
    const int count_;
    const colour_matrix matrix_;
};

// Follows the picture from stage to stage.
class planner {
public:
    planner(const allocator_pair& memory, const picture_format& source, const format_record& format,
            conversion_planes& planes)
        : memory_(memory),
          format_(format.layout),
          full_range_(!format.stream_levels || source.full_range),
          matrix_coeffs_(source.matrix_coeffs),
          planes_(planes) {
        for (int c = 0; c < 3; ++c) {
            const subsampling_t s = c ? source.chroma() : subsampling_t{};
            components_[c] = {c, static_cast<int>(source.width / s.x), static_cast<int>(source.height / s.y),
                              s, c ? source.chroma_depth : source.luma_depth};
            planes_.push_back(
                {components_[c].width * components_[c].sample_size(), components_[c].height, {}});
        }
    }

    // More bits and samples come first, fewer of them last: the order decides how results are rounded.
    bool plan(int width, int height, std::array<int, 3>& destination) {
        const int depth = components_[0].depth;
        // Chroma only gains or loses bits, which keeps grey as it is whatever the levels are.
        for_each([&](int c) { change_depth(c, depth, true); });
        if (format_.depth > depth) for_each([&](int c) { change_depth(c, format_.depth, full_range_); });
        change_subsampling(std::greater()); // where the format has more samples
        if (model_ != format_.model && (is_planar() || !direct_conversion()) && !change_model()) return false;
        change_subsampling(std::less()); // where it has fewer
        enlarge(width, height);
        for_each([&](int c) { change_depth(c, format_.depth, full_range_); });
        return pack(width, destination);
    }

private:
    template <class Action> void for_each(Action action) {
        for (int c = 0; c < format_.components; ++c) action(c);
    }

    sample_levels levels(int c, int depth) const { return levels_of(model_, c, depth, full_range_); }

    template <class Stage, class... Arguments>
    int add_plane(int row_bytes, int rows, const Arguments&... arguments) {
        planes_.push_back({row_bytes, rows, make_object<Stage>(memory_, arguments...)});
        return static_cast<int>(planes_.size()) - 1;
    }

    void change_depth(int c, int depth, bool full_range) {
        component_plane& component = components_[c];
        if (component.depth == depth) return;
        const auto range = [&](int bits) {
            return range_map::range{levels_of(model_, c, bits, full_range), bits};
        };
        const range_map map = range_map::make(range(component.depth), range(depth));
        component_plane changed = component;
        changed.depth = depth;
        changed.plane = add_plane<depth_stage>(changed.width * changed.sample_size(), changed.height,
                                               component, depth, map);
        component = changed;
    }

    void change_width(int c, int width, int tap_depth) {
        component_plane& component = components_[c];
        if (component.width == width) return;
        component.plane = add_plane<width_stage>(width * component.sample_size(), component.height, component,
                                                 width, tap_depth, levels(c, component.depth));
        component.width = width;
    }

    void change_height(int c, int height, int tap_depth) {
        component_plane& component = components_[c];
        if (component.height == height) return;
        component.plane = add_plane<height_stage>(component.width * component.sample_size(), height,
                                                  component, height, tap_depth, levels(c, component.depth));
        component.height = height;
    }

    // Brings the factors to the format's where those of the picture compare like this. Pictures that get
    // enlarged may have any size: a begun group of samples counts whole, so that no plane is empty.
    template <class Compare> void change_subsampling(Compare compare) {
        for_each([&](int c) {
            component_plane& component = components_[c];
            uint8_t& from = component.subsampling.y;
            const uint8_t to = format_.subsampling(c).y;
            if (!compare(from, to)) return;
            change_height(c, (component.height * from + to - 1) / to, component.depth);
            from = to;
        });
        for_each([&](int c) {
            component_plane& component = components_[c];
            uint8_t& from = component.subsampling.x;
            const uint8_t to = format_.subsampling(c).x;
            if (!compare(from, to)) return;
            change_width(c, (component.width * from + to - 1) / to, component.depth);
            from = to;
        });
    }

    // Enlarging does with taps for 8 bits. Only widths of twice or four times the samples get the taps that
    // chroma has on its way to another subsampling.
    void enlarge(int width, int height) {
        for_each([&](int c) {
            const component_plane& component = components_[c];
            const int to = width / component.subsampling.x;
            const bool plain_factor = to == 2 * component.width || to == 4 * component.width;
            change_width(c, to, plain_factor ? component.depth : 8);
        });
        for_each([&](int c) { change_height(c, height / components_[c].subsampling.y, 8); });
    }

    bool is_planar() const { return format_.packing == packing_t::planar; }

    const conversion_cell* direct_conversion() const {
        return find_conversion(model_, components_[0].depth, format_);
    }

    int add_cell(conversion_row row, int row_bytes, int count, int rows) {
        const colour_matrix matrix = colour_matrix::make(matrix_coeffs_, components_[0].depth, full_range_);
        return add_plane<cell_stage>(row_bytes, rows, components_, row, count, matrix);
    }

    bool change_model() {
        const format_layout planar{.model = format_.model};
        const conversion_cell* cell = find_conversion(model_, components_[0].depth, planar);
        if (!cell) return false;
        const component_plane& luma = components_[0];
        std::array<component_plane, 3> changed = components_;
        for_each([&](int c) {
            changed[c].plane =
                add_cell(cell->rows[c], luma.width * luma.sample_size(), luma.width, luma.height);
        });
        components_ = changed;
        model_ = format_.model;
        return true;
    }

    bool pack(int width, std::array<int, 3>& destination) {
        for (int p = 0; p < 3; ++p) destination[p] = components_[p].plane;
        if (is_planar()) return true;
        const conversion_cell* cell = direct_conversion();
        if (!cell) return false;
        for (int p = 0; p < format_.plane_count; ++p) {
            if (cell->rows[p])
                destination[p] = add_cell(cell->rows[p], static_cast<int>(format_.planes[p].row_bytes(width)),
                                          components_[p].width, components_[p].height);
            else
                components_[p].plane = no_plane;
        }
        return true;
    }

    const allocator_pair memory_;
    const format_layout format_;
    const bool full_range_;
    const uint8_t matrix_coeffs_;
    conversion_planes& planes_;
    colour_model model_ = colour_model::yuv;
    std::array<component_plane, 3> components_;
};

} // namespace

bool plan_conversion(const allocator_pair& memory, const picture_format& source, const format_record& format,
                     uint32_t width, uint32_t height, conversion_plan& plan) {
    plan.planes.clear();
    planner planner(memory, source, format, plan.planes);
    return planner.plan(static_cast<int>(width), static_cast<int>(height), plan.destination);
}
