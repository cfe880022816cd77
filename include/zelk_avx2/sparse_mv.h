/* Kernels of sparse products with a vector. One call works a range of rows, or of columns, or of elements; the core
 * library splits the product and calls them from its threads.
 *
 * Nothing is validated, and only block matrices allocate. x and y don't overlap. Names, widths and element types are as
 * in sparse.h. An index base that isn't said to count cancels out. A beta of 0 (-0, too; complex: both parts) means
 * that the old y isn't read, but for the kernels with beta in their name.
 */
#ifndef ZELK_AVX2_SPARSE_MV_H
#define ZELK_AVX2_SPARSE_MV_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* Declares functions that answer with a pointer to their element type. */
#define ZELK_SPARSE_EACH_POINTER(name, ARGS)                                                                           \
  ZELK_SPARSE_BOTH(float *, s_##name, ARGS, float)                                                                     \
  ZELK_SPARSE_BOTH(double *, d_##name, ARGS, double)                                                                   \
  ZELK_SPARSE_BOTH(zelk_complex_float *, c_##name, ARGS, zelk_complex_float)                                           \
  ZELK_SPARSE_BOTH(zelk_complex_double *, z_##name, ARGS, zelk_complex_double)

/* ---- any matrix, as it is stored ----
 *
 * The lines `start` to end - 1, rows of a CSR or columns of a CSC matrix. Positions and indices count from `base`;
 * lines, x and y from 0. Depending on the matrix and the operation a call either
 *   - finishes its own lines: y[i] := alpha·(op(A)·x)[i] + beta·y[i], and touches no other element, or
 *   - adds its lines' share of op(A)·x to a whole vector y, without alpha and beta. Calls that run at the same time
 * need a vector each, zeros at first, which the merges below bring together. storage/mv_cases.h tells which. A
 * triangular matrix is lower or else upper, a symmetric one lower, upper or else stored whole. Of a diagonal matrix the
 * first diagonal entry of a line counts. An unknown type does nothing. Returns 0. */
#define ZELK_SPARSE_MV_DEF(I, H, T)                                                                                    \
  (I start, I end, I base, const I *rows_start, const I *rows_end, const I *col_indx, const T *values, T alpha,        \
   T beta, const T *x, T *y, int32_t operation, sparse_descr descr)
ZELK_SPARSE_EACH(int64_t, csr_mv_def_ker, ZELK_SPARSE_MV_DEF)
ZELK_SPARSE_EACH(int64_t, csc_mv_def_ker, ZELK_SPARSE_MV_DEF)

/* ---- matrices of square blocks ----
 *
 * The same for block rows `start` to end - 1 of a BSR matrix. A block_layout of 0 is row-major; a block size below 1
 * does nothing. Triangular matrices, and one triangle of symmetric and Hermitian ones, take diagonal blocks by
 * elements, and each that is stored brings the ones of a unit diagonal. Block-triangular matrices, and those that are
 * stored whole, take whole blocks, and ones on the diagonal replace whole diagonal blocks. Of diagonal and
 * block-diagonal matrices the first diagonal block of a row counts. Calls that finish their own rows, but for those of
 * diagonal and block-diagonal matrices, ask for memory for a row of sums. They return 2 if there is none, with y as it
 * was. All others return 0. */
#define ZELK_SPARSE_MV_DEF_BLOCKS(I, H, T)                                                                             \
  (I start, I end, I base, const I *rows_start, const I *rows_end, const I *col_indx, const T *values, T alpha,        \
   T beta, const T *x, T *y, int32_t operation, sparse_descr descr, I block_layout, I block_size)
ZELK_SPARSE_EACH(sparse_status, bsr_mv_def_ker, ZELK_SPARSE_MV_DEF_BLOCKS)

/* ---- partial vectors ----
 *
 * For the elements `start` to end - 1 of y and of `count` vectors that lie `step` elements apart. They return y. */

/* y := beta·y + alpha·(their sum), vector by vector. There is at least one. */
#define ZELK_SPARSE_MV_MERGE(I, H, T) (I start, I end, I step, I count, T alpha, T beta, const T *partials, T *y)
/* y := y + their sum. */
#define ZELK_SPARSE_MV_MERGE1(I, H, T) (I start, I end, I step, I count, const T *partials, T *y)
ZELK_SPARSE_EACH_POINTER(csr_mv_merge, ZELK_SPARSE_MV_MERGE)
ZELK_SPARSE_EACH_POINTER(csr_mv_merge1, ZELK_SPARSE_MV_MERGE1)

/* ---- general CSR matrices, in rows that lie back to back ----
 *
 * `values` and col_indx point to the first entry of row `start`, y and row_ptr to what belongs to that row; x is
 * indexed with the columns as they are stored. */

/* y := alpha·A·x, with beta in the name + beta·y. Returns the number of rows. */
#define ZELK_SPARSE_MV_ROWS(I, H, T)                                                                                   \
  (I start, I end, I base, T beta, T alpha, T * y, const T *x, const T *values, const I *row_ptr, const I *col_indx)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_mv_ker, ZELK_SPARSE_MV_ROWS)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_mv_ker_beta, ZELK_SPARSE_MV_ROWS)

/* The same, and *dot := the sum of x[base + i]·y[i] over the rows i, nothing conjugated. Returns dot. */
#define ZELK_SPARSE_DOTMV_ROWS(I, H, T)                                                                                \
  (I start, I end, I base, T beta, T alpha, T * y, T * dot, const T *x, const T *values, const I *row_ptr,             \
   const I *col_indx)
ZELK_SPARSE_EACH_POINTER(csr_ng_n_dotmv_ker, ZELK_SPARSE_DOTMV_ROWS)
ZELK_SPARSE_EACH_POINTER(csr_ng_n_dotmv_ker_beta, ZELK_SPARSE_DOTMV_ROWS)

/* y := alpha·A·x + beta·y for a matrix whose entries are all 1. Here y and row_ptr are whole arrays, indexed by row. */
#define ZELK_SPARSE_MV_PATTERN(I, H, T)                                                                                \
  (I start, I end, I base, T beta, T alpha, T * y, const T *x, const I *row_ptr, const I *col_indx)
ZELK_SPARSE_EACH(void, csr_ng_n_mv_ker_b, ZELK_SPARSE_MV_PATTERN)

/* y := beta·y + alpha·Aᵀ·x for `rows` rows of A, whose elements x points to. All n elements of y are scaled. Columns
 * count from `base`. Returns y. */
#define ZELK_SPARSE_MV_TRANSPOSED(I, H, T)                                                                             \
  (I rows, I n, I base, T beta, T alpha, T * y, const T *x, const T *values, const I *row_ptr, const I *col_indx)
ZELK_SPARSE_EACH_POINTER(csr_ng_t_mv_ker, ZELK_SPARSE_MV_TRANSPOSED)

/* ---- entries by coordinates ----
 *
 * Rows and columns count from `base`. The entries lie in any order, and those in one place add up, on the diagonal of
 * diagonal matrices, too. x counts below `cols` where ones on the diagonal bring it in, and isn't read behind.
 * Arguments named reserved aren't read at all. */

/* y := alpha·op(A)·x + beta·y for a y of `rows` elements. With alpha = 0 neither x nor the matrix is read. An unknown
 * type does nothing. Returns 0. */
#define ZELK_SPARSE_COO_MV(I, H, T)                                                                                    \
  (I rows, I cols, I nnz, I base, const I *row_indx, const I *col_indx, const T *values, T alpha, T beta, const T *x,  \
   T *y, int32_t operation, sparse_descr descr)
ZELK_SPARSE_EACH(int64_t, coo_mv_def_ker_full, ZELK_SPARSE_COO_MV)

/* Adds op(A)·x for the entries `start` to end - 1 alone, and without the ones of a unit diagonal. Only for diagonal and
 * block-diagonal matrices with ones it sets the elements `start` to end - 1 of y to those of x. Returns 0. */
#define ZELK_SPARSE_COO_MV_WORKSPACE(I, H, T)                                                                          \
  (I start, I end, I base, const I *row_indx, const I *col_indx, const T *values, T reserved1, T reserved2,            \
   const T *x, T *y, int32_t operation, sparse_descr descr)
ZELK_SPARSE_EACH(int64_t, coo_mv_def_ker_workspace, ZELK_SPARSE_COO_MV_WORKSPACE)

/* For the elements `start` to end - 1 of y: y := alpha·x + beta·y, where x joins only if unit_diag isn't 0. */
#define ZELK_SPARSE_COO_MV_UNIT(I, H, T) (I start, I end, I reserved, I cols, T alpha, T beta, const T *x, T *y)
#define ZELK_SPARSE_COO_MV_BETA(I, H, T)                                                                               \
  (I start, I end, I reserved1, I cols, I reserved2, T alpha, const T *x, T beta, int32_t unit_diag, T *y)
ZELK_SPARSE_EACH(void, coo_mv_dnxu_ker, ZELK_SPARSE_COO_MV_UNIT)
ZELK_SPARSE_EACH(void, coo_mv_beta_y, ZELK_SPARSE_COO_MV_BETA)

/* The same, with alpha times the sum of `count` vectors added, at least one, that lie `step` elements apart. Here alpha
 * multiplies even when it is 0. */
#define ZELK_SPARSE_COO_MV_MERGE(I, H, T)                                                                              \
  (I start, I end, I step, I reserved, I cols, I count, T alpha, const T *x, T beta, const T *partials,                \
   int32_t unit_diag, T *y)
ZELK_SPARSE_EACH(void, coo_mv_merge, ZELK_SPARSE_COO_MV_MERGE)

/* Sets the elements `start` to end - 1 to 0. */
#define ZELK_SPARSE_COO_MV_ZEROS(I, H, T) (I start, I end, T * y)
ZELK_SPARSE_EACH(void, coo_mv_zeroize_array, ZELK_SPARSE_COO_MV_ZEROS)

ZELK_END

#endif
