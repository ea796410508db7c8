#include "convert/conversion_plan.hpp"

#include "convert/conversion_cells.hpp"
#include "convert/range_map.hpp"
#include "convert/resampling.hpp"

#include <algorithm>
#include <cstring>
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
                sample_levels levels)
        : conversion_stage(memory),
          in_(in),
          width_(width),
          filter_(memory, in.width, width, tap_depth, levels),
          row_(filter_.row_of_columns(in.depth)) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        row_(out[0], rows.widened_row(in_.plane, y, resampling_filter::reach, in_.sample_size()), width_,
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

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        const resampling_filter::phase& phase = filter_.phases[y % filter_.out];
        const int first = y / filter_.out * filter_.in + phase.first_tap;
        std::array<const uint8_t*, resampling_filter::tap_count> taps;
        for (int tap = 0; tap < resampling_filter::tap_count; ++tap)
            taps[tap] = rows.row(in_.plane, first + tap);
        row_(out[0], taps, in_.width, phase.taps, filter_);
    }

private:
    const component_plane in_;
    const resampling_filter filter_;
    const resampling_filter::vertical_row row_;
};

class cell_stage final : public conversion_stage {
public:
    cell_stage(const allocator_pair& memory, const std::array<int, 3>& in, const conversion_cell& cell,
               const conversion_options& options, int count, const colour_parameters& colours)
        : conversion_stage(memory),
          in_(in),
          row_(cell.choose(options.use_float).choose(options.plain_rows)),
          first_plane_(cell.luma_passes ? 1 : 0),
          count_(count),
          colours_(colours) {}

    void make_row(slice_rows& rows, int y, uint8_t* const* out) const override {
        std::array<const uint8_t*, 3> in{};
        for (int plane = first_plane_; plane < 3 && in_[plane] != no_plane; ++plane)
            in[plane] = rows.row(in_[plane], y);
        // These are the planes that the row makes.
        const std::array<uint8_t*, 4> planes{nullptr, out[0], out[1], out[2]};
        row_(planes.data() + 1 - first_plane_, in.data(), count_, colours_);
    }

private:
    const std::array<int, 3> in_;
    const conversion_row row_;
    const int first_plane_;
    const int count_;
    const colour_parameters& colours_;
};

// A component that the source does not have, or a border.
class flat_stage final : public conversion_stage {
public:
    flat_stage(const allocator_pair& memory, int count, int depth, int value)
        : conversion_stage(memory), count_(count), depth_(depth), value_(value) {}

    void make_row(slice_rows&, int, uint8_t* const* out) const override {
        if (depth_ > 8)
            std::fill_n(reinterpret_cast<uint16_t*>(out[0]), count_, static_cast<uint16_t>(value_));
        else
            std::memset(out[0], value_, count_);
    }

private:
    const int count_, depth_, value_;
};

// Follows the picture from stage to stage.
class planner {
public:
    planner(const allocator_pair& memory, const picture_format& source, const picture_format& destination,
            const conversion_options& options, conversion_plan& plan)
        : memory_(memory),
          source_(source),
          destination_(destination),
          format_(destination.layout),
          options_(options),
          plan_(plan),
          model_(source.layout.model),
          full_range_(source.full_range || model_ == colour_model::xyz) {
        for (int p = 0; p < 3; ++p) {
            const plane_shape_t& shape = source.layout.planes[p];
            if (p < source.layout.plane_count)
                plan.planes.push_back(
                    {.row_bytes = static_cast<int>(shape.row_bytes(source.width)),
                     .rows = static_cast<int>((source.height + shape.rows - 1) / shape.rows)});
            else
                plan.planes.push_back({});
        }
        for (int c = 0; c < 3; ++c) {
            const subsampling_t s = source.layout.subsampling(c);
            components_[c] = {c, static_cast<int>(source.width / s.x), static_cast<int>(source.height / s.y),
                              s, source.layout.bits(c)};
        }
    }

    // More bits and samples come first, fewer of them last: the order decides how results are rounded.
    bool plan() {
        if (repack()) return true;
        if (!unpack()) return false;
        const int depth = components_[0].depth;
        // Chroma only gains or loses bits, which keeps grey as it is whatever the levels are.
        for_each([&](int c) { change_depth(c, depth, true); });
        if (format_.depth > depth) for_each([&](int c) { change_depth(c, format_.depth, full_range_); });
        change_subsampling(std::greater()); // where the format has more samples
        if (model_ != format_.model && (is_planar() || !packing_cell()) && !change_model()) return false;
        change_subsampling(std::less()); // where it has fewer
        resize();
        for_each([&](int c) { change_depth(c, format_.depth, full_range_); });
        return pack();
    }

private:
    template <class Action> void for_each(Action action) {
        const int count = model_ == format_.model ? format_.components : 3;
        for (int c = 0; c < count; ++c) action(c);
    }

    sample_levels levels(int c, int depth) const { return levels_of(model_, c, depth, full_range_); }

    template <class Stage, class... Arguments>
    int add_plane(int row_bytes, int rows, const Arguments&... arguments) {
        plan_.planes.push_back(
            {.row_bytes = row_bytes, .rows = rows, .stage = make_object<Stage>(memory_, arguments...)});
        return static_cast<int>(plan_.planes.size()) - 1;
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

    // Other sizes do with taps for 8 bits. Only widths of twice or four times the samples get the taps that
    // chroma has on its way to another subsampling.
    void resize() {
        for_each([&](int c) {
            const component_plane& component = components_[c];
            const int to = static_cast<int>(destination_.width) / component.subsampling.x;
            const bool plain_factor = to == 2 * component.width || to == 4 * component.width;
            change_width(c, to, plain_factor ? component.depth : 8);
        });
        for_each([&](int c) {
            change_height(c, static_cast<int>(destination_.height) / components_[c].subsampling.y, 8);
        });
    }

    bool is_planar() const { return format_.packing == packing_t::planar; }

    const colour_parameters& add_colours(colour_model from, colour_model to, int depth) {
        plan_.colours.push_back(
            make_object<colour_parameters>(memory_, colour_change{.from = from,
                                                                  .to = to,
                                                                  .depth = depth,
                                                                  .full_range = full_range_,
                                                                  .source = source_.colour,
                                                                  .destination = destination_.colour}));
        return *plan_.colours.back();
    }

    // The planes of a layout in one step from those that are given.
    std::array<int, 3> add_cell(const conversion_cell& cell, const std::array<int, 3>& in,
                                const format_layout& to, int width, int height) {
        std::array<int, 3> out = in;
        const int first = cell.luma_passes ? 1 : 0;
        const int count = width / to.subsampling(first).x;
        const colour_parameters& colours = add_colours(cell.from.model, cell.to.model, to.depth);
        for (int p = first; p < to.plane_count; ++p) {
            const plane_shape_t& shape = to.planes[p];
            out[p] = static_cast<int>(plan_.planes.size());
            plan_.planes.push_back({.row_bytes = static_cast<int>(shape.row_bytes(width)),
                                    .rows = (height + shape.rows - 1) / shape.rows,
                                    .stage = {},
                                    .made_with_last = p > first});
        }
        plan_.planes[out[first]].stage = make_object<cell_stage>(memory_, in, cell, options_, count, colours);
        return out;
    }

    // The whole conversion, when only the order in memory differs.
    bool repack() {
        const format_layout& from = source_.layout;
        if (from.packing == packing_t::planar || is_planar() || from.luma != format_.luma ||
            from.chroma != format_.chroma || source_.width != destination_.width ||
            source_.height != destination_.height || from.depth != format_.depth)
            return false;
        plan_.destination = {0, 1, 2};
        if (cell_end::of(from) == cell_end::of(format_)) return true;
        const conversion_cell* cell = find_conversion(cell_end::of(from), from.depth, cell_end::of(format_));
        if (!cell) return false;
        plan_.destination = add_cell(*cell, source_planes(), format_, source_.width, source_.height);
        return true;
    }

    std::array<int, 3> source_planes() const {
        std::array<int, 3> planes{0, 1, 2};
        std::fill(planes.begin() + source_.layout.plane_count, planes.end(), no_plane);
        return planes;
    }

    // Makes three planes of the source, in the destination's colours if there is a direct way.
    bool unpack() {
        const format_layout& from = source_.layout;
        if (from.packing == packing_t::planar) {
            for (int c = from.components; c < 3; ++c) add_neutral(c);
            return true;
        }
        for (const colour_model model : {format_.model, from.model}) {
            const conversion_cell* cell =
                find_conversion(cell_end::of(from), from.depth, {model, packing_t::planar});
            if (!cell) continue;
            format_layout planes = planar_layout(model, from.depth, from.chroma);
            planes.luma = from.luma;
            planes.planes[0].pixels = from.luma.x;
            const std::array<int, 3> out =
                add_cell(*cell, source_planes(), planes, source_.width, source_.height);
            for (int c = 0; c < 3; ++c) components_[c].plane = out[c];
            model_ = model;
            return true;
        }
        return false;
    }

    void add_neutral(int c) {
        component_plane& component = components_[c];
        if (format_.model == colour_model::yuv) component.subsampling = format_.chroma;
        component.width = (source_.width + component.subsampling.x - 1) / component.subsampling.x;
        component.height = (source_.height + component.subsampling.y - 1) / component.subsampling.y;
        component.plane = add_plane<flat_stage>(component.width * component.sample_size(), component.height,
                                                component.width, component.depth, 1 << (component.depth - 1));
    }

    const conversion_cell* packing_cell() const {
        return find_conversion({model_, packing_t::planar}, components_[0].depth, cell_end::of(format_));
    }

    std::array<int, 3> component_planes() const {
        return {components_[0].plane, components_[1].plane, components_[2].plane};
    }

    bool change_model() {
        const component_plane& luma = components_[0];
        const conversion_cell* cell =
            find_conversion({model_, packing_t::planar}, luma.depth, {format_.model, packing_t::planar});
        if (!cell) return false;
        const format_layout planes = planar_layout(format_.model, static_cast<uint8_t>(luma.depth));
        const std::array<int, 3> out = add_cell(*cell, component_planes(), planes, luma.width, luma.height);
        for (int c = 0; c < 3; ++c) components_[c].plane = out[c];
        model_ = format_.model;
        return true;
    }

    bool pack() {
        plan_.destination = component_planes();
        if (is_planar()) return true;
        const conversion_cell* cell = packing_cell();
        if (!cell) return false;
        plan_.destination = add_cell(*cell, component_planes(), format_, static_cast<int>(destination_.width),
                                     static_cast<int>(destination_.height));
        return true;
    }

    const allocator_pair memory_;
    const picture_format &source_, &destination_;
    const format_layout& format_; // the destination's
    const conversion_options& options_;
    conversion_plan& plan_;
    colour_model model_;
    bool full_range_;
    std::array<component_plane, 3> components_;
};

} // namespace

bool plan_conversion(const allocator_pair& memory, const picture_format& source,
                     const picture_format& destination, const conversion_options& options,
                     conversion_plan& plan) {
    plan.planes.clear();
    plan.colours.clear();
    return planner(memory, source, destination, options, plan).plan();
}
