// The optimizers that build something.
#include "core/sparse/block_smoother.h"
#include "core/sparse/layouts.h"
#include "core/sparse/smoother_data.h"
#include "core/sparse/solve_data.h"
#include "core/sparse/solves.h"

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE(optimize_csr_mv)(sparse_handle *handle, sparse_hint_node *hint, sparse_opt_workspace *) {
  // None of these optimizers uses its workspace, so that argument has no name. Handle and hint are
  // dereferenced at once and must not be null.
  return prepare_product(*handle, *hint, false);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_dotmv)(sparse_handle *handle, sparse_hint_node *hint,
                                                   sparse_opt_workspace *) {
  // Differs from the optimizer above in the last argument alone, so a change to prepare_product
  // reaches both.
  return prepare_product(*handle, *hint, true);
}
sparse_status ZELK_CORE_SPARSE(optimize_bsr_mv)(sparse_handle *handle, sparse_hint_node *hint, sparse_opt_workspace *) {
  // The two mm optimizers below end in the same call, so what is prepared can depend on the handle
  // and the hint only.
  return prepare_ranges(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_mm)(sparse_handle *handle, sparse_hint_node *hint, sparse_opt_workspace *) {
  return prepare_ranges(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_bsr_mm)(sparse_handle *handle, sparse_hint_node *hint, sparse_opt_workspace *) {
  return prepare_ranges(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_trsv)(sparse_handle *handle, sparse_hint_node *hint,
                                                  sparse_opt_workspace *) {
  return prepare_solve(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_bsr_trsv)(sparse_handle *handle, sparse_hint_node *hint,
                                                  sparse_opt_workspace *) {
  return prepare_blocks(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_bsr_trsm)(sparse_handle *handle, sparse_hint_node *hint,
                                                  sparse_opt_workspace *) {
  return prepare_blocks(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_lu_smoother)(sparse_handle *handle, sparse_hint_node *hint,
                                                         sparse_opt_workspace *) {
  // Success doesn't mean that something was built. For a matrix that doesn't qualify the hint's
  // result stays as it was, and the smoother then works on the stored arrays.
  return prepare_lu_smoother(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_bsr_lu_smoother)(sparse_handle *handle, sparse_hint_node *hint,
                                                         sparse_opt_workspace *) {
  return prepare_block_smoother(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_sorv)(sparse_handle *handle, sparse_hint_node *hint,
                                                  sparse_opt_workspace *) {
  // Like the LU smoother's, this returns success even if the matrix can't have the split form or
  // too few calls are expected.
  return prepare_relaxation(*handle, *hint);
}
sparse_status ZELK_CORE_SPARSE(optimize_csr_symgs)(sparse_handle *handle, sparse_hint_node *hint,
                                                   sparse_opt_workspace *) {
  // Touches more than the hint: the handle may keep a transposed matrix from this, even when no
  // slices come of it in the end.
  return prepare_symgs(*handle, *hint);
}
