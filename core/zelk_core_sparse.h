// The core library's functions that sparse handles rely on: services on a handle, optimizers, and the drivers of sparse
// products. Both libraries include this header. Each function exists for both index widths; a source that is compiled
// once per width sees its own.
#pragma once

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

/* y := alpha·op(A)·x + beta·y for a matrix in any storage, on several threads, with what it was optimized for.
 * The scalars and vectors are of the matrix's element type. y isn't read when beta is 0, and unchanged unless the call
 * succeeds. */
ZELK_EXPORT sparse_status ZELK_CORE_SPARSE_MV(int32_t operation, const void *alpha,
                                              zelk::ZELK_WIDTH::sparse_handle *matrix, sparse_descr descr,
                                              const void *x, const void *beta, void *y);

/* The same for a square matrix, and *dot := the sum of x·y, nothing conjugated. */
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(dotmv)(int32_t operation, const void *alpha,
                                                     zelk::ZELK_WIDTH::sparse_handle *matrix, sparse_descr descr,
                                                     const void *x, const void *beta, void *y, void *dot);

/* C := alpha·op(A)·B + beta·C for the same matrices and dense ones with so many columns, whose lines, columns or rows
 * as the layout says, are ldb and ldc elements apart. All else is as above. The last bits of a column may depend on
 * their number, and on optimizing; for general matrices they don't depend on threads. */
ZELK_EXPORT sparse_status ZELK_CORE_SPARSE_MM(int32_t operation, const void *alpha,
                                              zelk::ZELK_WIDTH::sparse_handle *matrix, sparse_descr descr,
                                              int32_t layout, const void *b, zelk::ZELK_WIDTH::index_t columns,
                                              zelk::ZELK_WIDTH::index_t ldb, const void *beta, void *c,
                                              zelk::ZELK_WIDTH::index_t ldc);

/* Solves op(A)·y = alpha·x with a triangle or the diagonal of a CSR matrix, or with a triangle, a block triangle or the
 * block diagonal of a BSR one; with what the matrix was optimized for, and then on several threads if that pays.
 * Entries may lie in any order. Of several elements on the diagonal of a CSR matrix the first one counts, of several
 * diagonal blocks the last one.
 *
 * A triangle's or diagonal's elements must be stored or taken as ones: anything else is an invalid value. Diagonal
 * blocks that are taken whole may be missing, which makes them the identity, as a unit diagonal does.
 * x and y may be the same vector. y is unchanged unless the call succeeds. */
ZELK_EXPORT sparse_status ZELK_CORE_SPARSE_TRSV(int32_t operation, const void *alpha,
                                                zelk::ZELK_WIDTH::sparse_handle *matrix, sparse_descr descr,
                                                const void *x, void *y);

/* The same for `columns` right-hand sides in a dense matrix. The lines of x and y, columns or rows as the layout says,
 * are ldx and ldy elements apart. Hints for single right-hand sides serve here, too; CSR matrices take no others. */
ZELK_EXPORT sparse_status ZELK_CORE_SPARSE_TRSM(int32_t operation, const void *alpha,
                                                zelk::ZELK_WIDTH::sparse_handle *matrix, sparse_descr descr,
                                                int32_t layout, const void *x, zelk::ZELK_WIDTH::index_t columns,
                                                zelk::ZELK_WIDTH::index_t ldx, void *y, zelk::ZELK_WIDTH::index_t ldy);

/* Smoothers improve a solution x of A·x = b for a square CSR matrix A = L + D + U. Of several elements in a place of
 * the diagonal the last one counts, and a row without any makes the matrix an invalid value. x and y are unchanged
 * unless the call succeeds.
 *
 * A step of symmetric Gauss-Seidel from alpha·x on, whose old x isn't read when alpha is 0; then y := A·x. The matrix
 * is symmetric, complex ones without conjugation, and its diagonal isn't unit. A fill of sparse_full takes the upper
 * triangle. */
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(symgs)(int32_t operation, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                     sparse_descr descr, const void *alpha, const void *b, void *x);
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(symgs_mv)(int32_t operation, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                        sparse_descr descr, const void *alpha, const void *b, void *x,
                                                        void *y);

/* x := x + (D + U)⁻¹·D·(L + D)⁻¹·(b - A·x) for a general matrix, as it is. */
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(lu_smoother)(int32_t operation, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                           sparse_descr descr, const void *b, void *x);

/* A sweep of over-relaxation from alpha·x on, forward, which is the only kind that is supported:
 *     x[i] := (1 - omega)·x[i] + omega·(b[i] - the sum of the other a[i,j]·x[j]) / a[i,i].
 * The matrix is stored whole: general, or symmetric or Hermitian with a fill of sparse_full, which may have a unit
 * diagonal. It may have more columns than rows; their elements of x are neither scaled nor changed. With an alpha of 0
 * the others aren't read. */
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(sorv)(int32_t sor_type, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                    sparse_descr descr, const void *omega, const void *alpha,
                                                    const void *b, void *x);

/* C := alpha·op(A)·B·op(A)ᴴ + beta·C and C := alpha·op(A)·op(A)ᴴ + beta·C for a CSR matrix A and dense matrices, of
 * which the upper triangles count. B is Hermitian, or symmetric for real types. Both are stored as `layout` says. C
 * isn't read when beta is 0, its lower triangle is never touched, and it is unchanged unless the call succeeds. */
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(syprd)(int32_t operation, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                     const void *b, int32_t layout, zelk::ZELK_WIDTH::index_t ldb,
                                                     const void *alpha, const void *beta, void *c,
                                                     zelk::ZELK_WIDTH::index_t ldc);
ZELK_EXPORT sparse_status ZELK_CORE_OF_HANDLE(syrkd)(int32_t operation, zelk::ZELK_WIDTH::sparse_handle *matrix,
                                                     const void *alpha, const void *beta, void *c, int32_t layout,
                                                     zelk::ZELK_WIDTH::index_t ldc);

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
