// Row templates that put samples together as a format has them in memory.
//
// A source gives the three components of any column: as they lie in planes, or as R, G and B of a YUV
// picture. The order of a format is written as hosts know it: "UYVY" takes two luma samples for one of each
// chroma. Every letter takes the next sample of its component, A is opaque and 0 is zero.
#pragma once

#include "convert/colour_parameters.hpp"
#include "convert/sample_lane.hpp"

#include <array>
#include <cstddef>
#include <limits>
#include <type_traits>
#include <utility>

template <size_t Size> struct sample_order {
    char letter[Size]{};

    consteval sample_order(const char (&text)[Size]) { std::copy_n(text, Size, letter); }

    static constexpr size_t size = Size - 1;
    static constexpr int component_of(char letter) {
        switch (letter) {
        case 'Y':
        case 'R':
            return 0;
        case 'U':
        case 'G':
            return 1;
        case 'V':
        case 'B':
            return 2;
        }
        return -1;
    }
    // How many samples of a component there are in front of a letter.
    constexpr int count(int component, size_t end = size) const {
        int result = 0;
        for (size_t i = 0; i < end; ++i) result += component_of(letter[i]) == component;
        return result;
    }
    // Columns of the component that has most of them.
    constexpr int columns() const { return std::max({count(0), count(1), count(2)}); }
};

template <class Lane, class Sample> struct samples_of_planes {
    using lane = Lane;
    std::array<const Sample*, 3> planes;

    samples_of_planes(row_inputs in, const colour_parameters&)
        : planes{reinterpret_cast<const Sample*>(in[0]), reinterpret_cast<const Sample*>(in[1]),
                 reinterpret_cast<const Sample*>(in[2])} {}

    template <int Component, int Step = 1> typename Lane::number get(int column) const {
        return Lane::template load<Step>(planes[Component] + column);
    }
};

template <class Lane, int Bits>
struct rgb_of_yuv : samples_of_planes<Lane, typename sample_numbers<Bits>::stored> {
    using planes = samples_of_planes<Lane, typename sample_numbers<Bits>::stored>;
    using sum_t = typename sample_numbers<Bits>::sum;
    using result_t = typename sample_numbers<Bits>::result;
    const colour_matrix matrix; // a copy, which no store to a row can change

    rgb_of_yuv(row_inputs in, const colour_parameters& colours)
        : planes(in, colours), matrix(colours.matrix) {}

    template <int Component, int Step = 1> result_t get(int column) const {
        const auto y = planes::template get<0, Step>(column);
        const sum_t cb = difference<1, Step>(column), cr = difference<2, Step>(column);
        if constexpr (Component == 0)
            return add(y, product(cr, matrix.cr_to_r), matrix.r);
        else if constexpr (Component == 1)
            return add(y, product(cb, matrix.cb_to_g) + product(cr, matrix.cr_to_g), matrix.g);
        else
            return add(y, product(cb, matrix.cb_to_b), matrix.b);
    }

protected:
    template <int Component, int Step> sum_t difference(int column) const {
        return planes::template get<Component, Step>(column) - matrix.chroma_zero;
    }

private:
    static sum_t product(sum_t difference, const chroma_factor& factor) {
        return Lane::high_product(difference, factor.high, factor.low, factor.shift);
    }
    result_t add(int y, sum_t products, const colour_sum& form) const {
        const sum_t rounded = products + form.rounding;
        const result_t value = y + Lane::shift_right(rounded, form.shift);
        return Lane::template clip<result_t>(value, matrix.black, matrix.white);
    }
};

// 8-bit samples as real numbers: R, G, B and Y from 0 to 1, chroma around 0.
template <class Lane> struct unit_rgb : samples_of_planes<Lane, uint8_t> {
    using samples_of_planes<Lane, uint8_t>::samples_of_planes;

    template <int Component, int Step = 1> typename Lane::real get(int column) const {
        return samples_of_planes<Lane, uint8_t>::template get<Component, Step>(column) / 255.0f;
    }
};

template <class Lane> struct unit_yuv : samples_of_planes<Lane, uint8_t> {
    using samples_of_planes<Lane, uint8_t>::samples_of_planes;

    template <int Component, int Step = 1> typename Lane::real get(int column) const {
        const typename Lane::real value =
            samples_of_planes<Lane, uint8_t>::template get<Component, Step>(column);
        if constexpr (Component == 0) return value / 255.0f;
        // Hosts know neutral chroma as half a step below 0.
        return std::max((value - 128.5f) / 255.0f, -0.5f);
    }
};

template <class Lane> struct unit_rgb_of_yuv : rgb_of_yuv<Lane, 8> {
    using rgb_of_yuv<Lane, 8>::rgb_of_yuv;

    template <int Component, int Step = 1> typename Lane::real get(int column) const {
        const colour_matrix& m = this->matrix;
        const typename Lane::real y = rgb_of_yuv<Lane, 8>::planes::template get<0, Step>(column);
        const typename Lane::real cb = this->template difference<1, Step>(column);
        const typename Lane::real cr = this->template difference<2, Step>(column);
        const typename Lane::real value = Component == 0   ? y + cr * m.cr_to_r.real
                                          : Component == 1 ? y + cb * m.cb_to_g.real + cr * m.cr_to_g.real
                                                           : y + cb * m.cb_to_b.real;
        return Lane::template clip<typename Lane::real>(value, m.black, m.white) / 255.0f;
    }
};

template <int Component, class Sample, class Source>
void put_component(uint8_t* out, const Source& source, int count) {
    for (int column = 0; column < count; column += Source::lane::width)
        Source::lane::template store<Sample>(out + column * sizeof(Sample),
                                             source.template get<Component>(column));
}

// Each component as a plane of its own.
template <class Source, class Sample>
void planar_row(row_outputs out, row_inputs in, int count, const colour_parameters& colours) {
    const Source source(in, colours);
    put_component<0, Sample>(out[0], source, count);
    put_component<1, Sample>(out[1], source, count);
    put_component<2, Sample>(out[2], source, count);
}

// Samples one after another, each shifted to the left.
template <class Sample, sample_order Order, int Shift = 0> struct whole_samples {
    static constexpr auto order = Order;
    static constexpr size_t size = Order.size * sizeof(Sample);

    template <class Source> static void put(uint8_t* out, const Source& source, int group) {
        put(out, source, group, std::make_index_sequence<Order.size>());
    }

private:
    template <class Source, size_t... I>
    static void put(uint8_t* out, const Source& source, int group, std::index_sequence<I...>) {
        Source::lane::template store<Sample>(out, sample<I>(source, group)...);
    }
    template <size_t I, class Source> static auto sample(const Source& source, int group) {
        constexpr int component = Order.component_of(Order.letter[I]);
        if constexpr (component >= 0) {
            constexpr int step = Order.count(component);
            const auto value = source.template get<component, step>(group * step + Order.count(component, I));
            if constexpr (Shift > 0)
                return value << Shift;
            else
                return value;
        } else if constexpr (Order.letter[I] == '0') {
            return 0;
        } else {
            return std::is_integral_v<Sample> ? std::numeric_limits<Sample>::max() : Sample{1};
        }
    }
};

// Samples of Depth bits as fields of little-endian words, from the lowest bit up. Each component keeps its
// upper bits. A field never crosses a word; opaque is the rest of the word.
template <class Word, int Depth, std::array<int, 3> Bits, sample_order Order> struct bit_fields {
    static constexpr auto order = Order;

    template <class Source> static void put(uint8_t* out, const Source& source, int group) {
        put(out, source, group, std::make_index_sequence<Order.size>());
    }

private:
    static constexpr int word_bits = 8 * sizeof(Word);
    // First bit of a field, counted from the first word.
    static constexpr int position(size_t field) {
        int bit = 0;
        for (size_t i = 0;; ++i) {
            const int component = Order.component_of(Order.letter[i]);
            const int bits = component < 0 ? 0 : Bits[component];
            if (bit / word_bits != (bit + bits - 1) / word_bits) bit = (bit / word_bits + 1) * word_bits;
            if (i == field) return bit;
            bit += bits;
        }
    }
    template <size_t Field> static constexpr int word_of = position(Field) / word_bits;
    template <size_t Field> static constexpr int bit_of = position(Field) % word_bits;
    static constexpr size_t word_count = word_of<Order.size - 1> + 1;

    template <class Source, size_t... I>
    static void put(uint8_t* out, const Source& source, int group, std::index_sequence<I...>) {
        std::array<typename Source::lane::number, word_count> words{};
        ((words[word_of<I>] |= field<I>(source, group) << bit_of<I>), ...);
        [&]<size_t... W>(std::index_sequence<W...>) { Source::lane::template store<Word>(out, words[W]...); }
        (std::make_index_sequence<word_count>());
    }
    template <size_t I, class Source>
    static typename Source::lane::number field(const Source& source, int group) {
        constexpr int component = Order.component_of(Order.letter[I]);
        if constexpr (component < 0) {
            return (1 << (word_bits - bit_of<I>)) - 1;
        } else {
            constexpr int step = Order.count(component);
            return source.template get<component, step>(group * step + Order.count(component, I)) >>
                   (Depth - Bits[component]);
        }
    }

public:
    static constexpr size_t size = word_count * sizeof(Word);
};

// The whole row. `count` is the number of samples of the component that has most of them.
template <class Source, class Group, int Plane = 0>
void packed_row(row_outputs planes, row_inputs in, int count, const colour_parameters& colours) {
    constexpr int columns = Group::order.columns();
    uint8_t* out = planes[Plane];
    const Source source(in, colours);
    int group = 0;
    for (; group < count / columns; group += Source::lane::width, out += Group::size * Source::lane::width)
        Group::put(out, source, group);

    // Sizes are whole pairs of columns. What a longer group lacks at the end of a row is zero.
    if constexpr (columns > 2) {
        const int rest = count % columns;
        if (rest == 0) return;
        using sample = std::remove_cvref_t<decltype(*source.planes[0])>;
        sample padded[3][columns]{};
        for (int component = 0; component < 3; ++component) {
            const int step = Group::order.count(component);
            std::copy_n(source.planes[component] + group * step, rest * step / columns, padded[component]);
        }
        const uint8_t* const last[]{reinterpret_cast<const uint8_t*>(padded[0]),
                                    reinterpret_cast<const uint8_t*>(padded[1]),
                                    reinterpret_cast<const uint8_t*>(padded[2])};
        Group::put(out, Source(last, colours), 0);
    }
}

// As compilers make no vector instructions for pixels of three bytes, this makes planes of some columns
// first.
template <class Source, class Group>
void packed_row_by_planes(row_outputs out, row_inputs in, int count, const colour_parameters& colours) {
    constexpr int columns = 512;
    uint8_t made[3][columns];
    uint8_t* const planes[]{made[0], made[1], made[2]};
    for (int first = 0; first < count; first += columns) {
        const int width = std::min(columns, count - first);
        const uint8_t* const from[]{in[0] + first, in[1] + first, in[2] + first};
        planar_row<Source, uint8_t>(planes, from, width, colours);
        uint8_t* const to[]{out[0] + first * Group::size};
        packed_row<samples_of_planes<typename Source::lane, uint8_t>, Group>(to, planes, width, colours);
    }
}
