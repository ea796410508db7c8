// The stages that lead from one picture to another.
#pragma once

#include "convert/colour_parameters.hpp"
#include "convert/conversion_options.hpp"
#include "convert/frame_descriptor.hpp"
#include "convert/slice_rows.hpp"
#include "platform/allocator.hpp"

#include <array>
#include <memory>

namespace hevc::convert {

struct conversion_plan {
    explicit conversion_plan(const allocator_pair& memory) : colours(memory), planes(memory) {}

    host_vector<std::unique_ptr<colour_parameters>> colours; // the stages refer to them
    conversion_planes planes;
    // The planes that become those of the destination, and black ones as wide as it is with its borders.
    std::array<int, 3> destination{}, black{};
};

// The destination's size is that within the borders. False when no conversion leads there. Throws
// std::bad_alloc.
bool plan_conversion(const allocator_pair& memory, const picture_format& source,
                     const picture_format& destination, const conversion_options& options,
                     conversion_plan& plan);

} // namespace hevc::convert
