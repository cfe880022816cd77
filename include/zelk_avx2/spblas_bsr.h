/* Classic sparse kernels for matrices of square blocks (BSR). spblas.h explains the names and the arguments they share.
 *
 * Blocks are lb by lb, one after another in val: row-major with base 0, column-major with base 1. indx holds a block's
 * column, in blocks. pntrb and pntre hold the positions where each block row begins and ends, counted from pntrb[0]. A
 * row that ends where it begins, or earlier, is empty. Blocks may stand in any order within a row, and may repeat. With
 * lb below 1 nothing is written.
 */
#ifndef ZELK_AVX2_SPBLAS_BSR_H
#define ZELK_AVX2_SPBLAS_BSR_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* y := y + alpha * A * x for the block rows `first` to `last` of a symmetric matrix, counted from 1 and both included.
 * One triangle stands for both: blocks in the other one, and what lies there of a diagonal block, aren't read. Complex
 * matrices aren't conjugated. m isn't read.
 * Blocks add to the rows of their mirror images, too: calls that run at once need a y each. nsun takes x and y from the
 * first element of block row `first` on. */
#define ZELK_BSR_MVOUT_PAR_ARGS(I, T)                                                                                  \
  (const I *first, const I *last, const I *m, const I *lb, const T *alpha, const T *val, const I *indx,                \
   const I *pntrb, const I *pntre, const T *x, T *y)
#define ZELK_BSR_MVOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__mvout_par, ZELK_BSR_MVOUT_PAR_ARGS, T)

#define ZELK_BSR_SYMMETRIC_PRODUCTS(MEMBER)                                                                            \
  ZELK_SPBLAS_REAL(MEMBER, bsr, nsln)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, bsr, nsun)                                                                                  \
  ZELK_SPBLAS_COMPLEX(MEMBER, bsr, nsln)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, bsr, nsun)
ZELK_BSR_SYMMETRIC_PRODUCTS(ZELK_BSR_MVOUT_PAR)

ZELK_END

#endif
