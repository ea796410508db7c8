// Pictures for the tests of the converter: decoded ones as its sources, and those in a host's buffers.
#pragma once

#include "convert/pixel_converter.hpp"
#include "host_formats.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

namespace hevc::convert {

using samples = std::vector<int>;

inline uint32_t code_of(const std::string& fourcc) {
    uint32_t code = 0;
    std::memcpy(&code, fourcc.data(), 4);
    return code;
}

// A decoded picture, by its chroma_format_idc. Chroma has as many bits as luma unless told otherwise.
inline picture_format decoded(uint32_t width, uint32_t height, int chroma_format, int luma_depth = 8,
                              int chroma_depth = 0) {
    const subsampling_t chroma{uint8_t(chroma_format == 3 ? 1 : 2), uint8_t(chroma_format == 1 ? 2 : 1)};
    return {.layout = planar_layout(colour_model::yuv, luma_depth, chroma, chroma_depth),
            .width = width,
            .height = height};
}

// Planes whose samples follow a rule.
class planar_picture {
public:
    using rule = std::function<int(int component, int x, int y)>;

    planar_picture(const picture_format& format, const rule& sample) : source_{format, {}, {}} {
        for (int c = 0; c < 3; ++c) {
            const subsampling_t s = format.layout.subsampling(c);
            const int width = format.width / s.x, height = format.height / s.y;
            const int size = format.layout.bits(c) > 8 ? 2 : 1;
            const int stride = (width + 3) * size;
            memory_[c].resize(stride * height);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const int value = sample(c, x, y);
                    std::memcpy(&memory_[c][y * stride + x * size], &value, size);
                }
            source_.planes[c] = memory_[c].data();
            source_.strides[c] = stride;
        }
    }
    operator const frame_descriptor&() const { return source_; }
    bool has_samples_of(const planar_picture& other) const { return memory_ == other.memory_; }

    samples first_colour() const {
        samples colour(3);
        for (int c = 0; c < 3; ++c)
            std::memcpy(&colour[c], memory_[c].data(), source_.format.layout.bits(c) > 8 ? 2 : 1);
        return colour;
    }

private:
    std::array<std::vector<uint8_t>, 3> memory_;
    frame_descriptor source_;
};

// A host's buffers at odd addresses, with room behind each row that has to stay as it is.
class host_picture {
public:
    host_picture(const host_format& format, int width, int height) : format_(format) {
        record.width = width;
        record.height = height;
        if (format.name.size() == 4) record.fourcc = code_of(format.name);
        for (size_t p = 0; p < format.planes.size(); ++p) {
            const int stride = format.row_bytes(p, width) + gap;
            memory[p].assign(1 + stride * (height / format.planes[p].rows), untouched);
            record.planes[p] = memory[p].data() + 1;
            record.strides[p] = stride;
        }
    }

    // With all that a source may hold: samples beyond their depth, too, and any real numbers.
    void fill(std::mt19937& random) {
        for (size_t p = 0; p < format_.planes.size(); ++p)
            for (uint32_t y = 0; y < record.height / format_.planes[p].rows; ++y) {
                uint8_t* row = record.planes[p] + y * record.strides[p];
                const int size = format_.row_bytes(p, int(record.width));
                for (int i = 0; i < size; i += 4) {
                    uint32_t value = random();
                    if (format_.components[0].bits == 32 && random() % 8)
                        value = std::bit_cast<uint32_t>(float(value) / 3e9f - 0.2f);
                    std::memcpy(row + i, &value, std::min(4, size - i));
                }
            }
    }
    bool is_untouched() const {
        return std::all_of(memory.begin(), memory.end(), [](const auto& plane) {
            return std::all_of(plane.begin(), plane.end(), [](uint8_t byte) { return byte == untouched; });
        });
    }
    bool gaps_are_untouched() const {
        for (size_t p = 0; p < format_.planes.size(); ++p)
            for (size_t end = 1 + record.strides[p]; end <= memory[p].size(); end += record.strides[p])
                if (std::any_of(&memory[p][end - gap], memory[p].data() + end,
                                [](uint8_t byte) { return byte != untouched; }))
                    return false;
        return true;
    }

    // In steps of 8 bits.
    double component(int c, int group = 0, int row = 0) const {
        const component_place& place = format_.components[c];
        const uint8_t* bytes = record.planes[place.plane] + row * int(record.strides[place.plane]) +
                               group * format_.planes[place.plane].bytes + place.byte;
        uint32_t word = 0;
        std::memcpy(&word, bytes, place.bytes);
        if (place.big_endian) word = __builtin_bswap32(word) >> (32 - 8 * place.bytes);
        if (place.bits == 32)
            return std::bit_cast<float>(word) * 255 + (c && format_.model == colour_model::yuv ? 128 : 0);
        return (word >> place.shift & ((1u << place.bits) - 1)) * std::exp2(8 - place.bits);
    }

    frame_descriptor describe() const {
        frame_descriptor frame;
        if (format_.name.size() == 4) {
            EXPECT_TRUE(describe_frame(record, frame)) << format_.name;
            return frame;
        }
        frame.format = {
            .layout = find_format(format_.name)->layout, .width = record.width, .height = record.height};
        frame.planes = {record.planes[0]};
        frame.strides = {record.strides[0]};
        return frame;
    }

    // The first bytes of the planes: a group of each, or more of the only one.
    samples groups(size_t count) const {
        samples result;
        for (size_t p = 0; p < format_.planes.size(); ++p) {
            const size_t size = format_.planes.size() == 1 ? count : format_.planes[p].bytes;
            result.insert(result.end(), record.planes[p], record.planes[p] + size);
        }
        return result;
    }
    // Fills the picture with such groups.
    void repeat(const samples& groups) {
        auto group = groups.begin();
        for (size_t p = 0; p < format_.planes.size(); group += format_.planes[p++].bytes)
            for (uint32_t y = 0; y < record.height / format_.planes[p].rows; ++y)
                for (int i = 0; i < format_.row_bytes(p, int(record.width)); ++i)
                    record.planes[p][y * record.strides[p] + i] = uint8_t(group[i % format_.planes[p].bytes]);
    }

    frame_record record{};
    std::array<std::vector<uint8_t>, 3> memory;

private:
    static constexpr int gap = 5;
    static constexpr uint8_t untouched = 0xA5;
    const host_format format_;
};

// With the levels and colours of the source.
inline conversion_result run(pixel_converter_c& converter, const host_picture& out,
                             const frame_descriptor& source, const conversion_options& options = {}) {
    frame_descriptor destination = out.describe();
    destination.format.full_range = source.format.full_range;
    destination.format.colour = source.format.colour;
    return converter.run(destination, source, options);
}
inline conversion_result run(const host_picture& out, const frame_descriptor& source) {
    pixel_converter_c converter({});
    return run(converter, out, source);
}

inline const host_format& format_of(std::string_view fourcc) {
    static const std::vector<host_format> formats = host_formats();
    return *std::find_if(formats.begin(), formats.end(), [&](const auto& f) { return f.name == fourcc; });
}

// Of a plane that the converter makes of the picture.
inline samples first_bytes(const std::string& fourcc, const planar_picture& picture, int count,
                           int plane = 0) {
    const picture_format& source = static_cast<const frame_descriptor&>(picture).format;
    host_picture host(format_of(fourcc), source.width, source.height);
    EXPECT_EQ(run(host, picture), conversion_result::done) << fourcc;
    return {host.record.planes[plane], host.record.planes[plane] + count};
}

} // namespace hevc::convert
