/* Classic sparse kernels for matrices by coordinates (COO): products and solves.
 *
 * Names and widths are those of spblas.h. A matrix has nnz entries in three arrays: values, rows and columns. The base,
 * 0 or 1, counts for rows as well as columns. Entries may come in any order. Those that come twice add up, and so do
 * diagonal entries in nd_n and sd_n, for solves, too. A triangle's solve takes the last of them.
 *
 * Each kind reads only some of the arguments; the others may be any pointer.
 */
#ifndef ZELK_AVX2_SPBLAS_COO_H
#define ZELK_AVX2_SPBLAS_COO_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* ---- products with a vector ----
 *
 * y := alpha * op(A) * x + y, an entry after another. alpha = 0 changes nothing: infinities and NaNs in A and x reach y
 * all the same. s conjugates A, never alpha. Hermitian diagonals count with their imaginary part.
 *
 * Symmetric, Hermitian and skew-symmetric matrices, and general ones with base 1, take the entries `first` to `last`,
 * counted from 1 and both included, and don't read nnz. All others take all nnz entries in every call. Unit diagonals
 * have m elements; every call adds them whole, whatever its share is. Elements of y may be written anywhere: calls that
 * run at once need a y each. */
#define ZELK_COO_MVOUT_PAR_ARGS(I, T)                                                                                  \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *rowind,               \
   const I *colind, const I *nnz, const T *x, T *y)
#define ZELK_COO_MVOUT_SEQ_ARGS(I, T)                                                                                  \
  (const I *m, const I *k, const T *alpha, const T *val, const I *rowind, const I *colind, const I *nnz, const T *x,   \
   T *y)

#define ZELK_COO_MVOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__mvout_par, ZELK_COO_MVOUT_PAR_ARGS, T)
#define ZELK_COO_MVOUT_SEQ(T, name) ZELK_SPBLAS_BOTH(name##__mvout_seq, ZELK_COO_MVOUT_SEQ_ARGS, T)

#define ZELK_COO_PRODUCTS(MEMBER)                                                                                      \
  ZELK_SPBLAS_REAL(MEMBER, coo, ng__)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, coo, nal_)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, coo, nau_)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, coo, ns)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, coo, nt)                                                             \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, ng__)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, sg__)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, nal_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, nau_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, sal_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, sau_)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, ns)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, ss)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, nh)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, nt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, st)
ZELK_COO_PRODUCTS(ZELK_COO_MVOUT_PAR)

/* nd_u, the identity, doesn't read the matrix, and adds alpha * x as the core library's axpy does: with alpha = 0 only
 * double precision lets infinities and NaNs through. */
#define ZELK_COO_DIAGONALS(MEMBER)                                                                                     \
  ZELK_SPBLAS_REAL(MEMBER, coo, nd_n)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, coo, nd_u)                                                                                  \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, nd_n)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, nd_u)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, sd_n)
ZELK_COO_DIAGONALS(ZELK_COO_MVOUT_SEQ)

/* ---- products with a dense matrix ----
 *
 * C := alpha * op(A) * B + beta * C for the columns `first` to `last` of B and C, counted from 1 and both included. The
 * others aren't touched: calls can share C if their columns differ. B and C lie row-major with base 0 and column-major
 * with base 1. beta = 0, of either sign, overwrites C without reading it; alpha = 0 changes nothing, as above.
 * Hermitian diagonals are real, whatever is stored.
 *
 * All nnz entries count in every call. C has m rows, for triangular matrices k; unit diagonals have m elements. With
 * double complex elements and base 1, how columns are shared out shows in the last bits. */
#define ZELK_COO_MMOUT_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *rowind,               \
   const I *colind, const I *nnz, const T *b, const I *ldb, T *c, const I *ldc, const T *beta)
#define ZELK_COO_MMOUT(T, name) ZELK_SPBLAS_BOTH(name##__mmout_par, ZELK_COO_MMOUT_ARGS, T)
ZELK_COO_PRODUCTS(ZELK_COO_MMOUT)
ZELK_COO_DIAGONALS(ZELK_COO_MMOUT)

/* General matrices with base 1 once more, through two buffers of the caller's, each with room for max(m, k) * last
 * elements. `cwork` holds C row by row, `last` elements each, without beta: alpha * A * B is added to its columns
 * `first` to `last`. B, column-major with k rows, is copied into `bwork` first. In the end `bwork` holds all columns of
 * `cwork`, column-major with max(m, k) rows. Calls that run at once need buffers each. */
#define ZELK_COO_BUFFERED_ARGS(I, T)                                                                                   \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *rowind,               \
   const I *colind, const I *nnz, const T *b, const I *ldb, const void *unused_c, const void *unused_ldc, T *bwork,    \
   T *cwork)
#define ZELK_COO_BUFFERED(T, name) ZELK_SPBLAS_BOTH(name##__mmout_par, ZELK_COO_BUFFERED_ARGS, T)
#define ZELK_COO_BUFFERED_PRODUCTS(MEMBER)                                                                             \
  ZELK_SPBLAS_REAL_AT(MEMBER, coo, 1, ng__, c)                                                                         \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, coo, 1, ng__, c)
ZELK_COO_BUFFERED_PRODUCTS(ZELK_COO_BUFFERED)

/* ---- solves ----
 *
 * Solves op(A) * x = x0 in place: x holds x0 at first. The triangle is taken with its stored diagonal or with ones. A
 * missing diagonal counts as zero, and divisions by it give infinities and NaNs. Entries outside the matrix are left
 * out. Memory is obtained for the time of the call; without it the solve takes longer, by far. */
#define ZELK_COO_SVOUT_ARGS(I, T)                                                                                      \
  (const I *m, const void *unused_1, const void *unused_2, const T *val, const I *rowind, const I *colind,             \
   const I *nnz, const void *unused_3, T *x)
/* The same for the columns `first` to `last`, counted from 1, of a dense matrix, row-major with base 0 and column-major
 * with base 1. Calls can share b if their columns differ. s is n for real types. */
#define ZELK_COO_SMOUT_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const void *unused_1, const void *unused_2, const T *val,                \
   const I *rowind, const I *colind, const I *nnz, T *b, const I *ldb)

#define ZELK_COO_SVOUT(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_COO_SVOUT_ARGS, T)
#define ZELK_COO_SMOUT(T, name) ZELK_SPBLAS_BOTH(name##__smout_par, ZELK_COO_SMOUT_ARGS, T)

#define ZELK_COO_SOLVES(MEMBER)                                                                                        \
  ZELK_SPBLAS_REAL(MEMBER, coo, nd_n)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, coo, nt)                                                             \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, nd_n)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, coo, sd_n)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, nt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, coo, st)
ZELK_COO_SOLVES(ZELK_COO_SVOUT)
#define ZELK_COO_SOLVES_FOR_MANY(MEMBER)                                                                               \
  ZELK_COO_SOLVES(MEMBER)                                                                                              \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, coo, st)
ZELK_COO_SOLVES_FOR_MANY(ZELK_COO_SMOUT)

ZELK_END

#endif
