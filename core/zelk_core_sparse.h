// The core library's functions that sparse handles rely on: services on a handle, optimizers, and the drivers of sparse
// products. Both libraries include this header. Each function exists for both index widths; a source that is compiled
// once per width sees its own.
#pragma once

#include "sparse/handle.h"

#if ZELK_INDEX_BITS == 32
#define ZELK_CORE_SPARSE(name) zelk_sparse_##name##_i4
#else
#define ZELK_CORE_SPARSE(name) zelk_sparse_##name##_i8
#endif

#define ZELK_CORE_SPARSE_EACH(name, ARGS)                                                                              \
  ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_##ARGS ZELK_CORE_SPARSE(s_##name), ZELK_CORE_SPARSE(d_##name),             \
      ZELK_CORE_SPARSE(c_##name), ZELK_CORE_SPARSE(z_##name);

namespace zelk::ZELK_WIDTH {

// ---- services ----

// Puts op(matrix) into handle->data_t, in the handle's format, with the indices of every line sorted. Of complex types,
// conj_values holds the conjugated values after a conjugate transposition. The record itself stays where it is when it
// is filled again.
using sparse_core_transpose = sparse_status(sparse_handle *handle, int32_t operation);

// Replaces the caller's arrays by copies that the handle owns.
using sparse_core_copy = sparse_status(sparse_handle *handle);

// Brings a compressed matrix into the form where rows_end is rows_start + 1. The last three arguments aren't read.
using sparse_core_convert = sparse_status(sparse_handle *handle, int32_t operation, index_t rows, index_t cols);

// Prepares a matrix for the hint. An optimizer that declines answers 0 and leaves the hint's result null.
using sparse_core_optimizer = sparse_status(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *);

} // namespace zelk::ZELK_WIDTH

ZELK_BEGIN

ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_transpose ZELK_CORE_SPARSE(transposeMatrix);
ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_copy ZELK_CORE_SPARSE(copy_sparse_matrix);
ZELK_CORE_SPARSE_EACH(convert_to_3_arrays_in_place, convert)

ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_optimizer ZELK_CORE_SPARSE(optimize_csr_mv),
    ZELK_CORE_SPARSE(optimize_csr_dotmv), ZELK_CORE_SPARSE(optimize_csr_mm), ZELK_CORE_SPARSE(optimize_csr_trsv),
    ZELK_CORE_SPARSE(optimize_csr_symgs), ZELK_CORE_SPARSE(optimize_csr_lu_smoother),
    ZELK_CORE_SPARSE(optimize_csr_sorv), ZELK_CORE_SPARSE(optimize_bsr_mv), ZELK_CORE_SPARSE(optimize_bsr_mm),
    ZELK_CORE_SPARSE(optimize_bsr_trsv), ZELK_CORE_SPARSE(optimize_bsr_trsm),
    ZELK_CORE_SPARSE(optimize_bsr_lu_smoother);

ZELK_END
