// Turns pictures into other pixel formats, sizes and colours.
#pragma once

#include "convert/conversion_options.hpp"
#include "convert/conversion_plan.hpp"
#include "convert/frame_descriptor.hpp"
#include "convert/slice_runner.hpp"
#include "platform/allocator.hpp"

#include <cstdint>
#include <memory>

class SharedThreadPool;

namespace hevc::convert {

enum class conversion_result : uint32_t {
    done = 0,
    out_of_memory = 1,
    refused = 2, // pictures or options that make no sense
    no_conversion = 3,
};

// Keeps its plan and buffers: converting a stream of equal pictures costs only the work on the rows.
class pixel_converter_c final : public CExtAllacator {
public:
    explicit pixel_converter_c(const allocator_pair& memory);
    ~pixel_converter_c() override;

    // On any failure the destination stays untouched and the next run starts afresh.
    conversion_result run(const frame_descriptor& destination, const frame_descriptor& source,
                          const conversion_options& options = {}) noexcept;

private:
    struct request {
        picture_format source, destination;
        conversion_options options; // without threads
        uint32_t slice_count = 0;   // 0: no plan

        bool operator==(const request&) const = default;
    };

    // Throw std::bad_alloc.
    conversion_result plan(const request& wanted);
    void keep_threads(uint32_t count); // for pictures that come without a pool

    void convert_slice(int slice);
    void write_borders(slice_rows& rows, int plane, int begin, int end);

    request planned_;
    conversion_plan plan_;
    host_vector<slice_rows> slices_;
    frame_descriptor source_, destination_; // with margins, and within the borders
    slice_runner runner_;
    std::unique_ptr<SharedThreadPool> own_pool_; // ends first, as it may come late to its tasks
};

} // namespace hevc::convert
