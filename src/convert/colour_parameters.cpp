#include "convert/colour_parameters.hpp"

colour_parameters::colour_parameters(const allocator_pair& memory, const colour_change& change)
    : CExtAllacator(memory), matrix(colour_matrix::make(change.source, change.depth, change.full_range)) {}
