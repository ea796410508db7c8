#include "convert/pixel_converter.hpp"

#include "platform/processor.hpp"
#include "platform/thread_pool.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <xmmintrin.h>

namespace hevc::convert {

namespace {

constexpr uint32_t max_slices = 128;

// Whether a cut there leaves all samples whole that several columns or rows share.
bool cuts_no_sample(const format_layout& layout, int64_t x, int64_t y) {
    const auto divides = [=](subsampling_t factors) { return x % factors.x == 0 && y % factors.y == 0; };
    return divides(layout.luma) && divides(layout.chroma);
}

bool is_sound_size(const format_layout& layout, int64_t width, int64_t height) {
    constexpr int64_t limit = std::numeric_limits<int>::max() / 16; // an int counts the bytes of any row
    return width > 0 && height > 0 && width <= limit && height <= limit &&
           cuts_no_sample(layout, width, height);
}

bool is_sound(const frame_descriptor& frame) {
    const picture_format& format = frame.format;
    const format_layout& layout = format.layout;
    if (!is_sound_size(layout, format.width, format.height)) return false;
    for (int plane = 0; plane < layout.plane_count; ++plane) {
        const auto room = uint64_t(std::abs(int64_t{frame.strides[plane]}));
        if (!frame.planes[plane] || layout.planes[plane].row_bytes(format.width) > room) return false;
    }
    return true;
}

bool has_sound_numbers(const picture_format& format) {
    const auto is_place = [](float siting) { return siting >= -0.5f && siting <= 0.5f; };
    return is_usable(format.colour) && is_place(format.luma_siting.x) && is_place(format.luma_siting.y) &&
           is_place(format.chroma_siting.x) && is_place(format.chroma_siting.y);
}

// Moves the frame to another first column and row, and gives it another size. False when that leaves no
// picture or cuts a group of samples.
bool move(frame_descriptor& frame, int64_t left, int64_t top, int64_t width, int64_t height) {
    const format_layout& layout = frame.format.layout;
    if (!is_sound_size(layout, width, height) || !cuts_no_sample(layout, left, top)) return false;
    for (int plane = 0; plane < layout.plane_count; ++plane) {
        const plane_shape_t& shape = layout.planes[plane];
        // The last group of a row may be begun only.
        const bool ends_with_row = left + width == frame.format.width;
        if (left % shape.pixels || (!ends_with_row && width % shape.pixels)) return false;
        frame.planes[plane] += top / shape.rows * frame.strides[plane] + left / shape.pixels * shape.bytes;
    }
    frame.format.width = uint32_t(width);
    frame.format.height = uint32_t(height);
    return true;
}

void turn_upside_down(frame_descriptor& frame) {
    for (int plane = 0; plane < frame.format.layout.plane_count; ++plane) {
        const ptrdiff_t rows = frame.format.height / frame.format.layout.planes[plane].rows;
        frame.planes[plane] += (rows - 1) * frame.strides[plane];
        frame.strides[plane] = -frame.strides[plane];
    }
}

// Real numbers are rounded to the nearest integer, whatever the thread is used to.
class nearest_rounding {
public:
    nearest_rounding() : saved_(_mm_getcsr()) { _mm_setcsr(saved_ & ~_MM_ROUND_MASK); }
    ~nearest_rounding() { _mm_setcsr(saved_); }
    nearest_rounding(const nearest_rounding&) = delete;

private:
    const unsigned saved_;
};

} // namespace

pixel_converter_c::pixel_converter_c(const allocator_pair& memory)
    : CExtAllacator(memory), plan_(memory), slices_(memory) {}
pixel_converter_c::~pixel_converter_c() = default;

conversion_result pixel_converter_c::run(const frame_descriptor& destination, const frame_descriptor& source,
                                         const conversion_options& options) noexcept {
    const nearest_rounding rounding; // for the plan, too
    const format_layout& made = destination.format.layout;
    if (!is_sound(destination) || !is_sound(source) || options.dci_luminance_mode != 0 ||
        made.chroma_depth != made.depth || // as many bits for all is what a plan ends with
        (source.format.progressive && !destination.format.progressive))
        return conversion_result::refused;

    source_ = source;
    destination_ = destination;
    const picture_margins& margins = source.format.margins;
    if (!move(source_, -int64_t{margins.left}, 0, int64_t{source.format.width} + margins.left + margins.right,
              source.format.height) ||
        !move(destination_, options.border_left, options.border_top,
              int64_t{destination.format.width} - options.border_left - options.border_right,
              int64_t{destination.format.height} - options.border_top - options.border_bottom))
        return conversion_result::refused;
    if (options.flip) turn_upside_down(destination_);

    request wanted{.source = source_.format, .destination = destination_.format, .options = options};
    wanted.options.thread_pool = nullptr;
    wanted.options.thread_count = 0;
    const uint32_t threads = options.thread_count ? options.thread_count : cpu_count();
    wanted.slice_count = std::min({std::max(wanted.destination.height / 4, 1u), threads, max_slices});
    try {
        if (planned_ != wanted)
            if (const conversion_result result = plan(wanted); result != conversion_result::done)
                return result;
        if (!options.thread_pool) keep_threads(wanted.slice_count - 1);
    } catch (const std::bad_alloc&) {
        return conversion_result::out_of_memory;
    }

    runner_.run(
        int(wanted.slice_count), options.thread_pool ? options.thread_pool : own_pool_.get(),
        [](void* converter, int slice) noexcept {
            static_cast<pixel_converter_c*>(converter)->convert_slice(slice);
        },
        this);
    return conversion_result::done;
}

// Makes the plan and everything that the slices need.
conversion_result pixel_converter_c::plan(const request& wanted) {
    if (!has_sound_numbers(wanted.source) || !has_sound_numbers(wanted.destination))
        return conversion_result::refused;
    planned_ = {};
    slices_.clear();
    if (!plan_conversion(memory(), wanted.source, wanted.destination, wanted.options, plan_))
        return conversion_result::no_conversion;
    slices_.reserve(wanted.slice_count);
    for (uint32_t i = 0; i < wanted.slice_count; ++i) slices_.emplace_back(memory(), plan_.planes);
    planned_ = wanted;
    return conversion_result::done;
}

void pixel_converter_c::keep_threads(uint32_t count) {
    if (count == 0 || (own_pool_ && own_pool_->worker_count() == count)) return;
    own_pool_.reset();
    own_pool_ = make_object<SharedThreadPool>(memory(), true, int(count), 512u, 0);
    if (!own_pool_->failed()) return;
    own_pool_.reset();
    throw std::bad_alloc();
}

void pixel_converter_c::convert_slice(int slice) {
    // Every plane of every format begins a row where a slice does.
    const uint32_t height = planned_.destination.height;
    const uint32_t slice_height = height / planned_.slice_count / 4 * 4;
    const uint32_t begin = slice * slice_height;
    const bool last = uint32_t(slice) + 1 == planned_.slice_count;
    const uint32_t end = last ? height : begin + slice_height;

    const nearest_rounding rounding;
    slice_rows& rows = slices_[slice];
    rows.begin(source_);
    const format_layout& layout = planned_.destination.layout;
    for (int plane = 0; plane < layout.plane_count; ++plane) {
        const int factor = layout.planes[plane].rows;
        const int first = int(begin) / factor, behind = int(end) / factor;
        rows.set_destination(plan_.destination[plane], destination_.planes[plane],
                             destination_.strides[plane], first, behind);
        if (planned_.options.has_borders()) write_borders(rows, plane, first, behind);
    }
    // Asking for a row makes it in the destination. Those of the source are there already.
    for (uint32_t y = begin; y < end; ++y)
        for (int plane = 0; plane < layout.plane_count; ++plane) {
            const int made = plan_.destination[plane];
            const uint32_t factor = layout.planes[plane].rows;
            if (made >= source_planes && y % factor == 0) rows.row(made, int(y / factor));
        }
}

// Those beside the rows from `begin` to before `end`, and those above the first and below the last row.
void pixel_converter_c::write_borders(slice_rows& rows, int plane, int begin, int end) {
    const conversion_options& options = planned_.options;
    const plane_shape_t& shape = planned_.destination.layout.planes[plane];
    const uint8_t* black = rows.row(plan_.black[plane], 0);
    const auto left = ptrdiff_t(shape.row_bytes(options.border_left));
    const auto right = ptrdiff_t(shape.row_bytes(options.border_right));
    const auto inner = ptrdiff_t(shape.row_bytes(planned_.destination.width));
    const ptrdiff_t stride = destination_.strides[plane];
    uint8_t* const first = destination_.planes[plane];
    for (int y = begin; y < end; ++y) {
        std::memcpy(first + y * stride - left, black, left);
        std::memcpy(first + y * stride + inner, black + left + inner, right);
    }

    // A picture that begins at the bottom has the rows of the lower border in front of it.
    const auto [above, below] = options.flip ? std::pair(options.border_bottom, options.border_top)
                                             : std::pair(options.border_top, options.border_bottom);
    const int height = int(planned_.destination.height / shape.rows);
    const auto write_rows = [&](int from, int to) {
        for (int y = from; y < to; ++y) std::memcpy(first + y * stride - left, black, left + inner + right);
    };
    if (begin == 0) write_rows(-int(above / shape.rows), 0);
    if (end == height) write_rows(height, height + int(below / shape.rows));
}

} // namespace hevc::convert
