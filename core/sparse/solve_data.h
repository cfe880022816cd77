// What the optimizer prepares for solves with a CSR matrix, and how a driver gets it.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers ----

// The record for solves with one triangle of a matrix, with its latest values: a dense block, or the triangle in
// slices. Null: solve row by row.
const sparse_solve_data *prepared_solves(int32_t data_type, const sparse_matrix_data &m, bool lower, bool unit);

// ---- for the optimizer ----

// Prepares a CSR matrix for solves under the hint. Triangles are copied into slices, or a matrix of order 8 or 64 into
// a dense block, if enough calls are expected and copies are welcome. For all others, what solves row by row look up
// first is kept.
sparse_status prepare_solve(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH
