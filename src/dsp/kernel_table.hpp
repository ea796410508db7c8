// Tables of kernels, and the one way to fill them: from a template whose arguments are the table's indices.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace dec_hevc_core {

namespace detail {
template <class Fn, size_t... Sizes> struct nested_array;
template <class Fn> struct nested_array<Fn> { using type = Fn; };
template <class Fn, size_t First, size_t... Rest> struct nested_array<Fn, First, Rest...> {
    using type = std::array<typename nested_array<Fn, Rest...>::type, First>;
};
} // namespace detail

// kernel_table<fn, 7, 4> is indexed [0 to 6][0 to 3].
template <class Fn, size_t... Sizes> using kernel_table = typename detail::nested_array<Fn, Sizes...>::type;

// Bit depths 8 to 14, the rows of most tables.
inline constexpr size_t depth_rows = 7;

// Samples of 8 bits are bytes, deeper ones 16-bit words.
template <unsigned BitDepth> using sample_of = std::conditional_t<BitDepth == 8, uint8_t, uint16_t>;

// Calls pick(index...) for every slot; the indices are std::integral_constants, so that they can be template
// arguments. Evaluated by the compiler: no code comes from here.
template <class Table, class Pick, class... Index> consteval Table make_table(Pick pick, Index... index) {
    if constexpr (std::is_pointer_v<Table>)
        return pick(index...);
    else
        return [&]<size_t... I>(std::index_sequence<I...>) {
            return Table{make_table<typename Table::value_type>(pick, index...,
                                                                std::integral_constant<size_t, I>{})...};
        }
    (std::make_index_sequence<std::tuple_size_v<Table>>{});
}

// The same for a table whose type its place tells: .some_table = slots(pick).
template <class Pick> struct slots {
    constexpr explicit slots(Pick) {}
    template <class Table> constexpr operator Table() const { return make_table<Table>(Pick{}); }
};

// Puts the kernels of `faster` into a table, or a structure of tables, and leaves the slots that it has none
// for.
template <class Tables> void overlay(Tables& tables, const Tables& faster) {
    using kernels = std::array<void (*)(), sizeof(Tables) / sizeof(void (*)())>;
    kernels all = std::bit_cast<kernels>(tables);
    const kernels better = std::bit_cast<kernels>(faster);
    for (size_t i = 0; i < all.size(); ++i)
        if (better[i]) all[i] = better[i];
    tables = std::bit_cast<Tables>(all);
}

} // namespace dec_hevc_core
