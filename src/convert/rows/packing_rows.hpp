// Row templates that take samples out of one packing, may change their colours, and put them into another.
//
// The order of a packing is written as hosts know it: "UYVY" has two luma samples for one of each chroma.
// Every letter is the next sample of its component, A is alpha, 1 is always opaque and 0 is zero. Planes are
// ordered by what belongs together: "YYUV" for the same picture. X', Y' and Z' go by the names of R, G and B.
#pragma once

#include "convert/conversion_cells.hpp"
#include "convert/rows/sample_lane.hpp"

#include <array>
#include <cstddef>
#include <limits>
#include <type_traits>
#include <utility>

namespace hevc::convert {
inline namespace SIMD_SET {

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
    constexpr size_t count(int component, size_t end = size) const {
        size_t result = 0;
        for (size_t i = 0; i < end; ++i) result += component_of(letter[i]) == component;
        return result;
    }
    // Where the n-th sample of a component is.
    consteval size_t place(int component, size_t n) const {
        size_t i = 0;
        while (component_of(letter[i]) != component || n-- > 0) ++i;
        return i;
    }
    consteval size_t place_of_alpha() const { return std::find(letter, letter + size, 'A') - letter; }
    // Without alpha and fillers.
    constexpr sample_order colours() const {
        sample_order result = *this;
        for (char& l : result.letter)
            if (component_of(l) < 0) l = 0;
        return result;
    }
    // Columns of the component that has most of them.
    constexpr int columns() const { return int(std::max({count(0), count(1), count(2)})); }
};

// The samples of one group, or of as many as a lane holds.
template <sample_order Order, class Number> struct sample_group {
    using number = Number;
    static constexpr auto order = Order;
    std::array<Number, Order.size> samples;

    template <int Component, size_t N = 0> SIMD_INLINE const Number& get() const {
        return samples[Order.place(Component, N)];
    }
    static constexpr bool has_alpha = Order.place_of_alpha() < Order.size;
    SIMD_INLINE const Number& alpha() const { return samples[Order.place_of_alpha()]; }
};

// Calls f with the constants 0 to Count - 1.
template <size_t Count, class Action> SIMD_INLINE auto with_indices(Action action) {
    return [&]<size_t... I>(std::index_sequence<I...>) SIMD_INLINE_LAMBDA {
        return action(std::integral_constant<size_t, I>()...);
    }
    (std::make_index_sequence<Count>());
}

template <class Sample> constexpr Sample opaque = std::numeric_limits<Sample>::max();
template <> inline constexpr float opaque<float> = 1;

// Samples one after another, each shifted to the left. Others read big-endian words.
template <class Sample, sample_order Order, int Shift = 0, bool BigEndian = false> struct whole_samples {
    using sample = Sample;
    static constexpr auto order = Order;
    // The numbers in memory that make a group.
    static constexpr size_t turns = Order.size, element_size = sizeof(Sample);
    static constexpr bool is_big_endian = BigEndian, has_floats = std::is_same_v<Sample, float>;
    static constexpr size_t size = turns * element_size;
    static constexpr size_t size_of(int /*columns*/) { return size; }
    template <class Lane> static constexpr bool can_read() {
        return Lane::template loads<Sample>(Order.size);
    }
    template <class Lane> static constexpr bool can_write() {
        return Lane::template stores<Sample>(Order.size);
    }

    template <class Lane> static SIMD_INLINE auto read(const uint8_t* in) {
        using number = typename Lane::template of<Sample>;
        sample_group<Order, number> group{Lane::template load<Sample, Order.size>(in)};
        if constexpr (BigEndian || Shift > 0)
            for (number& sample : group.samples) sample = ordered(sample) >> Shift;
        return group;
    }

    template <class Lane, class Group> static SIMD_INLINE void write(uint8_t* out, const Group& group) {
        with_indices<Order.size>([&](auto... i) SIMD_INLINE_LAMBDA {
            Lane::template store<Sample>(out, pick<Lane, i>(group)...);
        });
    }

private:
    template <class Lane, size_t I, class Group> static SIMD_INLINE auto pick(const Group& group) {
        using number = typename Lane::template of<Sample>;
        constexpr int component = Order.component_of(Order.letter[I]);
        if constexpr (component >= 0) {
            const number sample = group.template get<component, Order.count(component, I)>();
            if constexpr (BigEndian || Shift > 0)
                return number(ordered(number(sample << Shift)));
            else
                return sample;
        } else if constexpr (Order.letter[I] == '0') {
            return number{};
        } else if constexpr (Order.letter[I] == 'A' && Group::has_alpha) {
            return group.alpha();
        } else {
            return Lane::template all<Sample>(opaque<Sample>);
        }
    }
    template <class Number> static SIMD_INLINE Number ordered(Number value) {
        if constexpr (BigEndian) return Number(value << 8 | value >> 8);
        return value;
    }
};

// Of each component, in the order of Y, Cb, Cr or R, G, B.
template <int... Count> constexpr std::array bits{Count...};

// Fields of little-endian words, from the lowest bit up; others are fields of big-endian ones. Samples of 8
// bits keep their upper bits, deeper ones have as many as the field. A field never crosses a word, and a
// letter without a component takes what the others leave.
template <class Sample, class Word, std::array<int, 3> Bits, sample_order Order, bool BigEndian = false>
struct bit_fields {
    using sample = Sample;
    static constexpr auto order = Order;

private:
    static constexpr int word_bits = 8 * sizeof(Word);
    static constexpr int bits_of(size_t field) {
        const int component = Order.component_of(Order.letter[field]);
        if (component >= 0) return Bits[component];
        int rest = word_bits;
        for (size_t c = 0; c < 3; ++c) rest -= Order.count(int(c)) * Bits[c];
        return rest;
    }
    // First bit of a field, counted from the first word.
    static constexpr int position(size_t field) {
        int bit = 0;
        for (size_t i = 0;; ++i) {
            if (bit / word_bits != (bit + bits_of(i) - 1) / word_bits)
                bit = (bit / word_bits + 1) * word_bits;
            if (i == field) return bit;
            bit += bits_of(i);
        }
    }
    static constexpr size_t word_count = position(Order.size - 1) / word_bits + 1;
    static constexpr Word mask(size_t field) { return Word((uint64_t{1} << bits_of(field)) - 1); }
    // Bits of a sample that have no place.
    static constexpr int lost_bits(size_t field) { return sizeof(Sample) == 1 ? 8 - bits_of(field) : 0; }

    template <size_t Bytes, class Number> static SIMD_INLINE Number ordered(Number w) {
        if constexpr (!BigEndian) return w;
        if constexpr (Bytes == 2) return Number(w << 8 | w >> 8);
        return w << 24 | (w & 0xFF00u) << 8 | (w >> 8 & 0xFF00u) | w >> 24;
    }

public:
    static constexpr size_t turns = word_count, element_size = sizeof(Word);
    static constexpr bool is_big_endian = BigEndian, has_floats = false;
    static constexpr size_t size = turns * element_size;
    static constexpr size_t size_of(int /*columns*/) { return size; }
    template <class Lane> static constexpr bool can_read() { return Lane::template loads<Word>(word_count); }
    template <class Lane> static constexpr bool can_write() {
        return Lane::template stores<part<Lane>>(size / sizeof(part<Lane>));
    }

    template <class Lane> static SIMD_INLINE auto read(const uint8_t* in) {
        const auto words = Lane::template load<Word, word_count>(in);
        return with_indices<Order.size>([&](auto... i) SIMD_INLINE_LAMBDA {
            return sample_group<Order, typename Lane::template of<Sample>>{{Lane::template as<Sample>(
                (ordered<sizeof(Word)>(words[position(i) / word_bits]) >> position(i) % word_bits & mask(i))
                << lost_bits(i))...}};
        });
    }

    template <class Lane, class Group> static SIMD_INLINE void write(uint8_t* out, const Group& group) {
        with_indices<size / sizeof(part<Lane>)>([&](auto... i) SIMD_INLINE_LAMBDA {
            Lane::template store<part<Lane>>(out, make_part<Lane, i>(group)...);
        });
    }

private:
    // What is written at a time. Vectors hold samples in 16 bits, and don't have to widen them for half a
    // word.
    template <class Lane> using part = std::conditional_t<(Lane::width > 1), uint16_t, Word>;

    template <class Lane, size_t I, class Group> static SIMD_INLINE auto make_part(const Group& group) {
        constexpr size_t parts_of_word = sizeof(Word) / sizeof(part<Lane>);
        constexpr size_t from_lowest = BigEndian ? I ^ (parts_of_word - 1) : I;
        constexpr int first_bit = 8 * sizeof(part<Lane>) * from_lowest;
        typename Lane::template of<part<Lane>> result{};
        with_indices<Order.size>([&](auto... i) SIMD_INLINE_LAMBDA {
            ((result = result | field<Lane, i, position(i) - first_bit>(group)), ...);
        });
        return ordered<sizeof(part<Lane>)>(result);
    }
    // What a part has of a field that begins at this bit, or in front of it.
    template <class Lane, size_t I, int Bit, class Group> static SIMD_INLINE auto field(const Group& group) {
        using number = typename Lane::template of<part<Lane>>;
        constexpr int component = Order.component_of(Order.letter[I]), part_bits = 8 * sizeof(part<Lane>);
        constexpr auto all = static_cast<part<Lane>>(mask(I));
        constexpr auto moved = [](auto value) SIMD_INLINE_LAMBDA {
            if constexpr (Bit < 0) return decltype(value)(value >> -Bit);
            return decltype(value)(value << Bit % part_bits);
        };
        if constexpr (Bit >= part_bits || Bit + bits_of(I) <= 0 || Order.letter[I] == '0') {
            return number{};
        } else if constexpr (component < 0) {
            return Lane::template all<part<Lane>>(moved(all));
        } else {
            const number sample =
                Lane::template as<part<Lane>>(group.template get<component, Order.count(component, I)>());
            if constexpr (sizeof(Sample) == 1) return moved(number(sample >> lost_bits(I)));
            if constexpr (Bit + bits_of(I) >= part_bits) return moved(sample); // other bits find no room
            return moved(number(sample & all));
        }
    }
};

// Where a row finds or puts groups: in a single plane, or each component in its own.
using rows_to_read = std::array<const uint8_t*, 3>;
using rows_to_write = std::array<uint8_t*, 3>;

template <class Packing> struct interleaved : Packing {
    static constexpr size_t offset(int, int group) { return group * Packing::size; }
    static constexpr size_t size_of(int p, int columns) { return p == 0 ? Packing::size_of(columns) : 0; }

    template <class Lane> static SIMD_INLINE auto read(const rows_to_read& in, int group) {
        return Packing::template read<Lane>(in[0] + offset(0, group));
    }
    template <class Lane, class Group>
    static SIMD_INLINE void write(const rows_to_write& out, int group, const Group& samples) {
        Packing::template write<Lane>(out[0] + offset(0, group), samples);
    }
};

template <class Sample, sample_order Order> struct planes {
    static constexpr size_t turns = 1, element_size = sizeof(Sample);
    static constexpr bool is_big_endian = false, has_floats = false;
    static constexpr auto order = Order.colours();
    static constexpr int first_component = order.count(0) ? 0 : 1;
    // A table, as some compilers would count the letters for every group.
    static constexpr size_t turns_of[]{order.count(first_component), order.count(first_component + 1),
                                       order.count(first_component + 2)};
    static constexpr size_t offset(int p, int group) { return group * turns_of[p] * sizeof(Sample); }
    static constexpr size_t size_of(int p, int columns) {
        return (columns * turns_of[p] + order.columns() - 1) / order.columns() * sizeof(Sample);
    }
    template <class Lane> static constexpr bool can_read() {
        return Lane::template loads<Sample>(order.columns()) && Lane::template loads<Sample>(order.count(1));
    }
    template <class Lane> static constexpr bool can_write() {
        return Lane::template stores<Sample>(order.columns()) &&
               Lane::template stores<Sample>(order.count(1));
    }

    template <class Lane> static SIMD_INLINE auto read(const rows_to_read& in, int group) {
        sample_group<order, typename Lane::template of<Sample>> samples;
        with_indices<3>([&](auto... p)
                            SIMD_INLINE_LAMBDA { (read_plane<Lane, p>(in, group, samples), ...); });
        return samples;
    }
    template <class Lane, class Group>
    static SIMD_INLINE void write(const rows_to_write& out, int group, const Group& samples) {
        with_indices<3>([&](auto... p)
                            SIMD_INLINE_LAMBDA { (write_plane<Lane, p>(out, group, samples), ...); });
    }

private:
    template <class Lane, int Plane, class Group>
    static SIMD_INLINE void read_plane(const rows_to_read& in, int group, Group& samples) {
        if constexpr (constexpr size_t turns = turns_of[Plane]; turns > 0) {
            const auto loaded = Lane::template load<Sample, turns>(in[Plane] + offset(Plane, group));
            with_indices<turns>([&](auto... i) SIMD_INLINE_LAMBDA {
                ((samples.samples[order.place(first_component + Plane, i)] = loaded[i]), ...);
            });
        }
    }
    template <class Lane, int Plane, class Group>
    static SIMD_INLINE void write_plane(const rows_to_write& out, int group, const Group& samples) {
        if constexpr (constexpr size_t turns = turns_of[Plane]; turns > 0)
            with_indices<turns>([&](auto... i) SIMD_INLINE_LAMBDA {
                Lane::template store<Sample>(out[Plane] + offset(Plane, group),
                                             samples.template get<first_component + Plane, i>()...);
            });
    }
};

// The samples as they are.
struct same_colours {
    explicit same_colours(const colour_parameters&) {}
    template <class Lane, class Group> SIMD_INLINE const Group& change(const Group& samples) const {
        return samples;
    }
};

// Groups from `first` to `end`, or to where no whole lane is left.
template <class Lane, class From, class Change, class To>
SIMD_INLINE int convert_groups(const rows_to_write out, const rows_to_read in, int first, int end,
                               const colour_parameters& colours) {
    const Change change(colours); // has copies, which no store to a row can change
    int group = first;
    ROWS_LIE_APART
    for (; group + Lane::width <= end; group += Lane::width)
        To::template write<Lane>(out, group,
                                 change.template change<Lane>(From::template read<Lane>(in, group)));
    return group;
}

// The end of a row, or the whole. What a begun group lacks is zero.
template <class From, class Change, class To>
void convert_rest(rows_to_write out, rows_to_read in, int first, int count,
                  const colour_parameters& colours) {
    constexpr int columns = std::max(From::order.columns(), To::order.columns());
    const int end = count / columns, rest = count % columns;
    convert_groups<one_sample, From, Change, To>(out, in, first, end, colours);
    if (columns == 1 || rest == 0) return;

    constexpr size_t longest = 64;
    uint8_t begun[3][longest]{}, made[3][longest];
    for (int p = 0; p < 3; ++p)
        if (const size_t size = From::size_of(p, rest))
            std::memcpy(begun[p], in[p] + From::offset(p, end), size);
    convert_groups<one_sample, From, Change, To>({made[0], made[1], made[2]}, {begun[0], begun[1], begun[2]},
                                                 0, 1, colours);
    for (int p = 0; p < 3; ++p)
        if (const size_t size = To::size_of(p, rest)) std::memcpy(out[p] + To::offset(p, end), made[p], size);
}

// A conversion_row.
template <class Lane, class From, class Change, class To>
void convert_row(row_outputs to, row_inputs from, int count, const colour_parameters& colours) {
    constexpr int columns = std::max(From::order.columns(), To::order.columns());
    const rows_to_write out{to[0], to[1], to[2]};
    const rows_to_read in{from[0], from[1], from[2]};
    int first = 0;
    if constexpr (Lane::width > 1)
        first = convert_groups<Lane, From, Change, To>(out, in, 0, count / columns, colours);
    convert_rest<From, Change, To>(out, in, first, count, colours);
}

} // namespace SIMD_SET
} // namespace hevc::convert
