#include "convert/pixel_converter.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>

namespace {

constexpr uint32_t max_slices = 128;

bool divides(subsampling_t factors, const picture_format& picture) {
    return picture.width % factors.x == 0 && picture.height % factors.y == 0;
}

bool is_sound(const frame_descriptor& frame) {
    const picture_format& format = frame.format;
    constexpr uint32_t limit = std::numeric_limits<int>::max() / 2; // an int counts bytes of 16-bit samples
    if (format.width == 0 || format.height == 0 || format.width > limit || format.height > limit)
        return false;
    if (!divides(format.layout.luma, format) || !divides(format.layout.chroma, format)) return false;
    for (int plane = 0; plane < format.layout.plane_count; ++plane) {
        const auto room = static_cast<uint64_t>(std::abs(int64_t{frame.strides[plane]}));
        if (!frame.planes[plane] || format.layout.planes[plane].row_bytes(format.width) > room) return false;
    }
    return true;
}

} // namespace

pixel_converter_c::pixel_converter_c(const allocator_pair& memory)
    : CExtAllacator(memory), plan_(memory), slices_(memory) {}

conversion_result pixel_converter_c::run(const frame_descriptor& destination, const frame_descriptor& source,
                                         const conversion_options& options) noexcept {
    if (!is_sound(destination) || !is_sound(source)) return conversion_result::refused;

    request wanted{.source = source.format, .destination = destination.format, .options = options};
    wanted.options.thread_pool = nullptr;
    wanted.options.thread_count = 0;
    wanted.slice_count =
        std::max(std::min({destination.format.height / 4, options.thread_count, max_slices}), 1u);
    if (const conversion_result result = prepare(wanted); result != conversion_result::done) return result;

    source_ = source;
    destination_ = destination;
    runner_.run(
        static_cast<int>(wanted.slice_count), options.thread_pool,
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
        if (!plan_conversion(memory(), wanted.source, wanted.destination, wanted.options, plan_))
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
    const uint32_t height = destination_.format.height;
    const uint32_t slice_height = height / planned_.slice_count / 4 * 4;
    const uint32_t begin = slice * slice_height;
    const bool last = static_cast<uint32_t>(slice) + 1 == planned_.slice_count;
    const uint32_t end = last ? height : begin + slice_height;

    slice_rows& rows = slices_[slice];
    rows.begin(source_);
    const format_layout& layout = destination_.format.layout;
    for (int plane = 0; plane < layout.plane_count; ++plane) {
        const auto factor = layout.planes[plane].rows;
        rows.set_destination(plan_.destination[plane], destination_.planes[plane],
                             destination_.strides[plane], static_cast<int>(begin / factor),
                             static_cast<int>(end / factor));
    }
    for (uint32_t y = begin; y < end; ++y)
        for (int plane = 0; plane < layout.plane_count; ++plane) {
            const uint32_t factor = layout.planes[plane].rows;
            if (y % factor == 0) rows.write_row(plan_.destination[plane], static_cast<int>(y / factor));
        }
}
