// Turns decoded pictures into the pixel formats that hosts name by FourCC.
#pragma once

#include "convert/conversion_plan.hpp"
#include "convert/slice_runner.hpp"
#include "hevcin.h"
#include "platform/allocator.hpp"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// A decoded picture. Samples take 1 byte in planes of 8 bits, else 2 with the value in the low bits.
struct converter_source {
    picture_format format;               // its size is that of the cropped picture
    std::array<plane_address, 3> planes; // Y, Cb, Cr from the first sample that is to be seen
};

enum class conversion_result : uint32_t {
    done = 0,
    out_of_memory = 1,
    refused = 2, // an unknown FourCC, a missing plane, a short stride, a size that the format cannot have
    no_conversion = 3,
};

// Keeps its plan and buffers: converting a stream of equal pictures costs only the work on the rows.
class pixel_converter_c final : public CExtAllacator {
public:
    explicit pixel_converter_c(const allocator_pair& memory);

    // A destination smaller than the source receives its top left part, a larger one is filled by enlarging.
    // On any failure the destination stays untouched and the next run starts afresh.
    //
    // Up to `threads` threads work on it: this one, and those of the pool, if any, that are free. A pool may
    // come to its tasks later, so it has to end before the converter.
    conversion_result run(const frame_record& destination, const converter_source& source,
                          SharedThreadPool* pool = nullptr, uint32_t threads = 1) noexcept;

private:
    struct request {
        picture_format source;
        const format_record* format = nullptr; // null: no plan
        uint32_t width = 0, height = 0;
        uint32_t slice_count = 0;

        bool operator==(const request&) const = default;
    };
    struct destination_plane {
        uint8_t* first;
        ptrdiff_t stride; // bytes, below 0 for a picture that begins at the bottom
    };

    conversion_result prepare(const request& wanted);
    void convert_slice(int slice);

    request planned_;
    conversion_plan plan_;
    std::vector<slice_rows, host_allocator_of<slice_rows>> slices_;
    slice_runner runner_;
    std::array<plane_address, 3> source_;
    std::array<destination_plane, 3> destination_{};
};
