// What the optimizers prepare for smoothers with a CSR matrix, and how a driver gets it.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers: with the matrix's latest values, or null ----

// For steps that take the entries of one triangle for both.
const sparse_symgs_data *symgs_slices(const sparse_handle &handle, bool lower);
const sparse_packed_rows *packed_rows(const sparse_handle &handle);
// Of a matrix that is stored whole and taken as symmetric, with a unit diagonal.
const sparse_split_form *split_form(const sparse_handle &handle);

// ---- for optimizers ----
//
// All of them make copies, if these are welcome.

// Slices, if enough calls are expected and the rows aren't too uneven. Gives the handle its transposed form, which has
// the half that isn't stored.
sparse_status prepare_symgs(sparse_handle &handle, sparse_hint_node &hint);
// These take less memory than the matrix: they have short offsets in place of column numbers, so not every matrix fits.
sparse_status prepare_lu_smoother(sparse_handle &handle, sparse_hint_node &hint);
sparse_status prepare_relaxation(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH
