#include "convert/conversion_plan.hpp"

#include "convert/conversion_cells.hpp"
#include "convert/conversion_stages.hpp"

#include <algorithm>
#include <functional>
#include <utility>

namespace hevc::convert {

namespace {

using enum colour_model;

constexpr cell_end planes_of(colour_model model) { return {model, packing_t::planar}; }

// Planes as they come out of a packed format.
format_layout planes_like(const format_layout& packed, colour_model model) {
    format_layout planes = planar_layout(model, packed.depth, packed.chroma);
    planes.luma = packed.luma;
    planes.planes[0].pixels = packed.luma.x;
    return planes;
}

bool is_full_range(const picture_format& picture) {
    return picture.full_range || picture.layout.model == xyz || picture.layout.packing == packing_t::y32f;
}

constexpr bool is_real(packing_t packing) { return packing == packing_t::b32f || packing == packing_t::y32f; }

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
          full_range_(is_full_range(source)),
          wants_full_range_(is_full_range(destination)),
          takes_one_field_(options.vertical_chroma_mode > 1),
          mixed_rows_(source.progressive || takes_one_field_ ? filtered_rows::all
                                                             : filtered_rows::same_field),
          colour_(source.colour),
          // X'Y'Z' has no colours of its own choice.
          wanted_colour_(format_.model == xyz ? source.colour : destination.colour) {
        for (int c = 0; c < 3; ++c) {
            const subsampling_t s = source.layout.subsampling(c);
            components_[c] = {.plane = c,
                              .width = int(source.width / s.x),
                              .height = int(source.height / s.y),
                              .subsampling = s,
                              .depth = source.layout.bits(c),
                              .above = int(source.margins.top / s.y),
                              .below = int(source.margins.bottom / s.y)};
        }
    }

    // More bits and samples come first, fewer of them last: the order decides how results are rounded.
    bool plan() {
        add_source();
        if (repack()) return true;
        if (!unpack()) return false;

        // Chroma only gains or loses bits, which keeps grey as it is whatever the levels are.
        const int depth = components_[0].depth;
        for_each([&](int c) { change_range(c, depth, true, true); });
        // Colours become X'Y'Z' in full range, and are back before their levels change.
        if (format_.model == xyz && !full_range_)
            set_range(std::max<int>(depth, format_.depth), true);
        else if (format_.depth > depth)
            set_range(format_.depth, model_ == xyz || wants_full_range_);

        // Where the format has more samples.
        change_subsampling(std::greater(), wants_new_colours() || has_oblong_chroma());
        if (takes_one_field_) smooth();
        if (wants_new_colours() && !change_colours()) return false;
        if (!change_luma()) return false;
        if (model_ != format_.model && !can_pack()) {
            if (is_smooth_[1]) smooth(); // before luma becomes part of all components
            if (!change_colours()) return false;
        }
        change_subsampling(std::less(), false); // where there are fewer
        resize();
        if (options_.field_swap && !takes_one_field_) for_each([&](int c) { swap_fields(c); });
        smooth();
        if (!packs_bytes_of_deep()) set_range(format_.depth, wants_full_range_);
        return pack();
    }

    // One row of each plane that goes all around the picture.
    bool plan_borders() {
        model_ = format_.model;
        full_range_ = wants_full_range_;
        const int width = int(destination_.width + options_.border_left + options_.border_right);
        for (int c = 0; c < 3; ++c) {
            const sample_levels range = levels(c, format_.depth);
            const bool neutral = model_ == yuv && c > 0;
            const subsampling_t s = format_.subsampling(c);
            components_[c] = {
                .width = (width + s.x - 1) / s.x, .height = 1, .subsampling = s, .depth = format_.depth};
            add_flat(c, neutral ? 1 << (format_.depth - 1) : range.black);
        }
        const std::array<int, 3> picture = plan_.destination;
        const bool done = pack(width, 1);
        plan_.black = std::exchange(plan_.destination, picture);
        return done;
    }

private:
    // Spares chroma the way where only luma is wanted.
    template <class Action> void for_each(Action action) {
        const int count = model_ == format_.model && !wants_new_colours() ? format_.components : 3;
        for (int c = 0; c < count; ++c) action(c);
    }

    bool wants_planes() const { return format_.packing == packing_t::planar; }
    // Within one model; else they are part of the step between two.
    bool wants_new_colours() const {
        return model_ == format_.model && model_ != xyz && !mean_the_same(colour_, wanted_colour_);
    }
    bool has_oblong_chroma() const {
        return options_.square_chroma && std::any_of(components_.begin(), components_.end(), [](auto& c) {
                   return c.subsampling.x != c.subsampling.y;
               });
    }
    bool changes_luma() const { return options_.brightness != 0 || options_.sharpness != 0; }
    sample_levels levels(int c, int depth) const { return levels_of(model_, c, depth, full_range_); }
    std::array<int, 3> component_planes() const {
        return {components_[0].plane, components_[1].plane, components_[2].plane};
    }

    void add_source() {
        const auto& [left, top, right, bottom] = source_.margins;
        for (int p = 0; p < source_planes; ++p) {
            const plane_shape_t& shape = source_.layout.planes[p];
            plan_.planes.push_back({.row_bytes = int(shape.row_bytes(source_.width)),
                                    .rows = int((source_.height + shape.rows - 1) / shape.rows),
                                    .above = int(top / shape.rows),
                                    .below = int(bottom / shape.rows)});
        }
    }

    // The component as a stage changes it.
    template <class Stage, class... Arguments>
    void add_stage(int c, component_plane changed, const Arguments&... arguments) {
        plan_.planes.push_back({.row_bytes = changed.width * changed.sample_size(),
                                .rows = changed.height,
                                .stage = make_object<Stage>(memory_, arguments...),
                                .above = changed.above,
                                .below = changed.below});
        changed.plane = int(plan_.planes.size()) - 1;
        components_[c] = changed;
    }

    void add_flat(int c, int value) {
        const component_plane& component = components_[c];
        add_stage<flat_stage>(c, component, component.width, component.depth, value);
    }

    void change_range(int c, int depth, bool from_full, bool to_full) {
        const component_plane in = components_[c];
        if (in.depth == depth && from_full == to_full) return;
        // Other maps leave neutral chroma neutral without being told.
        const bool has_neutral =
            model_ == yuv && c > 0 && (from_full != to_full || (!to_full && depth > in.depth));
        const auto range = [&](int bits, bool full) {
            return range_map::range{levels_of(model_, c, bits, full), bits, has_neutral};
        };
        const range_map map = range_map::make(range(in.depth, from_full), range(depth, to_full));
        component_plane changed = in;
        changed.depth = depth;
        add_stage<range_stage>(c, changed, in, depth, map, options_.plain_rows);
    }
    void set_range(int depth, bool full) {
        for_each([&](int c) { change_range(c, depth, full_range_, full); });
        full_range_ = full;
    }

    void change_width(int c, int width, int tap_depth, const filter_shape& shape) {
        const component_plane in = components_[c];
        if (in.width == width) return;
        component_plane changed = in;
        changed.width = width;
        add_stage<width_stage>(c, changed, in, width, tap_depth, levels(c, in.depth), shape,
                               options_.plain_rows);
    }

    void change_height(int c, int height, int tap_depth, const filter_shape& shape, filtered_rows from) {
        const component_plane in = components_[c];
        component_plane changed = in;
        changed.height = height;
        changed.above = int(int64_t{in.above} * height / in.height);
        changed.below = int(int64_t{in.below} * height / in.height);
        add_stage<height_stage>(c, changed, in, height, tap_depth, levels(c, in.depth), shape, from,
                                options_.plain_rows);
    }

    // Brings the factors to the format's, or to 1, where those of the picture compare like this. Pictures
    // that get enlarged may have any size: a begun group of samples counts whole, so that no plane is empty.
    template <class Compare> void change_subsampling(Compare compare, bool to_one) {
        const auto wanted = [&](int c) { return to_one ? subsampling_t{} : format_.subsampling(c); };
        for_each([&](int c) {
            if (compare(components_[c].subsampling.y, wanted(c).y)) filter_vertically(c, wanted(c).y);
        });
        for_each([&](int c) {
            component_plane& component = components_[c];
            const uint8_t to = wanted(c).x;
            if (!compare(component.subsampling.x, to)) return;
            const uint8_t from = std::exchange(component.subsampling.x, to);
            change_width(c, (component.width * from + to - 1) / to, component.depth,
                         chroma_filter(c, from, to, &sample_siting::x));
        });
    }

    // Only samples of 8 bits do with fewer taps, which are the same wherever samples lie.
    filter_shape chroma_filter(int c, int from, int to, float sample_siting::*direction) const {
        const bool widens = from > to && direction == &sample_siting::x;
        const int mode = components_[c].depth > 8 ? 0 : options_.filter_mode;
        if (mode == 2) return {.taps = 1};
        if (mode == 1 && !widens) return {.taps = 2};
        return {.weights = options_.resample_filter, .shift = siting_shift(c, from, to, direction)};
    }

    // In input samples, from where the middles of all samples lie on each other.
    double siting_shift(int c, int from, int to, float sample_siting::*direction) const {
        if (!options_.siting_override) return 0;
        const auto siting = [&](const picture_format& picture) {
            return (c ? picture.chroma_siting : picture.luma_siting).*direction;
        };
        const int ratio = std::max(from, to) / std::min(from, to);
        // The first of more samples counts from its input, one for some inputs from that before their middle.
        const double centred = from > to ? (1.0 / ratio - 1) / 2 : 0.5;
        return ratio * siting(destination_) - siting(source_) - centred;
    }

    // Changes the factor by which a component has fewer rows. The options for chroma may have all components
    // pass here, but change each only once.
    void filter_vertically(int c, uint8_t to) {
        component_plane& component = components_[c];
        const uint8_t from = std::exchange(component.subsampling.y, to);
        filter_shape shape{.weights = options_.resample_filter};
        filtered_rows rows = mixed_rows_;
        const uint32_t mode = std::exchange(is_smooth_[c], true) ? 0 : options_.vertical_chroma_mode;
        if (mode == 0) {
            shape = chroma_filter(c, from, to, &sample_siting::y);
        } else if (mode == 1) {
            shape = {.weights = 5, .taps = from == to ? 3 : 4}; // the wider Gaussian
        } else {
            const bool first = mode == 2;
            rows = first != options_.field_swap ? filtered_rows::first_field : filtered_rows::second_field;
            shape.shift = first ? 0.25 : -0.25; // from the middle of both fields, in rows of one
        }
        change_height(c, (component.height * from + to - 1) / to, component.depth, shape, rows);
    }
    void smooth() {
        if (options_.vertical_chroma_mode == 0) return;
        for_each([&](int c) {
            if (!is_smooth_[c]) filter_vertically(c, components_[c].subsampling.y);
        });
    }

    // Other sizes do with taps for 8 bits. Only widths of twice or four times the samples, or of a half or a
    // quarter, get the taps that chroma has on its way to another subsampling.
    void resize() {
        const auto change_widths = [&] {
            for_each([&](int c) {
                const component_plane& component = components_[c];
                const int from = component.width, to = int(destination_.width) / component.subsampling.x;
                const bool plain_factor =
                    to == 2 * from || to == 4 * from || from == 2 * to || from == 4 * to;
                change_width(c, to, plain_factor ? component.depth : 8,
                             {.weights = options_.resample_filter});
            });
        };
        const bool shrinks = source_.height > destination_.height;
        if (!shrinks) change_widths();
        for_each([&](int c) {
            const int to = int(destination_.height) / components_[c].subsampling.y;
            if (components_[c].height == to) return;
            change_height(c, to, 8, {.weights = options_.resample_filter}, mixed_rows_);
        });
        if (shrinks) change_widths();
    }

    void swap_fields(int c) {
        const component_plane in = components_[c];
        add_stage<field_swap_stage>(c, in, in.plane, in.width * in.sample_size(), in.height);
    }

    bool change_luma() {
        if (!changes_luma()) return true;
        if (model_ != yuv) return false;
        const component_plane& luma = components_[0];
        if (options_.brightness)
            add_stage<luma_stage>(0, luma, luma, luma_change::brightness(options_.brightness, luma.depth));
        if (options_.sharpness)
            add_stage<luma_stage>(0, luma, luma, luma_change::sharpness(options_.sharpness, luma.depth));
        return true;
    }

    const colour_parameters& add_colours(const conversion_cell& cell, int depth) {
        plan_.colours.push_back(make_object<colour_parameters>(
            memory_, colour_change{.from = cell.from.model,
                                   .to = cell.to.model,
                                   .depth = depth,
                                   .full_range = full_range_,
                                   .source = colour_,
                                   .destination = wanted_colour_,
                                   .full_range_of_bytes = wants_full_range_,
                                   .real = is_real(cell.from.packing) || is_real(cell.to.packing),
                                   .rgb_follows_power = options_.rgb_transfer_mode != 0}));
        const bool only_repacks = cell.from.model == cell.to.model && cell.from.packing != cell.to.packing;
        if (!only_repacks) colour_ = wanted_colour_;
        return *plan_.colours.back();
    }

    // The planes of a layout in one step from those that are given.
    std::array<int, 3> add_cell(const conversion_cell& cell, const std::array<int, 3>& in,
                                const format_layout& to, int width, int height) {
        const colour_parameters& colours =
            add_colours(cell, cell.makes_bytes_of_deep ? components_[0].depth : to.depth);
        const bool needs_real = to.model == rgb ? colours.to_rgb.needs_real : colours.to_yuv.needs_real;

        std::array<int, 3> out{in[0], no_plane, no_plane};
        const int first = cell.luma_passes ? 1 : 0;
        const int above = plan_.planes[in[first]].above, below = plan_.planes[in[first]].below;
        for (int p = first; p < to.plane_count; ++p) {
            const plane_shape_t& shape = to.planes[p];
            out[p] = int(plan_.planes.size());
            plan_.planes.push_back({.row_bytes = int(shape.row_bytes(width)),
                                    .rows = (height + shape.rows - 1) / shape.rows,
                                    .made_with_last = p > first,
                                    .above = above,
                                    .below = below});
        }
        const std::array<int, 3> used = first ? std::array{in[1], in[2], no_plane} : in;
        plan_.planes[out[first]].stage = make_object<cell_stage>(
            memory_, used, cell.choose(options_.use_float || needs_real).choose(options_.plain_rows),
            width / to.subsampling(first).x, colours);
        return out;
    }

    // One cell, or two that meet in RGB.
    struct way {
        const conversion_cell *first = nullptr, *second = nullptr;
        explicit operator bool() const { return first != nullptr; }
    };
    way find_way(cell_end from, int depth, cell_end to) const {
        const row_set& rows = best_rows();
        if (const conversion_cell* cell = rows.find_conversion(from, depth, to)) return {cell};
        // What begins or ends as real numbers is not rounded in between.
        const bool real = options_.use_float || is_real(from.packing) || is_real(to.packing);
        for (const packing_t packing : {packing_t::b32f, packing_t::planar}) {
            const cell_end between{rgb, packing};
            if (between == from || between == to || (packing == packing_t::b32f && !real)) continue;
            const way found{rows.find_conversion(from, depth, between),
                            rows.find_conversion(between, depth, to)};
            if (found.first && found.second) return found;
        }
        return {};
    }
    std::array<int, 3> add_way(const way& found, std::array<int, 3> planes, const format_layout& to,
                               int width, int height) {
        if (!found.second) return add_cell(*found.first, planes, to, width, height);
        const format_layout between = found.first->to.packing == packing_t::planar
                                          ? planar_layout(rgb, to.depth)
                                          : find_format("B32F")->layout;
        planes = add_cell(*found.first, planes, between, width, height);
        return add_cell(*found.second, planes, to, width, height);
    }

    std::array<int, 3> all_source_planes() const {
        std::array<int, 3> planes{0, 1, 2};
        std::fill(planes.begin() + source_.layout.plane_count, planes.end(), no_plane);
        return planes;
    }

    // The whole conversion, when only the order in memory differs or one step does it all.
    bool repack() {
        const format_layout& from = source_.layout;
        if (from.packing == packing_t::planar || wants_planes() || from.luma != format_.luma ||
            from.chroma != format_.chroma || source_.width != destination_.width ||
            source_.height != destination_.height || full_range_ != wants_full_range_ ||
            wants_new_colours() || has_oblong_chroma() || changes_luma() || options_.vertical_chroma_mode ||
            options_.field_swap)
            return false;
        plan_.destination = all_source_planes();
        if (from == format_) return true;
        const conversion_cell* cell =
            best_rows().find_conversion(cell_end::of(from), from.depth, cell_end::of(format_));
        if (!cell) return false;
        plan_.destination =
            add_cell(*cell, plan_.destination, format_, int(source_.width), int(source_.height));
        return true;
    }

    // Makes three planes of the source, in the destination's colours if there is a direct way.
    bool unpack() {
        const format_layout& from = source_.layout;
        if (from.packing == packing_t::planar) {
            for (int c = from.components; c < 3; ++c) {
                component_plane& component = components_[c];
                if (format_.model == yuv) component.subsampling = format_.chroma;
                const auto [x, y] = component.subsampling;
                component.width = (component.width + x - 1) / x;
                component.height = (component.height + y - 1) / y;
                add_flat(c, 1 << (component.depth - 1));
            }
            return true;
        }
        // Full range comes before X'Y'Z', floats follow straight from X'Y'Z', and brightness needs luma.
        const bool keeps_model =
            format_.model == xyz ? !full_range_ : model_ == xyz && is_real(format_.packing);
        const colour_model wanted = changes_luma() ? yuv : keeps_model ? model_ : format_.model;
        const bool may_pass_rgb = !changes_luma() || from.depth == 8; // deep RGB has no luma to change
        for (const colour_model model : {wanted, from.model}) {
            const way found = find_way(cell_end::of(from), from.depth, planes_of(model));
            if (!found || (found.second && !may_pass_rgb)) continue;
            set_planes(add_way(found, all_source_planes(), planes_like(from, model), int(source_.width),
                               int(source_.height)));
            model_ = model;
            return true;
        }
        return false;
    }

    void set_planes(const std::array<int, 3>& planes) {
        for (int c = 0; c < 3; ++c) components_[c].plane = planes[c];
    }

    // Three planes in the destination's model and colours.
    bool change_colours() {
        const component_plane& luma = components_[0];
        const way found = find_way(planes_of(model_), luma.depth, planes_of(format_.model));
        if (!found) return false;
        set_planes(add_way(found, component_planes(), planar_layout(format_.model, uint8_t(luma.depth)),
                           luma.width, luma.height));
        // Chroma that the source did not have may have been a column or row larger.
        for (component_plane& component : components_) {
            component.width = luma.width;
            component.height = luma.height;
        }
        model_ = format_.model;
        return true;
    }

    way packing_way() const {
        return find_way(planes_of(model_), components_[0].depth, cell_end::of(format_));
    }
    // Whether packing can change the colours, too. The levels of X'Y'Z' change after them.
    bool can_pack() const {
        if (wants_planes() || (model_ == xyz && !wants_full_range_)) return false;
        if (packs_bytes_of_deep()) return only_levels_follow();
        const way found = packing_way();
        return found && (!found.second || is_real(format_.packing) || format_.model == xyz);
    }

    // Whether the step that packs the picture also brings its samples to 8 bits.
    bool packs_bytes_of_deep() const {
        const way found = packing_way();
        return found && found.first->makes_bytes_of_deep;
    }
    // Whether R, G and B of more bits would only get other levels before they are packed. The one step that
    // does all has no room for the largest factors.
    bool only_levels_follow() const {
        const component_plane& luma = components_[0];
        return luma.width == int(destination_.width) && luma.height == int(destination_.height) &&
               !options_.field_swap && !options_.vertical_chroma_mode &&
               !yuv_to_rgb::make(yuv_to_rgb_matrix(colour_, wanted_colour_), luma.depth, full_range_)
                    .needs_real;
    }

    bool pack() { return pack(int(destination_.width), int(destination_.height)); }
    bool pack(int width, int height) {
        plan_.destination = component_planes();
        if (wants_planes()) return true;
        const way found = packing_way();
        if (!found) return false;
        plan_.destination = add_way(found, component_planes(), format_, width, height);
        return true;
    }

    const allocator_pair memory_;
    const picture_format &source_, &destination_;
    const format_layout& format_; // the destination's
    const conversion_options& options_;
    conversion_plan& plan_;

    // What the picture is at this point, and is to be.
    colour_model model_;
    bool full_range_;
    const bool wants_full_range_;
    const bool takes_one_field_;     // by the options, before anything else looks at more than one row
    const filtered_rows mixed_rows_; // by vertical filters
    colour_description colour_;
    const colour_description wanted_colour_;
    std::array<component_plane, 3> components_;
    std::array<bool, 3> is_smooth_{};
};

} // namespace

bool plan_conversion(const allocator_pair& memory, const picture_format& source,
                     const picture_format& destination, const conversion_options& options,
                     conversion_plan& plan) {
    plan.planes.clear();
    plan.colours.clear();
    planner planner(memory, source, destination, options, plan);
    return planner.plan() && (!options.has_borders() || planner.plan_borders());
}

} // namespace hevc::convert
