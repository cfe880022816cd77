/* Kernels of solves with triangular, block-triangular and block-diagonal BSR matrices, which the core library calls.
 *
 * Blocks have size x size elements, by columns if column_major isn't 0, else by rows. Block row i has the elements
 * i·size to (i + 1)·size - 1 of x and y, which may be the same vector. Nothing is validated, and singular blocks give
 * infinities or NaNs. Names, widths and element types are as in sparse.h.
 */
#ifndef ZELK_AVX2_SPARSE_BLOCK_SOLVE_H
#define ZELK_AVX2_SPARSE_BLOCK_SOLVE_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* Solves T·y = alpha·x, where T consists of whole blocks: those of the lower ('L') or the upper ('U') triangle with the
 * diagonal ones, or with another letter these alone. They are factored on the way. One that isn't stored is taken for
 * the identity, and with diag = 51 they all are; of several in a row the last one counts. Blocks may lie in any order.
 * 2 when memory is short, with y unchanged. */
#define ZELK_SPARSE_SOLVE_BLOCKS(I, H, T)                                                                              \
  (I rows, I size, I column_major, T alpha, const T *values, const I *col_indx, const I *rows_start,                   \
   const I *rows_end, const T *x, T *y, int32_t diag, I base, char triangle)
ZELK_SPARSE_EACH(sparse_status, bsr_nt_sv_noopt, ZELK_SPARSE_SOLVE_BLOCKS)

/* ---- a block row a call ----
 *
 * These return 0. The calls come in an order in which every block row finds what it needs.
 *
 * `side` is the matrix's sparse_matrix_side, whose first record of the diagonal has what is known of it: reciprocals of
 * its elements, and for every block row the factors of the diagonal block with their pivots. */

/* Block row i = row_order[step] of a lower or an upper triangle.
 *
 * Blocks left of the diagonal lie before position diag_pos[i], counted from 0 whatever the base; the diagonal block is
 * there, and those right of it follow. If it isn't stored, which only types 25 and 26 allow, they begin there.
 *
 * With these types the diagonal block is taken whole, and solved for by its factors, or of their transpose: those of
 * the block as it lies in memory, read by columns, or with lu_trans those of its transpose. A unit diagonal makes it
 * the identity. With other types it is a triangle itself, and its reciprocals are used, unless the diagonal is unit. */
#define ZELK_SPARSE_SOLVE_BLOCK_ROW(I, T, bounds)                                                                      \
  (I unit_diag, I step, I size, I column_major, T alpha, const T *values, const I *col_indx, const I *bounds,          \
   const I *row_order, const I *diag_pos, const T *x, T *y, I base, const void *side, int32_t type, I lu_trans)
#define ZELK_SPARSE_SOLVE_LOWER_BLOCK_ROW(I, H, T) ZELK_SPARSE_SOLVE_BLOCK_ROW(I, T, rows_start)
#define ZELK_SPARSE_SOLVE_UPPER_BLOCK_ROW(I, H, T) ZELK_SPARSE_SOLVE_BLOCK_ROW(I, T, rows_end)
ZELK_SPARSE_EACH(int64_t, bsr_ntl_sv_ker, ZELK_SPARSE_SOLVE_LOWER_BLOCK_ROW)
ZELK_SPARSE_EACH(int64_t, bsr_ntu_sv_ker, ZELK_SPARSE_SOLVE_UPPER_BLOCK_ROW)

/* Solves op(D)·y = alpha·x for the diagonal block D of one block row, whose factors `side` has. op is N, T or C. */
#define ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK(I, H, T)                                                                      \
  (char op, I row, I size, T alpha, const void *, const T *x, T *y, const void *side)
ZELK_SPARSE_EACH(int64_t, bsr_ntd_sv_ker, ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK)

/* The same for `columns` right-hand sides, with D itself. Both matrices lie by rows without gaps (layout 101), or by
 * columns that are ld_blocks·size elements apart. */
#define ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK_COLUMNS(I, H, T)                                                              \
  (I row, I ld_blocks, I size, int32_t layout, I columns, T alpha, const T *x, T *y, const void *side)
ZELK_SPARSE_EACH(int64_t, bsr_ntd_sm_ker, ZELK_SPARSE_SOLVE_DIAGONAL_BLOCK_COLUMNS)

ZELK_END

#endif
