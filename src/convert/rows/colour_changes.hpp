// What rows do with colours between two packings: each takes a group of Y, Cb, Cr or R, G, B and makes the
// other. Alpha stays with them.
#pragma once

#include "convert/rows/packing_rows.hpp"

namespace hevc::convert {
inline namespace SIMD_SET {

template <class Group, class Number>
SIMD_INLINE auto with_alpha_of(const Group& from, Number first, Number second, Number third) {
    if constexpr (Group::has_alpha && std::is_same_v<Number, typename Group::number>)
        return sample_group<"RGBA", Number>{{first, second, third, from.alpha()}};
    else
        return sample_group<"RGB", Number>{{first, second, third}};
}

// Samples of 8 bits, in numbers of 16 bits.
class fixed_rgb_of_yuv {
public:
    explicit fixed_rgb_of_yuv(const colour_parameters& colours) : to_rgb_(colours.to_rgb) {}

    template <class Lane, class Group> SIMD_INLINE auto change(const Group& in) const {
        using small = typename Lane::small;
        const small y = Lane::to_small(in.template get<0>());
        const small cb = Lane::to_small(in.template get<1>()) - int16_t{128};
        const small cr = Lane::to_small(in.template get<2>()) - int16_t{128};
        const auto product = [](small value, const colour_factor& f)
                                 SIMD_INLINE_LAMBDA { return Lane::high_product(value, f.fixed, f.shift); };
        const auto add = [&](small products, int shift) SIMD_INLINE_LAMBDA {
            const small value = y + Lane::shift_rounded(products, shift);
            return Lane::to_sample(Lane::clip(value, int16_t(to_rgb_.black), int16_t(to_rgb_.white)));
        };
        const small green = product(cb, to_rgb_.cb_to_g) + product(cr, to_rgb_.cr_to_g);
        return with_alpha_of(in, add(product(cr, to_rgb_.cr_to_r), to_rgb_.r_shift),
                             add(green, to_rgb_.g_shift), add(product(cb, to_rgb_.cb_to_b), to_rgb_.b_shift));
    }

private:
    const yuv_to_rgb to_rgb_;
};

class fixed_yuv_of_rgb {
public:
    explicit fixed_yuv_of_rgb(const colour_parameters& colours) : to_yuv_(colours.to_yuv) {}

    template <class Lane, class Group> SIMD_INLINE auto change(const Group& in) const {
        using small = typename Lane::small;
        const small r = Lane::to_small(in.template get<0>()), g = Lane::to_small(in.template get<1>()),
                    b = Lane::to_small(in.template get<2>());
        const auto product = [](small value, const colour_factor& f)
                                 SIMD_INLINE_LAMBDA { return Lane::high_product(value, f.fixed, f.shift); };
        const auto sample = [&](small value, float white) SIMD_INLINE_LAMBDA {
            return Lane::to_sample(Lane::clip(value, int16_t(to_yuv_.black), int16_t(white)));
        };
        const small products = product(r, to_yuv_.r) + product(g, to_yuv_.g) + product(b, to_yuv_.b);
        const small y = Lane::shift_rounded(products, to_yuv_.luma_shift);
        const auto chroma = [&](small rest, const colour_factor& f) SIMD_INLINE_LAMBDA {
            const small value = Lane::shift_rounded(product(rest, f), to_yuv_.chroma_shift) + int16_t{128};
            return sample(value, to_yuv_.chroma_white);
        };
        return with_alpha_of(in, sample(y, to_yuv_.luma_white), chroma(b - y, to_yuv_.b_to_cb),
                             chroma(r - y, to_yuv_.r_to_cr));
    }

private:
    const rgb_to_yuv to_yuv_;
};

// Samples of any depth, in real numbers that count as the samples do.
template <class Lane> using real_colours = std::array<typename Lane::real, 3>;

class real_rgb_of_yuv {
public:
    explicit real_rgb_of_yuv(const colour_parameters& colours) : to_rgb_(colours.to_rgb) {}

    template <class Lane> SIMD_INLINE real_colours<Lane> change(const real_colours<Lane>& yuv) const {
        const auto in_range = [&](typename Lane::real value) SIMD_INLINE_LAMBDA {
            return Lane::clip(value, to_rgb_.black, to_rgb_.white);
        };
        const auto [r, g, b] =
            unclipped<Lane>(yuv[0], yuv[1] - to_rgb_.chroma_zero, yuv[2] - to_rgb_.chroma_zero);
        return {in_range(r), in_range(g), in_range(b)};
    }
    template <class Lane, class Real = typename Lane::real>
    SIMD_INLINE real_colours<Lane> unclipped(const Real& y, const Real& cb, const Real& cr) const {
        return {y + cr * to_rgb_.cr_to_r.real, y + cb * to_rgb_.cb_to_g.real + cr * to_rgb_.cr_to_g.real,
                y + cb * to_rgb_.cb_to_b.real};
    }

private:
    const yuv_to_rgb to_rgb_;
};

class real_yuv_of_rgb {
public:
    explicit real_yuv_of_rgb(const colour_parameters& colours) : to_yuv_(colours.to_yuv) {}

    template <class Lane> SIMD_INLINE real_colours<Lane> change(const real_colours<Lane>& rgb) const {
        const auto& [r, g, b] = rgb;
        const auto y = r * to_yuv_.r.real + g * to_yuv_.g.real + b * to_yuv_.b.real;
        const auto chroma = [&](typename Lane::real rest, const colour_factor& f) SIMD_INLINE_LAMBDA {
            return Lane::clip(rest * f.real + to_yuv_.chroma_zero, to_yuv_.black, to_yuv_.chroma_white);
        };
        return {Lane::clip(y, to_yuv_.black, to_yuv_.luma_white), chroma(b - y, to_yuv_.b_to_cb),
                chroma(r - y, to_yuv_.r_to_cr)};
    }

private:
    const rgb_to_yuv to_yuv_;
};

// Within one colour model, to other primaries or luma weights.
class other_real_colours {
public:
    explicit other_real_colours(const colour_parameters& colours) : planes_(colours.planes) {}

    template <class Lane> SIMD_INLINE real_colours<Lane> change(const real_colours<Lane>& in) const {
        const auto plane = [&](const plane_matrix& m) SIMD_INLINE_LAMBDA {
            const auto [first, second, third] = m.factors;
            return Lane::clip(in[0] * first + m.base + in[1] * second + in[2] * third, m.black, m.white);
        };
        return {plane(planes_[0]), plane(planes_[1]), plane(planes_[2])};
    }

private:
    const std::array<plane_matrix, 3> planes_;
};

class same_real_colours {
public:
    explicit same_real_colours(const colour_parameters&) {}
    template <class Lane>
    SIMD_INLINE const real_colours<Lane>& change(const real_colours<Lane>& colours) const {
        return colours;
    }
};

// Where real colours come from and go to: whole samples, or floats. R, G, B and luma lie between 0 and 1, and
// chroma around 0: hosts know neutral chroma as half a step below, too. Rounded, both are neutral.
template <class Sample> struct as_samples {
    template <class Lane, int Component>
    static SIMD_INLINE typename Lane::real read(typename Lane::template of<Sample> sample) {
        return Lane::to_real(sample);
    }
    template <class Lane, int Component> static SIMD_INLINE auto write(typename Lane::real value) {
        return Lane::template nearest<Sample>(value);
    }
};
template <colour_model Model, bool RoundsAll = false> struct as_floats {
    static constexpr float zero(int component) {
        return Model == colour_model::yuv && component > 0 ? 128.5f : 0.0f;
    }
    template <class Lane, int Component>
    static SIMD_INLINE typename Lane::real read(typename Lane::real value) {
        const auto steps = Lane::clip(value * 255.0f + zero(Component), 0.0f, 255.0f);
        if constexpr (RoundsAll || zero(Component) != 0)
            return Lane::to_real(Lane::template nearest<uint8_t>(steps));
        else
            return steps;
    }
    template <class Lane, int Component>
    static SIMD_INLINE typename Lane::real write(typename Lane::real value) {
        return Lane::clip((value - zero(Component)) / 255.0f, zero(Component) ? -0.5f : 0.0f, 1.0f);
    }
};

template <class Colours, class From, class To> class real_change {
public:
    explicit real_change(const colour_parameters& colours) : colours_(colours) {}

    template <class Lane, class Group> SIMD_INLINE auto change(const Group& in) const {
        const auto [a, b, c] = colours_.template change<Lane>(
            real_colours<Lane>{From::template read<Lane, 0>(in.template get<0>()),
                               From::template read<Lane, 1>(in.template get<1>()),
                               From::template read<Lane, 2>(in.template get<2>())});
        return with_alpha_of(in, To::template write<Lane, 0>(a), To::template write<Lane, 1>(b),
                             To::template write<Lane, 2>(c));
    }

private:
    const Colours colours_;
};

// Deep samples into such of 8 bits. Values are rounded to whole ones of the depth that they come from, before
// their levels change.
class rgb_bytes_of_deep_yuv {
public:
    explicit rgb_bytes_of_deep_yuv(const colour_parameters& colours)
        : to_rgb_(colours), chroma_zero_(colours.to_rgb.chroma_zero), levels_(colours.to_bytes) {}

    template <class Lane, class Group> SIMD_INLINE auto change(const Group& in) const {
        const auto [r, g, b] = to_rgb_.template unclipped<Lane>(
            Lane::to_real(in.template get<0>()), Lane::to_real(in.template get<1>(), chroma_zero_),
            Lane::to_real(in.template get<2>(), chroma_zero_));
        // Up to white, sums are multiples of 2^-16 below 2^8, which floats hold without rounding.
        const auto byte = [&](typename Lane::real value) SIMD_INLINE_LAMBDA {
            const auto level = Lane::whole(Lane::rounded(value) * levels_.factor + levels_.base);
            return Lane::to_sample(Lane::clip(level, levels_.black, levels_.white));
        };
        return with_alpha_of(in, byte(r), byte(g), byte(b));
    }

private:
    const real_rgb_of_yuv to_rgb_;
    const float chroma_zero_;
    const byte_levels levels_;
};

} // namespace SIMD_SET
} // namespace hevc::convert
