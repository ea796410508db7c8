// The streams in tests/streams, and their units: tests leave some out, change them or put others in between.
#pragma once

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

using stream_bytes = std::vector<uint8_t>;
using stream_units = std::vector<stream_bytes>; // each with its start code

inline stream_bytes read_stream(const std::string& name) {
    std::ifstream file(HEVCIN_STREAMS "/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline stream_units units_of(const std::string& name) {
    const stream_bytes stream = read_stream(name);
    constexpr uint8_t start_code[] = {0, 0, 1};
    stream_units units;
    for (auto at = std::search(stream.begin(), stream.end(), start_code, start_code + 3);
         at != stream.end();) {
        const auto next = std::search(at + 3, stream.end(), start_code, start_code + 3);
        units.emplace_back(at, next);
        at = next;
    }
    return units;
}

inline stream_bytes joined(const stream_units& units) {
    stream_bytes stream;
    for (const stream_bytes& unit : units) stream.insert(stream.end(), unit.begin(), unit.end());
    return stream;
}

inline int type_of(const stream_bytes& unit) { return unit[3] >> 1; } // nal_unit_type
inline bool is_slice(const stream_bytes& unit) { return type_of(unit) < 32; }
inline bool starts_picture(const stream_bytes& unit) { return is_slice(unit) && unit[5] >> 7; }

// The place of the picture with this number in decoding order.
inline size_t picture_at(const stream_units& units, int number) {
    size_t at = 0;
    while (!starts_picture(units[at]) || number--) ++at;
    return at;
}
