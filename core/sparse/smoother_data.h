// What the optimizers prepare for smoothers with a CSR matrix, and how a driver gets it.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers: with the matrix's latest values, or null ----

const sparse_packed_rows *packed_rows(const sparse_handle &handle);
// Of a matrix that is stored whole and taken as symmetric, with a unit diagonal.
const sparse_split_form *split_form(const sparse_handle &handle);

// ---- for optimizers ----
//
// Both forms are copies, which take less memory than the matrix. They have short offsets in place of column numbers, so
// not every matrix has one.

sparse_status prepare_lu_smoother(sparse_handle &handle, sparse_hint_node &hint);
sparse_status prepare_relaxation(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH
