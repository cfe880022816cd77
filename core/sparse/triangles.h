// Triangles as the optimizers lay them out for solves, and how a driver solves with them.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// Lays out the entries of a square CSR matrix on one side of its diagonal. False, with nothing kept, when memory is
// short or the layout has more entries than an index can count.
bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle);

// Takes the matrix's values anew. Its entries must be where they were.
void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle);

// Solves for a right-hand side in x, which becomes the solution. One more element, behind those of the matrix's rows,
// must be 0. `inverse` has the reciprocals of the diagonal; without it the diagonal is 1.
template <class T>
void solve_triangle(const sparse_triangle &triangle, index_t rows, bool lower, const T *inverse, T *x);

} // namespace zelk::ZELK_WIDTH
