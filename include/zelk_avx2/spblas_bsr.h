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

/* y := alpha * A * x + beta * y for the same block rows of any matrix, and nothing else of y. beta = 0 overwrites y
 * without reading it. m isn't read. */
#define ZELK_BSR_GEMVOUT_PAR_ARGS(I, T)                                                                                \
  (const I *first, const I *last, const I *m, const I *lb, const T *alpha, const T *val, const I *indx,                \
   const I *pntrb, const I *pntre, const T *x, const T *beta, T *y)
#define ZELK_BSR_GEMVOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__gemvout_par, ZELK_BSR_GEMVOUT_PAR_ARGS, T)

#define ZELK_BSR_GENERAL_PRODUCTS(MEMBER)                                                                              \
  ZELK_SPBLAS_REAL(MEMBER, bsr, ng__)                                                                                  \
  ZELK_SPBLAS_COMPLEX(MEMBER, bsr, ng__)
ZELK_BSR_GENERAL_PRODUCTS(ZELK_BSR_GEMVOUT_PAR)

/* ---- irregular names ----
 *
 * Here a name with cspblas has base 0, and one without it base 1. `shift` is subtracted from stored columns with base 0
 * and added to them with base 1. It lets a call take a share of the block rows: pass the number of rows before the
 * share, or minus that with base 1, and all arrays from the share's first row on. What belongs to earlier columns in b,
 * c and x lies before. Each list calls MEMBER(T, name, base). */
#define ZELK_BSR_NAMED(MEMBER, T, type, storage, operation)                                                            \
  MEMBER(T, type##storage##_cspblas_##operation, 0)                                                                    \
  MEMBER(T, type##storage##_##operation, 1)
#define ZELK_BSR_NAMED_COMPLEX(MEMBER, storage, operation)                                                             \
  ZELK_BSR_NAMED(MEMBER, zelk_complex_float, c, storage, operation)                                                    \
  ZELK_BSR_NAMED(MEMBER, zelk_complex_double, z, storage, operation)
#define ZELK_BSR_NAMED_ALL(MEMBER, storage, operation)                                                                 \
  ZELK_BSR_NAMED(MEMBER, float, s, storage, operation)                                                                 \
  ZELK_BSR_NAMED(MEMBER, double, d, storage, operation)                                                                \
  ZELK_BSR_NAMED_COMPLEX(MEMBER, storage, operation)

/* One Gauss-Seidel sweep over m block rows: `forward` solves with the lower triangle of all points, else it is the
 * upper one, in place. With `nonunit` the diagonal is the stored one, else it is ones and isn't read. n vectors: with
 * base 0 their elements lie side by side, and rows are ldx apart; with base 1 the vectors are. One vector is
 * contiguous, and ldx isn't read. In a row, the blocks left of the diagonal one must stand before it, and the others
 * behind it, in any order. Where the diagonal block is missing, only the other blocks count. bsc matrices come by block
 * columns: the arrays are those of the transposed matrix, and blocks are column-major with base 0 and row-major with
 * base 1. _conj conjugates all entries. */
#define ZELK_BSR_GAUSS_ARGS(I, T)                                                                                      \
  (const I *forward, const I *nonunit, const I *m, const I *n, const I *lb, const T *val, const I *indx,               \
   const I *pntrb, const I *pntre, T *x, const I *ldx, const I *shift)
#define ZELK_BSR_GAUSS(T, name, base) ZELK_SPBLAS_BOTH(name, ZELK_BSR_GAUSS_ARGS, T)

#define ZELK_BSR_ROW_SWEEPS(MEMBER) ZELK_BSR_NAMED_ALL(MEMBER, bsr, gauss)
#define ZELK_BSR_COLUMN_SWEEPS(MEMBER) ZELK_BSR_NAMED_ALL(MEMBER, bsc, gauss)
#define ZELK_BSR_CONJUGATED_SWEEPS(MEMBER) ZELK_BSR_NAMED_COMPLEX(MEMBER, bsc, gauss_conj)
ZELK_BSR_ROW_SWEEPS(ZELK_BSR_GAUSS)
ZELK_BSR_COLUMN_SWEEPS(ZELK_BSR_GAUSS)
ZELK_BSR_CONJUGATED_SWEEPS(ZELK_BSR_GAUSS)

/* Divides x by the diagonal, that of the first diagonal block of each row. With base 1 it is one vector whatever n is,
 * unless that is 0. Several ones lie as above. A row without a diagonal block leaves one vector as it is, but divides
 * several by zero. */
#define ZELK_BSR_INVDIAG_ARGS(I, T)                                                                                    \
  (const I *m, const I *n, const I *lb, const T *val, const I *indx, const I *pntrb, const I *pntre, T *x,             \
   const I *ldx, const I *shift)
#define ZELK_BSR_INVDIAG(T, name, base) ZELK_SPBLAS_BOTH(name, ZELK_BSR_INVDIAG_ARGS, T)
#define ZELK_BSR_DIAGONAL_QUOTIENTS(MEMBER) ZELK_BSR_NAMED_ALL(MEMBER, bsr, invdiag)
ZELK_BSR_DIAGONAL_QUOTIENTS(ZELK_BSR_INVDIAG)

/* ---- products with dense matrices ----
 *
 * C := C + alpha * op(A) * B for n dense columns. Base 0 has row-major B and C, base 1 column-major ones. A single
 * column is contiguous, and then ldb and ldc aren't read. `operation`, `triangle` and `diagonal` are numbers whose
 * meaning differs from kind to kind.
 * Only rows of C that blocks reach are written, and calls can share C if theirs differ. Transposed blocks and mirror
 * images reach the rows that their columns name. */
#define ZELK_BSR_MM_ARGS(I, T)                                                                                         \
  (const I *operation, const I *triangle, const I *diagonal, const I *m, const I *n, const I *lb, const T *alpha,      \
   const T *val, const I *indx, const I *pntrb, const I *pntre, const T *b, const I *ldb, T *c, const I *ldc,          \
   const I *shift)
/* The same for kinds with a single selector. */
#define ZELK_BSR_MM_SHORT_ARGS(I, T)                                                                                   \
  (const I *selector, const I *m, const I *n, const I *lb, const T *alpha, const T *val, const I *indx,                \
   const I *pntrb, const I *pntre, const T *b, const I *ldb, T *c, const I *ldc, const I *shift)
#define ZELK_BSR_MM(T, name, base) ZELK_SPBLAS_BOTH(name, ZELK_BSR_MM_ARGS, T)
#define ZELK_BSR_MM_SHORT(T, name, base) ZELK_SPBLAS_BOTH(name, ZELK_BSR_MM_SHORT_ARGS, T)

#define ZELK_BSR_MM_NAMED(MEMBER, T, type, kind)                                                                       \
  MEMBER(T, cspblas_##type##bsrmm##kind, 0)                                                                            \
  MEMBER(T, type##bsrmm##kind, 1)
#define ZELK_BSR_MM_COMPLEX(MEMBER, kind)                                                                              \
  ZELK_BSR_MM_NAMED(MEMBER, zelk_complex_float, c, kind)                                                               \
  ZELK_BSR_MM_NAMED(MEMBER, zelk_complex_double, z, kind)
#define ZELK_BSR_MM_ALL(MEMBER, kind)                                                                                  \
  ZELK_BSR_MM_NAMED(MEMBER, float, s, kind)                                                                            \
  ZELK_BSR_MM_NAMED(MEMBER, double, d, kind)                                                                           \
  ZELK_BSR_MM_COMPLEX(MEMBER, kind)

/* Symmetric matrices: `triangle` 1 uses the lower one, all others the upper one. `diagonal` 0 leaves the diagonal out
 * and adds nothing for it. `operation` 0 and 1 take the matrix, 2 its conjugate; others do nothing. */
#define ZELK_BSR_MM_SYMMETRIC(MEMBER) ZELK_BSR_MM_ALL(MEMBER, sym)
ZELK_BSR_MM_SYMMETRIC(ZELK_BSR_MM)
/* Hermitian ones: the same, but 0 takes the matrix and 1 its transpose; with 2 both the stored triangle and its mirror
 * image are conjugated. Only the real parts of the diagonal count. */
#define ZELK_BSR_MM_HERMITIAN(MEMBER) ZELK_BSR_MM_COMPLEX(MEMBER, her)
ZELK_BSR_MM_HERMITIAN(ZELK_BSR_MM)
/* Skew-symmetric ones, without a diagonal: `selector` is the triangle. With base 1 there is one column, and n isn't
 * read. */
#define ZELK_BSR_MM_SKEW(MEMBER) ZELK_BSR_MM_ALL(MEMBER, skew)
ZELK_BSR_MM_SKEW(ZELK_BSR_MM_SHORT)
/* Triangular ones: `triangle` as above. `operation` 1 takes the matrix, all others its transpose, which is never
 * conjugated. `diagonal` 1 takes the stored one; all others add alpha * B for every stored diagonal block. With base 1
 * there is one column, and n isn't read. */
#define ZELK_BSR_MM_TRIANGULAR(MEMBER) ZELK_BSR_MM_ALL(MEMBER, tr)
ZELK_BSR_MM_TRIANGULAR(ZELK_BSR_MM)
/* General ones: `selector` 1 takes the matrix, 0 its transpose, 2 its conjugate transpose; others do nothing with base
 * 0, and are taken as 2 with base 1. */
#define ZELK_BSR_MM_GENERAL(MEMBER) ZELK_BSR_MM_ALL(MEMBER, gen)
ZELK_BSR_MM_GENERAL(ZELK_BSR_MM_SHORT)
/* The diagonal alone: `selector` 1 takes the stored one; all others add alpha * B to all rows and read nothing of the
 * matrix. With base 1 there is one column, and n isn't read. */
#define ZELK_BSR_MM_DIAGONAL(MEMBER) ZELK_BSR_MM_ALL(MEMBER, diag)
ZELK_BSR_MM_DIAGONAL(ZELK_BSR_MM_SHORT)

ZELK_END

#endif
