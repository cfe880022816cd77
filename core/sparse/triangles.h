// Triangles as the optimizers lay them out for solves, and how a driver solves with them.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers ----

// What there is for one triangle of a matrix, with its latest values. Null: solve row by row.
const sparse_triangle *prepared_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, bool unit);

// Solves for a right-hand side in x, which becomes the solution. One more element, behind those of the matrix's rows,
// must be 0. `inverse` has the reciprocals of the diagonal; without it the diagonal is 1.
template <class T>
void sweep_triangle(const sparse_triangle &triangle, index_t rows, bool lower, const T *inverse, T *x);

// ---- for optimizers ----

// Prepares a CSR matrix for solves with a triangle under the hint, if enough calls are expected and copies are welcome.
sparse_status prepare_solve(sparse_handle &handle, sparse_hint_node &hint);

// Lays out the entries of a square CSR matrix on one side of its diagonal. False, with nothing kept, when memory is
// short or the rows are so uneven that filling them up would cost too much.
bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle);

void free_triangle(sparse_triangle &triangle);

// Takes the matrix's values anew. Its entries must be where they were.
void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle);

} // namespace zelk::ZELK_WIDTH
