/* Classic sparse kernels: products with dense matrices, C := alpha * op(A) * B + beta * C.
 *
 * Names, matrices and widths are those of spblas.h. The form is mmout. B and C lie row-major (layout c) or column-major
 * (layout f), whatever the base. ldb and ldc count elements. Integers may be small: products with ldb and ldc aren't.
 *
 * beta = 0, of either sign, overwrites C without reading it. alpha = 0 changes nothing: infinities and NaNs in A and B
 * reach C all the same. Repeated columns within a row all count.
 */
#ifndef ZELK_AVX2_SPBLAS_MM_H
#define ZELK_AVX2_SPBLAS_MM_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* A has m rows and k columns, B and C have n columns. `_par` takes a share, `first` to `last`, counted from 1 and both
 * included. Calls can share C if their shares differ, and the cuts between them change no bit.
 * Each kind reads only some of the arguments; the others may be any pointer, here and below. */
#define ZELK_MMOUT_PAR_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *n, const I *k, const T *alpha, const T *val, const I *indx,     \
   const I *pntrb, const I *pntre, const T *b, const I *ldb, T *c, const I *ldc, const T *beta)
#define ZELK_MMOUT_SEQ_ARGS(I, T)                                                                                      \
  (const I *m, const I *n, const I *k, const T *alpha, const T *val, const I *indx, const I *pntrb, const I *pntre,    \
   const T *b, const I *ldb, T *c, const I *ldc, const T *beta)

#define ZELK_MMOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__mmout_par, ZELK_MMOUT_PAR_ARGS, T)
#define ZELK_MMOUT_SEQ(T, name) ZELK_SPBLAS_BOTH(name##__mmout_seq, ZELK_MMOUT_SEQ_ARGS, T)

/* General matrices, as they are or conjugated. Row-major ones take a share of the rows of C, with all n columns, and
 * read neither m nor k. How they round depends on n. */
#define ZELK_CSR_MM_GENERAL(MEMBER, layout)                                                                            \
  ZELK_SPBLAS_REAL_AT(MEMBER, csr, 0, ng__, layout)                                                                    \
  ZELK_SPBLAS_REAL_AT(MEMBER, csr, 1, ng__, layout)                                                                    \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, csr, 0, ng__, layout)                                                                 \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, csr, 1, ng__, layout)                                                                 \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, csr, 0, sg__, layout)                                                                 \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, csr, 1, sg__, layout)
#define ZELK_CSR_MM_ROWS(MEMBER) ZELK_CSR_MM_GENERAL(MEMBER, c)
ZELK_CSR_MM_ROWS(ZELK_MMOUT_PAR)

/* All others take a share of the columns of B and C, with all their rows. */
#define ZELK_CSR_MM_COLUMNS(MEMBER) ZELK_CSR_MM_GENERAL(MEMBER, f)
ZELK_CSR_MM_COLUMNS(ZELK_MMOUT_PAR)

/* Triangles. The whole row is added up, then what lies outside the triangle is taken away again: large numbers there
 * cost accuracy, infinities and NaNs leave NaNs. Only m is read. */
#define ZELK_CSR_MM_TRIANGLES(MEMBER)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL_PAIRS, MEMBER, csr, nt)                                                       \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, nt)                                                    \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, st)
ZELK_CSR_MM_TRIANGLES(ZELK_MMOUT_PAR)

/* Skew-symmetric matrices: each entry of the triangle stands for its mirror image with the other sign, too. `ca` only
 * conjugates. All else is added and taken away again, as with triangles. Only m is read. */
#define ZELK_CSR_MM_SKEW(MEMBER)                                                                                       \
  ZELK_SPBLAS_REAL_PAIRS(MEMBER, csr, nal_)                                                                            \
  ZELK_SPBLAS_REAL_PAIRS(MEMBER, csr, nau_)                                                                            \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, nal_)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, nau_)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, cal_)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, cau_)
ZELK_CSR_MM_SKEW(ZELK_MMOUT_PAR)

/* Symmetric and Hermitian matrices, of which one triangle is used; values elsewhere are not read. `cs` and `th` only
 * conjugate. Hermitian diagonals are real, whatever is stored. Only m is read. */
#define ZELK_CSR_MM_MIRRORED(MEMBER)                                                                                   \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL_PAIRS, MEMBER, csr, ns)                                                       \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, ns)                                                    \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, cs)                                                    \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, nh)                                                    \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, th)
ZELK_CSR_MM_MIRRORED(ZELK_MMOUT_PAR)

/* Transposed matrices. C has k rows, which are scaled even if A has none. n is not read. Triangles are taken as above:
 * what lies outside is added and taken away again. */
#define ZELK_CSR_MM_TRANSPOSED(MEMBER)                                                                                 \
  ZELK_SPBLAS_REAL_PAIRS(MEMBER, csr, tg__)                                                                            \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, tg__)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, cg__)                                                                         \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL_PAIRS, MEMBER, csr, tt)                                                       \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, tt)                                                    \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX_PAIRS, MEMBER, csr, ct)
ZELK_CSR_MM_TRANSPOSED(ZELK_MMOUT_PAR)

/* The diagonal, in one call for the whole product. k is not read; nd_u, the identity, doesn't read the matrix, and adds
 * alpha * B as the core library's axpy does: with alpha = 0 only double precision lets infinities and NaNs through. */
#define ZELK_CSR_MM_DIAGONALS(MEMBER)                                                                                  \
  ZELK_SPBLAS_REAL_PAIRS(MEMBER, csr, nd_n)                                                                            \
  ZELK_SPBLAS_REAL_PAIRS(MEMBER, csr, nd_u)                                                                            \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, nd_n)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, nd_u)                                                                         \
  ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, csr, cd_n)
ZELK_CSR_MM_DIAGONALS(ZELK_MMOUT_SEQ)

ZELK_END

#endif
