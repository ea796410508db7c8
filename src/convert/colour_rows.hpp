// Rows that change the colours of whole pixels. Compilers make the best of them for every processor.
#pragma once

#include "convert/sample_lane.hpp"

class colour_parameters;

// From planes of one colour model to planes of the same, with other primaries or luma weights.
template <class Sample>
void matrix_row(row_outputs out, row_inputs in, int count, const colour_parameters& colours);
