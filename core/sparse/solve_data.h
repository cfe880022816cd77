// What the optimizer prepares for solves with a CSR matrix, and how a driver gets it.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers ----

// The record for solves with one triangle of a matrix, with its latest values: a dense block, or the triangle in
// slices. Null: solve row by row.
const sparse_solve_data *prepared_solves(int32_t data_type, const sparse_matrix_data &m, bool lower, bool unit);

// The same for the diagonal alone, which stands in the matrix's side record.
const sparse_solve_data *prepared_diagonal(int32_t data_type, const sparse_matrix_data &m, bool unit);

// ---- for the optimizer ----

// Sees to it that there is a record, with the diagonal and its reciprocals. False when memory is short.
bool add_diagonal(int32_t data_type, sparse_matrix_data &m);

// Prepares a CSR matrix for solves under the hint. Triangles are copied into slices, or a matrix of order 8 or 64 into
// a dense block, if enough calls are expected and copies are welcome. For all others, what solves row by row look up
// first is kept.
sparse_status prepare_solve(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH
