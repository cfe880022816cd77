// The core library's functions that sparse handles rely on: services on a handle, optimizers, and the drivers of sparse
// products. Both libraries include this header. Each function exists for both index widths; a source that is compiled
// once per width sees its own, also of those that programs call.
#pragma once

#include "core/zelk_core_handles.h"
#include "sparse/handle.h"
#include "zelk_avx2/sparse_product.h"

#if ZELK_INDEX_BITS == 32
#define ZELK_CORE_SPARSE(name) zelk_sparse_##name##_i4
#define ZELK_CORE_SPARSE_MV zelk_core_sparse_mv_i4
#define ZELK_CORE_SPARSE_MM zelk_core_sparse_mm_i4
#define ZELK_CORE_SPARSE_TRSV zelk_core_sparse_trsv_i4
#define ZELK_CORE_SPARSE_TRSM zelk_core_sparse_trsm_i4
#define ZELK_CORE_OF_HANDLE(name) zelk_core_sparse_##name##_i4
#else
#define ZELK_CORE_SPARSE(name) zelk_sparse_##name##_i8
#define ZELK_CORE_SPARSE_MV zelk_core_sparse_mv_i8
#define ZELK_CORE_SPARSE_MM zelk_core_sparse_mm_i8
#define ZELK_CORE_SPARSE_TRSV zelk_core_sparse_trsv_i8
#define ZELK_CORE_SPARSE_TRSM zelk_core_sparse_trsm_i8
#define ZELK_CORE_OF_HANDLE(name) zelk_core_sparse_##name##_i8
#endif

#define ZELK_CORE_SPARSE_EACH(name, ARGS)                                                                              \
  ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_##ARGS ZELK_CORE_SPARSE(s_##name), ZELK_CORE_SPARSE(d_##name),             \
      ZELK_CORE_SPARSE(c_##name), ZELK_CORE_SPARSE(z_##name);

// A table of such functions, in the order of the type codes.
#define ZELK_CORE_SPARSE_BY_TYPE(name)                                                                                 \
  { ZELK_CORE_SPARSE(d_##name), ZELK_CORE_SPARSE(s_##name), ZELK_CORE_SPARSE(z_##name), ZELK_CORE_SPARSE(c_##name) }

namespace zelk::ZELK_WIDTH {

// ---- services ----

// Sees to it that handle->data_t holds the transposed matrix, in the handle's format, with the indices of every line
// sorted, and for a conjugate transposition of a complex type its conjugated values in conj_values. What is right stays
// untouched, so threads may ask at the same time and then read. When it fails, data_t is as it was.
using sparse_core_transpose = sparse_status(sparse_handle *handle, int32_t operation);

// Replaces the caller's arrays by copies that the handle owns.
using sparse_core_copy = sparse_status(sparse_handle *handle);

// Prepares a matrix for the hint. An optimizer that declines answers 0 and leaves the hint's result null.
using sparse_core_optimizer = sparse_status(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *);

// ---- sparse products, for CSR and BSR; CSC operands come exchanged, as the CSR forms of their transposes ----
//
// The second member of each pair is the BSR one, whose last arguments are the operands' block_col_major and the block
// size. Everything else is counted in blocks then. Bases are those of each matrix.

#define ZELK_CORE_GROUPS(a, b) ZELK_SPARSE_GROUP(index_t, void, a), ZELK_SPARSE_GROUP(index_t, void, b)

// The workspace of a product of rows x cols. `mode` is handed on to the functions that follow.
using sparse_core_workspace_len = sparse_status(index_t rows, index_t cols, int32_t request, int64_t *length,
                                                index_t *mode);
using sparse_core_allocate_workspace = sparse_status(int64_t length, void **workspace);
using sparse_core_deallocate_workspace = sparse_status(void **workspace);

// Fills rows + 1 row pointers.
using sparse_core_compute_nnz = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), index_t c_base,
                                              index_t *c_rows_start, index_t mode, void *workspace, int32_t request);
using sparse_core_bsr_compute_nnz = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), index_t c_base,
                                                  index_t *c_rows_start, index_t mode, void *workspace, int32_t request,
                                                  index_t a_col_major, index_t b_col_major, index_t block_size);

// Fills the columns, unless an earlier call has, and the values, unless only the structure is asked for.
using sparse_core_finalize = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), index_t c_base,
                                           void *c_values, index_t *c_col_indx, index_t *c_rows_start,
                                           int32_t columns_present, index_t mode, void *workspace, int32_t request);
using sparse_core_bsr_finalize = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), index_t c_base,
                                               void *c_values, index_t *c_col_indx, index_t *c_rows_start,
                                               int32_t columns_present, index_t mode, void *workspace, int32_t request,
                                               index_t a_col_major, index_t b_col_major, index_t block_size);

// Dense C := alpha·A·B + beta·C.
template <class T> using sparse_core_spmmd = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), T *c,
                                                           int32_t layout, index_t ldc, T alpha, T beta);
template <class T> using sparse_core_bsr_spmmd = sparse_status(index_t rows, index_t cols, ZELK_CORE_GROUPS(a, b), T *c,
                                                               int32_t layout, index_t ldc, T alpha, T beta,
                                                               index_t a_col_major, index_t b_col_major,
                                                               index_t block_size);

// The upper triangle of op(A)·op(A)ᵀ and of op(A)·B·op(A)ᵀ, given A and its transpose `t`, which is conjugated for
// complex types. C's arrays are made where they are null; what a failed call has made is released. B is one triangle,
// whose rows may lie apart, and isn't changed.
using sparse_core_syrk = sparse_status(int32_t request, int32_t operation, index_t rows, index_t cols,
                                       ZELK_CORE_GROUPS(a, t), index_t c_base, void **c_values, index_t **c_col_indx,
                                       index_t **c_rows_start);
using sparse_core_bsr_syrk = sparse_status(int32_t request, int32_t operation, index_t rows, index_t cols,
                                           ZELK_CORE_GROUPS(a, t), index_t c_base, void **c_values,
                                           index_t **c_col_indx, index_t **c_rows_start, index_t a_col_major,
                                           index_t block_size);
using sparse_core_sypr = sparse_status(int32_t request, int32_t operation, index_t rows, index_t cols,
                                       ZELK_CORE_GROUPS(a, t), const sparse_descr *descr_b, sparse_handle *b,
                                       index_t c_base, void **c_values, index_t **c_col_indx, index_t **c_rows_start);
using sparse_core_bsr_sypr = sparse_status(int32_t request, int32_t operation, index_t rows, index_t cols,
                                           ZELK_CORE_GROUPS(a, t), const sparse_descr *descr_b, sparse_handle *b,
                                           index_t c_base, void **c_values, index_t **c_col_indx,
                                           index_t **c_rows_start, index_t a_col_major, index_t b_col_major,
                                           index_t block_size);

} // namespace zelk::ZELK_WIDTH

ZELK_BEGIN

ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_transpose ZELK_CORE_SPARSE(transposeMatrix);
ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_copy ZELK_CORE_SPARSE(copy_sparse_matrix);

ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_optimizer ZELK_CORE_SPARSE(optimize_csr_mv),
    ZELK_CORE_SPARSE(optimize_csr_dotmv), ZELK_CORE_SPARSE(optimize_csr_mm), ZELK_CORE_SPARSE(optimize_csr_trsv),
    ZELK_CORE_SPARSE(optimize_csr_symgs), ZELK_CORE_SPARSE(optimize_csr_lu_smoother),
    ZELK_CORE_SPARSE(optimize_csr_sorv), ZELK_CORE_SPARSE(optimize_bsr_mv), ZELK_CORE_SPARSE(optimize_bsr_mm),
    ZELK_CORE_SPARSE(optimize_bsr_trsv), ZELK_CORE_SPARSE(optimize_bsr_trsm),
    ZELK_CORE_SPARSE(optimize_bsr_lu_smoother);

ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_workspace_len ZELK_CORE_SPARSE(csr__g_n_spmm_set_workspace_len),
    ZELK_CORE_SPARSE(bsr__g_n_spmm_set_workspace_len);
ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_allocate_workspace ZELK_CORE_SPARSE(csr__g_n_spmm_allocate_workspace),
    ZELK_CORE_SPARSE(bsr__g_n_spmm_allocate_workspace);
ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_deallocate_workspace ZELK_CORE_SPARSE(csr__g_n_spmm_deallocate_workspace);
ZELK_CORE_SPARSE_EACH(csr__g_n_spmm_compute_nnz, compute_nnz)
ZELK_CORE_SPARSE_EACH(bsr__g_n_spmm_compute_nnz, bsr_compute_nnz)
ZELK_CORE_SPARSE_EACH(csr__g_n_spmm_finalize, finalize)
ZELK_CORE_SPARSE_EACH(bsr__g_n_spmm_finalize, bsr_finalize)
ZELK_CORE_SPARSE_EACH(csr__g_n_syrk, syrk)
ZELK_CORE_SPARSE_EACH(bsr__g_n_syrk, bsr_syrk)
ZELK_CORE_SPARSE_EACH(csr__g_n_sypr, sypr)
ZELK_CORE_SPARSE_EACH(bsr__g_n_sypr, bsr_sypr)

#define ZELK_CORE_SPMMD(letter, T)                                                                                     \
  ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_spmmd<T> ZELK_CORE_SPARSE(letter##_csr_ng_n_spmmd);                        \
  ZELK_EXPORT zelk::ZELK_WIDTH::sparse_core_bsr_spmmd<T> ZELK_CORE_SPARSE(letter##_bsr_ng_n_spmmd);
ZELK_CORE_SPMMD(s, float)
ZELK_CORE_SPMMD(d, double)
ZELK_CORE_SPMMD(c, zelk_complex_float)
ZELK_CORE_SPMMD(z, zelk_complex_double)

ZELK_END
