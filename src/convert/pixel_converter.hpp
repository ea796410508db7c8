// Turns decoded pictures into the pixel formats that hosts name by FourCC.
#pragma once

#include "hevcin.h"
#include "platform/allocator.hpp"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

class SharedThreadPool;

// A decoded picture in numbers. Samples take 1 byte in planes of 8 bits, else 2 with the value in the low bits.
struct converter_source {
    std::array<const uint8_t*, 3> planes{}; // Y, Cb, Cr: the first sample that is to be seen
    std::array<ptrdiff_t, 3> strides{};     // bytes
    uint32_t width = 0, height = 0;         // cropped, in luma samples
    uint8_t chroma_format_idc = 1;          // 0 is laid out as 1
    uint8_t luma_depth = 8, chroma_depth = 8;
    uint8_t matrix_coeffs = 2; // Table E.5
    bool full_range = false;   // video_full_range_flag

    bool operator==(const converter_source&) const = default;
};

enum class conversion_result : uint32_t {
    done = 0,
    out_of_memory = 1,
    refused = 2, // an unknown FourCC, a missing plane, rows longer than their stride, a size that does not fit
    no_conversion = 3,
};

// Keeps its plan and buffers: converting a stream of equal pictures costs only the work on the rows.
class pixel_converter_c final : public CExtAllacator {
public:
    explicit pixel_converter_c(const allocator_pair& memory);
    ~pixel_converter_c() override;

    // A destination smaller than the source receives its top left part, a larger one is filled by enlarging.
    // On any failure the destination stays untouched and the next run starts afresh.
    //
    // Up to `threads` threads work on it: this one, and those of the pool, if any, that are free. A pool may
    // come to its tasks later, so it has to end before the converter.
    conversion_result run(const frame_record& destination, const converter_source& source,
                          SharedThreadPool* pool = nullptr, uint32_t threads = 1) noexcept;

    // As above, on this thread alone.
    bool convert(const picture_frame_info& source, const frame_record& destination);

private:
    struct state;
    std::unique_ptr<state> state_;
};
