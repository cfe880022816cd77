/* Kernels of products of a sparse matrix with a dense one, C := alpha·A·B + beta·C. One call works a range of rows; the
 * core library splits the product and calls them from its threads.
 *
 * Nothing is validated. Products with column-major matrices may take work memory, and do without if there is none.
 * Names, widths and element types are as in sparse.h. A beta of 0 (-0, too; complex: both parts) means that the old C
 * isn't read. All return 0.
 */
#ifndef ZELK_AVX2_SPARSE_MM_H
#define ZELK_AVX2_SPARSE_MM_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- general CSR matrices ----
 *
 * The rows `start` to end - 1 of A and C, counted from 0, in n columns of B and C. All arrays are whole: `rows_start`,
 * `rows_end` and C are indexed by the row's number. Positions and column indices count from `base`. Lines of B and C
 * are ldb and ldc elements apart. */
#define ZELK_SPARSE_MM(I, H, T)                                                                                        \
  (I start, I end, I n, T alpha, const T *values, const I *col_indx, const I *rows_start, const I *rows_end,           \
   const T *b, I ldb, T *c, I ldc, T beta, I base)

/* B and C are stored by rows. */
ZELK_SPARSE_EACH(int64_t, csr_ng_n_mm_c_ker, ZELK_SPARSE_MM)
/* B and C are stored by columns. Here `base` is taken from positions only: b must point so far before the first row of
 * B that stored column indices lead to its rows. The mean length of the call's rows decides in which order sums add up,
 * so the last bits depend on the range. */
ZELK_SPARSE_EACH(int64_t, csr_ng_n_mm_f_ker, ZELK_SPARSE_MM)

/* ---- general BSR matrices ----
 *
 * The same for the block rows `start` to end - 1 of a matrix of square blocks. Element i of `row_ptr` is the position
 * where block row i begins and the one before it ends; positions and block columns count from `base`. The flags say
 * whether the elements of a block, and whether B and C, lie by columns: 0 for rows. `unused` isn't read. */
#define ZELK_SPARSE_MM_BLOCKS(I, H, T)                                                                                 \
  (I start, I end, int64_t unused, I n, I block_size, I blocks_by_columns, const I *row_ptr, const I *col_indx,        \
   const T *values, T alpha, I dense_by_columns, const T *b, I ldb, T beta, T *c, I ldc, I base)
ZELK_SPARSE_EACH(int64_t, bsr_ng_n_mm_rows, ZELK_SPARSE_MM_BLOCKS)

ZELK_END

#endif
