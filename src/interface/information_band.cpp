#include "interface/information_band.hpp"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <string>
#include <string_view>

using namespace hevc::convert;

namespace {

// Characters of 8 by 12 samples, side by side.
constexpr int character_width = 8, character_height = 12;
constexpr std::string_view digits[]{
    ".######. ...##... .######. .######. .....##. ######## .######. ######## .######. .######.",
    "######## ..###... ######## ######## ....###. ######## ######## ######## ######## ########",
    "##....## .####... ##....## ##....## ...####. ##...... ##....## ......## ##....## ##....##",
    "##....## ...##... ......## ......## ..##.##. ##...... ##...... .....##. ##....## ##....##",
    "##...### ...##... .....### ......## .##..##. #######. ##...... .....##. ##....## ##....##",
    "##.##.## ...##... ....###. ..#####. ##...##. ######## #######. ....##.. .######. ########",
    "###...## ...##... ...###.. ..#####. ##...##. ......## ######## ....##.. .######. .#######",
    "##....## ...##... ..###... ......## ######## ......## ##....## ...##... ##....## ......##",
    "##....## ...##... .###.... ......## ######## ......## ##....## ...##... ##....## ......##",
    "##....## ...##... ###..... ##....## .....##. ##....## ##....## ..##.... ##....## ##....##",
    "######## .######. ######## ######## .....##. ######## ######## ..##.... ######## ########",
    ".######. .######. ######## .######. .....##. .######. .######. ..##.... .######. .######.",
};
constexpr std::string_view letters[]{
    "........ ..####.. #######. .######. ######## ######## .######. ##....## .######. #######. #######.",
    "........ .######. ######## ######## ######## ######## .######. ###..### ######## ######## ########",
    "........ ##....## ##....## ##....## ##...... ##...... ...##... ######## ##....## ##....## ##....##",
    "........ ##....## ##....## ##...... ##...... ##...... ...##... ######## ##....## ##....## ##....##",
    "........ ##....## ##....## ##...... ##...... ##...... ...##... ##.##.## ##....## ##....## ##....##",
    ".######. ##....## #######. ##...... ######.. ######.. ...##... ##.##.## ##....## ######## ########",
    ".######. ######## #######. ##...... ######.. ######.. ...##... ##....## ##....## #######. #######.",
    "........ ######## ##....## ##...... ##...... ##...... ...##... ##....## ##....## ##...... ##.##...",
    "........ ##....## ##....## ##...... ##...... ##...... ...##... ##....## ##....## ##...... ##..##..",
    "........ ##....## ##....## ##....## ##...... ##...... ...##... ##....## ##....## ##...... ##...##.",
    "........ ##....## ######## ######## ######## ##...... .######. ##....## ######## ##...... ##....##",
    "........ ##....## #######. .######. ######## ##...... .######. ##....## .######. ##...... ##....##",
};
constexpr std::string_view digit_order = "0123456789", letter_order = "-ABCEFIMOPR";

bool is_lit(char character, int row, int column) {
    const size_t digit = digit_order.find(character);
    const std::string_view line = digit != digit_order.npos ? digits[row] : letters[row];
    const size_t place = digit != digit_order.npos ? digit : letter_order.find(character);
    return line[place * (character_width + 1) + column] == '#';
}

// What stands where, before scaling.
class text_line {
public:
    // A word's letters stand close together, words a little apart.
    void add(std::string_view word) {
        for (const char letter : word) {
            characters_[count_++] = {letter, width_};
            width_ += character_width + letter_gap;
        }
        width_ += word_gap - letter_gap;
    }
    void move(int columns) { width_ += columns; }
    int width() const { return width_ - word_gap; }

    template <class Draw> void for_each_lit(Draw draw) const {
        for (int i = 0; i < count_; ++i)
            for (int y = 0; y < character_height; ++y)
                for (int x = 0; x < character_width; ++x)
                    if (is_lit(characters_[i].letter, y, x)) draw(characters_[i].at + x, y);
    }

private:
    static constexpr int letter_gap = 2, word_gap = 4;
    struct placed_character {
        char letter;
        int at;
    };
    std::array<placed_character, 20> characters_{}; // one letter, FRAME, POC, a sign and ten digits
    int count_ = 0, width_ = 0;
};

text_line describe(unsigned slice_type, int32_t poc) {
    text_line text;
    // The letter has a free column on either side.
    text.move(1);
    text.add(std::string_view("BPI").substr(slice_type, 1));
    text.move(1);
    text.add("FRAME");
    text.add("POC");
    if (poc < 0) text.add("-");
    for (const char digit : std::to_string(std::abs(int64_t{poc}))) text.add({&digit, 1});
    return text;
}

} // namespace

bool information_band::draw(const picture_format& picture, unsigned slice_type, int32_t poc, uint32_t group,
                            frame_descriptor& band) {
    const uint32_t scale_x = std::clamp(picture.width / 512, 1u, 2u);
    const uint32_t scale_y = std::clamp(picture.height / 512, 1u, 2u);
    const text_line text = describe(slice_type, poc);

    group = std::lcm(group, 16u);
    band.format = picture;
    band.format.width = (scale_x * text.width() + group - 1) / group * group;
    band.format.height = scale_y * character_height;
    if (picture.width < band.format.width || picture.height < band.format.height) return false;

    const size_t plane_size = size_t{band.format.width} * band.format.height;
    samples_.assign(3 * plane_size, 0);
    const auto set = [&](int plane, size_t place, int depth, int value) {
        uint16_t* samples = samples_.data() + plane * plane_size;
        if (depth > 8)
            samples[place] = uint16_t(value);
        else
            reinterpret_cast<uint8_t*>(samples)[place] = uint8_t(value);
    };

    const int luma_depth = picture.layout.bits(0), chroma_depth = picture.layout.bits(1);
    for (int plane = 1; plane < 3; ++plane)
        for (size_t i = 0; i < plane_size; ++i) set(plane, i, chroma_depth, 1 << (chroma_depth - 1));
    text.for_each_lit([&](int x, int y) {
        for (uint32_t row = y * scale_y; row < (y + 1) * scale_y; ++row)
            for (uint32_t column = x * scale_x; column < (x + 1) * scale_x; ++column)
                set(0, size_t{row} * band.format.width + column, luma_depth, (1 << luma_depth) - 1);
    });
    for (int plane = 0; plane < 3; ++plane) {
        const ptrdiff_t sample_size = (plane ? chroma_depth : luma_depth) > 8 ? 2 : 1;
        band.planes[plane] = reinterpret_cast<uint8_t*>(samples_.data() + plane * plane_size);
        band.strides[plane] = ptrdiff_t(band.format.width) * sample_size;
    }
    return true;
}
