/* Kernels for BSR matrices that were optimized: products with a vector, and sweeps of smoothers. The core library calls
 * them for ranges of block rows.
 *
 * Blocks have size x size elements. Block row i is what belongs to the elements i·size to (i + 1)·size - 1 of a vector.
 * Rows lie back to back: block row i has the positions rows_start[i] to rows_start[i + 1] - 1. Positions and columns
 * count from `base`, rows and vectors from 0. Nothing is validated. Vectors don't overlap. Names, widths and element
 * types are as in sparse.h.
 */
#ifndef ZELK_AVX2_SPARSE_BLOCKS_H
#define ZELK_AVX2_SPARSE_BLOCKS_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- products ----
 *
 * y := alpha·A·x + beta·y for the block rows `start` to end - 1. A beta of 0 (-0, too; complex: both parts) means that
 * the old y isn't read. Names with bsr0 take row-major blocks, those with bsr1 column-major ones. */

/* The whole matrix. Rows without blocks become beta·y, whatever alpha is. */
#define ZELK_SPARSE_MV_BLOCKS(I, H, T)                                                                                 \
  (I start, I end, I size, I base, T beta, T alpha, T * y, const T *x, const T *values, const I *rows_start,           \
   const I *col_indx)
ZELK_SPARSE_EACH(void, bsr0ng_n_mv_ker, ZELK_SPARSE_MV_BLOCKS)
ZELK_SPARSE_EACH(void, bsr1ng_n_mv_ker, ZELK_SPARSE_MV_BLOCKS)

/* The same for all rows. A block_layout of 0 is row-major. Returns 0. */
#define ZELK_SPARSE_MV_ALL_BLOCKS(I, H, T)                                                                             \
  (I rows, I, I size, const I *rows_start, const I *col_indx, const T *values, T alpha, const T *x, T beta, T *y,      \
   I base, I block_layout)
ZELK_SPARSE_EACH(sparse_status, bsr_ng_avx512_sp_mv, ZELK_SPARSE_MV_ALL_BLOCKS)

/* A triangle with its diagonal: by elements (nt, for type 23) or by whole blocks (nblt, for type 25). nblt takes the
 * diagonal blocks alone for type 26. A fill of 40 is lower, any other upper. The diagonal is always the stored one, and
 * blocks that are stored twice count twice. With another type y stays as it is. */
#define ZELK_SPARSE_MV_SELECTED_BLOCKS(I, H, T)                                                                        \
  (I start, I end, I size, I base, T beta, T alpha, T * y, const T *x, const T *values, const I *rows_start,           \
   const I *col_indx, sparse_descr descr)
ZELK_SPARSE_EACH(void, bsr0nt_n_mv_ker, ZELK_SPARSE_MV_SELECTED_BLOCKS)
ZELK_SPARSE_EACH(void, bsr1nt_n_mv_ker, ZELK_SPARSE_MV_SELECTED_BLOCKS)
ZELK_SPARSE_EACH(void, bsr0nblt_n_mv_ker, ZELK_SPARSE_MV_SELECTED_BLOCKS)
ZELK_SPARSE_EACH(void, bsr1nblt_n_mv_ker, ZELK_SPARSE_MV_SELECTED_BLOCKS)

/* y := y + (b - D·x), where D has the row-major diagonal blocks diag_blocks. Returns 0. */
#define ZELK_SPARSE_BLOCK_RESIDUAL(I, H, T) (I start, I end, I size, const T *diag_blocks, const T *x, const T *b, T *y)
ZELK_SPARSE_EACH(sparse_status, block_diag_mv_ker, ZELK_SPARSE_BLOCK_RESIDUAL)

/* ---- sweeps ----
 *
 * Of a matrix L + D + U with row-major blocks. `inverses` has the inverse of every row's diagonal block, row-major,
 * too. With r = b - A·v and y = v, a lower and an upper sweep over all rows make the y that a step of symmetric
 * Gauss-Seidel, taken by blocks, makes of v.
 *
 *   lower, from the first row on:  r := r - L·x, then x := D⁻¹·r
 *   upper, from the last row on:   x := x - D⁻¹·U·x, then y := y + x. Rows without blocks in U don't read their
 * inverse.
 *
 * A range reads x outside itself as it is. */

/* Both parts are found in the matrix itself, whose first row pointer is the base. Blocks from column `columns` on don't
 * count. The upper sweep returns 2 when memory is short, with everything as it was. */
#define ZELK_SPARSE_LU_LOWER(I, H, T)                                                                                  \
  (I start, I end, const T *inverses, I size, I, const T *values, const I *rows_start, const I *col_indx, T *r, T *x)
#define ZELK_SPARSE_LU_UPPER(I, H, T)                                                                                  \
  (I start, I end, I columns, const T *inverses, I size, I, const T *values, const I *rows_start, const I *col_indx,   \
   T *x, T *y)
ZELK_SPARSE_EACH(sparse_status, bsr_ng_lu_smoother_lower_solve_def, ZELK_SPARSE_LU_LOWER)
ZELK_SPARSE_EACH(sparse_status, bsr_ng_lu_smoother_upper_solve_def, ZELK_SPARSE_LU_UPPER)

/* Each part has lists of its own, in the order of its sweep. `values` and col_indx begin with the first row that the
 * call comes to; `counts` has the number of blocks of every row of the matrix. The lower sweep of complex types only
 * makes r, and leaves x alone. `sums` are `size` zeros, which are zeros again afterwards. The last argument isn't read.
 * Both return 0. */
#define ZELK_SPARSE_FUSED_LOWER(I, H, T)                                                                               \
  (I start, I end, const T *inverses, I size, I, I base, const T *values, const I *counts, const I *col_indx, T *r,    \
   T *x, const void *)
#define ZELK_SPARSE_FUSED_UPPER(I, H, T)                                                                               \
  (I start, I end, const T *inverses, I size, I, I base, const T *values, const I *counts, const I *col_indx, T *x,    \
   T *y, T *sums, const void *)
ZELK_SPARSE_EACH(sparse_status, bsr_ng_fused_lower_solve, ZELK_SPARSE_FUSED_LOWER)
ZELK_SPARSE_EACH(sparse_status, bsr_ng_fused_upper_solve, ZELK_SPARSE_FUSED_UPPER)

ZELK_END

#endif
