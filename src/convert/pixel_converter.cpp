#include "convert/pixel_converter.hpp"

#include "platform/processor.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>

namespace {

constexpr uint32_t max_slices = 128;

bool divides(subsampling_t factors, uint32_t width, uint32_t height) {
    return width % factors.x == 0 && height % factors.y == 0;
}

bool is_size(uint32_t width, uint32_t height) {
    constexpr uint32_t limit = std::numeric_limits<int>::max() / 2; // an int counts bytes of 16-bit samples
    return width > 0 && height > 0 && width <= limit && height <= limit;
}

} // namespace

pixel_converter_c::pixel_converter_c(const allocator_pair& memory)
    : CExtAllacator(memory), plan_(memory), slices_(memory) {}

conversion_result pixel_converter_c::run(const frame_record& destination, const converter_source& source,
                                         SharedThreadPool* pool, uint32_t threads) noexcept {
    request wanted{.source = source.format,
                   .format = find_format(destination.fourcc),
                   .width = destination.width,
                   .height = destination.height};
    wanted.source.width = std::min(wanted.source.width, wanted.width);
    wanted.source.height = std::min(wanted.source.height, wanted.height);
    if (!wanted.format || !is_size(wanted.source.width, wanted.source.height) ||
        !is_size(wanted.width, wanted.height))
        return conversion_result::refused;

    const format_layout& layout = wanted.format->layout;
    if (!divides(wanted.source.chroma(), wanted.source.width, wanted.source.height) ||
        !divides(layout.luma, wanted.width, wanted.height) ||
        !divides(layout.chroma, wanted.width, wanted.height))
        return conversion_result::refused;
    for (int plane = 0; plane < layout.plane_count; ++plane) {
        const int place = plane && wanted.format->cr_first ? 3 - plane : plane;
        const auto stride = static_cast<int32_t>(destination.strides[place]);
        if (!destination.planes[place] ||
            layout.planes[plane].row_bytes(wanted.width) > static_cast<uint64_t>(std::abs(int64_t{stride})))
            return conversion_result::refused;
        destination_[plane] = {destination.planes[place], stride};
    }

    if (threads == 0) threads = cpu_count();
    wanted.slice_count = std::min({std::max(wanted.height / 4, 1u), threads, max_slices});
    if (const conversion_result result = prepare(wanted); result != conversion_result::done) return result;

    source_ = source.planes;
    runner_.run(
        static_cast<int>(wanted.slice_count), pool,
        [](void* converter, int slice) noexcept {
            static_cast<pixel_converter_c*>(converter)->convert_slice(slice);
        },
        this);
    return conversion_result::done;
}

// Makes the plan and everything that the slices need, unless the last picture was of the same kind.
conversion_result pixel_converter_c::prepare(const request& wanted) {
    if (planned_ == wanted) return conversion_result::done;
    planned_ = {};
    slices_.clear();
    try {
        if (!plan_conversion(memory(), wanted.source, *wanted.format, wanted.width, wanted.height, plan_))
            return conversion_result::no_conversion;
        slices_.reserve(wanted.slice_count);
        for (uint32_t i = 0; i < wanted.slice_count; ++i) slices_.emplace_back(memory(), plan_.planes);
    } catch (const std::bad_alloc&) {
        return conversion_result::out_of_memory;
    }
    planned_ = wanted;
    return conversion_result::done;
}

void pixel_converter_c::convert_slice(int slice) {
    // Every plane of every format begins a row where a slice does.
    const uint32_t slice_height = planned_.height / planned_.slice_count / 4 * 4;
    const uint32_t begin = slice * slice_height;
    const bool last = static_cast<uint32_t>(slice) + 1 == planned_.slice_count;
    const uint32_t end = last ? planned_.height : begin + slice_height;

    slice_rows& rows = slices_[slice];
    rows.begin(source_);
    const format_layout& layout = planned_.format->layout;
    for (uint32_t y = begin; y < end; ++y)
        for (int plane = 0; plane < layout.plane_count; ++plane) {
            const uint32_t factor = layout.planes[plane].rows;
            if (y % factor) continue;
            const auto row = static_cast<int>(y / factor);
            rows.write_row(plan_.destination[plane], row,
                           destination_[plane].first + row * destination_[plane].stride);
        }
}
