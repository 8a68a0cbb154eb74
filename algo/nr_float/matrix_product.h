// The matrix product of both networks, where nearly half of their time goes.
#pragma once

// out[i][j] += row i of x · row j of the weights; all rows have `length` values.
//
// Lane l of a sum gathers the elements l, l + 4, ... The shared network kernels gather
// pairs instead, which costs a shuffle for each load and gives other last digits.
void add_matrix_product(const float* x, int rows, const float* weights, int outputs, int length, float* out);
