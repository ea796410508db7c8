// The reference pictures that the slices of a picture choose from (8.3.4).
#pragma once

#include "core/picture_ref.hpp"
#include "syntax/limits.hpp"

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// Another picture may stand in for one that is lost, and if there is none, `picture` is null; all else is
// still that of the lost one.
struct reference_picture {
    // Where the stream names none. The in-loop filter takes -1 for an unused list.
    static constexpr int16_t no_picture = -2;

    picture_c* picture = nullptr; // held only until the picture that refers to it is decoded
    int32_t poc = 0;
    // Equal ones name the same picture, in all lists of a picture: its pool_index, or for a lost one a number
    // that no picture has.
    int16_t identity = no_picture;
    bool long_term = false;

    bool lost() const { return identity < 0 || identity >= int16_t{max_pictures}; }
};

// RefPicList0 or RefPicList1, or what they are made of.
struct reference_list {
    std::array<reference_picture, 16> entry;
    uint8_t count = 0;

    // Beyond 16, they are left out.
    void add(const reference_picture& reference) {
        if (count < entry.size()) entry[count++] = reference;
    }
    void append(const reference_list& more) {
        for (const reference_picture& reference : more) add(reference);
    }
    const reference_picture& operator[](unsigned index) const { return entry[index]; }
    const reference_picture* begin() const { return entry.data(); }
    const reference_picture* end() const { return begin() + count; }
};

} // namespace dec_hevc_core
