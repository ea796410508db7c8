// Rows that change the colours of whole pixels. Compilers make the best of them for every processor.
#pragma once

#include "convert/sample_lane.hpp"

class colour_parameters;

// From planes of one colour model to planes of the same, with other primaries or luma weights.
template <class Sample>
void matrix_row(row_outputs out, row_inputs in, int count, const colour_parameters& colours);

// By way of linear light: from real B, G, R and alpha to 8-bit planes of X', Y' and Z', or back.
void light_row_of_real(row_outputs out, row_inputs in, int count, const colour_parameters& colours);
void real_row_of_light(row_outputs out, row_inputs in, int count, const colour_parameters& colours);
