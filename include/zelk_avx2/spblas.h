/* Classic sparse kernels: matrices in caller-owned arrays, one call for one operation.
 *
 * Every function exists for 32-bit and for 64-bit integers, as zelk_spblas_lp64_avx2_NAME and zelk_spblas_avx2_NAME.
 * Every argument is passed by address. Arrays may lie at any address. Nothing is validated.
 *
 * The regular kernels are named by letters: type, storage, base, operation, kind, triangle, diagonal, layout, form.
 *   type       s d c z
 *   storage    csr coo dia bsr
 *   base       0 or 1: the index of the first column (rows are numbered by position)
 *   operation  n the matrix, t its transpose, c its conjugate transpose, s its conjugate
 *   kind       g general, s symmetric, h Hermitian, a skew-symmetric, t triangular, d diagonal
 *   triangle   l lower, u upper: the one that is used, whatever else is stored
 *   diagonal   n stored, u taken as ones, whatever is stored
 *   layout     of dense matrices: c row-major, f column-major; where there are none, c with base 0 and f with base 1
 *   form       mvout product with a vector, svout solve for a vector, smout solve for many;
 *              _par a share of the work, _seq all of it
 * dcsr0ntlnc__svout_seq solves with the lower triangle and its stored diagonal. A _ stands where a letter says nothing.
 */
#ifndef ZELK_AVX2_SPBLAS_H
#define ZELK_AVX2_SPBLAS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* Declares NAME for both integer widths. ARGS(I, T) is its argument list for integers I and elements T. */
#define ZELK_SPBLAS_BOTH(name, ARGS, T)                                                                                \
  ZELK_EXPORT void zelk_spblas_lp64_avx2_##name ARGS(int32_t, T);                                                      \
  ZELK_EXPORT void zelk_spblas_avx2_##name ARGS(int64_t, T);

/* Lists of members. Each calls MEMBER(T, name) for the kernels of a storage that share the letters for operation, kind,
 * triangle and diagonal, such as ntln or ng__: a family lists its letters, a line each, for declarations, definitions
 * and tests.
 *
 * In real types, or complex ones, for one base and layout: */
#define ZELK_SPBLAS_REAL_AT(MEMBER, storage, base, letters, layout)                                                    \
  MEMBER(float, s##storage##base##letters##layout)                                                                     \
  MEMBER(double, d##storage##base##letters##layout)
#define ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, base, letters, layout)                                                 \
  MEMBER(zelk_complex_float, c##storage##base##letters##layout)                                                        \
  MEMBER(zelk_complex_double, z##storage##base##letters##layout)
/* For both bases, each with its own layout: */
#define ZELK_SPBLAS_REAL(MEMBER, storage, letters)                                                                     \
  ZELK_SPBLAS_REAL_AT(MEMBER, storage, 0, letters, c)                                                                  \
  ZELK_SPBLAS_REAL_AT(MEMBER, storage, 1, letters, f)
#define ZELK_SPBLAS_COMPLEX(MEMBER, storage, letters)                                                                  \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, 0, letters, c)                                                               \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, 1, letters, f)
/* For all four pairs of base and layout: */
#define ZELK_SPBLAS_REAL_PAIRS(MEMBER, storage, letters)                                                               \
  ZELK_SPBLAS_REAL(MEMBER, storage, letters)                                                                           \
  ZELK_SPBLAS_REAL_AT(MEMBER, storage, 0, letters, f)                                                                  \
  ZELK_SPBLAS_REAL_AT(MEMBER, storage, 1, letters, c)
#define ZELK_SPBLAS_COMPLEX_PAIRS(MEMBER, storage, letters)                                                            \
  ZELK_SPBLAS_COMPLEX(MEMBER, storage, letters)                                                                        \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, 0, letters, f)                                                               \
  ZELK_SPBLAS_COMPLEX_AT(MEMBER, storage, 1, letters, c)
/* One of these lists for both triangles, each with its stored diagonal and with ones: kind is two letters, such as nt.
 */
#define ZELK_SPBLAS_TRIANGLES(LIST, MEMBER, storage, kind)                                                             \
  LIST(MEMBER, storage, kind##ln)                                                                                      \
  LIST(MEMBER, storage, kind##lu)                                                                                      \
  LIST(MEMBER, storage, kind##un)                                                                                      \
  LIST(MEMBER, storage, kind##uu)

/* ---- compressed rows (CSR) ----
 *
 * Four arrays: values, columns, and the positions where each row begins and ends. Positions count from that of the
 * first row, pntrb[0], whatever the base. A row that ends where it begins, or earlier, is empty. Entries may stand in
 * any order within a row.
 *
 * Products: y := alpha * op(A) * x + beta * y. beta = 0 overwrites y without reading it. `_par` takes the rows `first`
 * to `last`, counted from 1 and both included, of m rows and k columns. */
#define ZELK_MVOUT_PAR_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *indx, const I *pntrb, \
   const I *pntre, const T *x, T *y, const T *beta)
#define ZELK_MVOUT_SEQ_ARGS(I, T)                                                                                      \
  (const I *m, const I *k, const T *alpha, const T *val, const I *indx, const I *pntrb, const I *pntre, const T *x,    \
   T *y, const T *beta)

#define ZELK_MVOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__mvout_par, ZELK_MVOUT_PAR_ARGS, T)
#define ZELK_MVOUT_SEQ(T, name) ZELK_SPBLAS_BOTH(name##__mvout_seq, ZELK_MVOUT_SEQ_ARGS, T)

/* These write the elements of their own rows and nothing else, so that calls can share y. Columns may repeat.
 * With 32-bit integers dcsr0ng__c and dcsr1ng__f choose the order of their sums by the average length of all m rows:
 * they read pntre[m - 1], and every share needs the m of the whole matrix. The others don't read m. */
#define ZELK_CSR_REAL_ROW_PRODUCTS(MEMBER)                                                                             \
  ZELK_SPBLAS_REAL(MEMBER, csr, ng__)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, csr, nt)
ZELK_CSR_REAL_ROW_PRODUCTS(ZELK_MVOUT_PAR)
#define ZELK_CSR_COMPLEX_ROW_PRODUCTS(MEMBER)                                                                          \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, ng__)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, sg__)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, nt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, st)
ZELK_CSR_COMPLEX_ROW_PRODUCTS(ZELK_MVOUT_PAR)

/* These scale the first k elements of y, even for no rows, and then add to elements anywhere: calls that run at once
 * need a y each. nsun takes x and y from the element of row `first` on, as do its k elements. */
#define ZELK_CSR_REAL_SPREAD_PRODUCTS(MEMBER)                                                                          \
  ZELK_SPBLAS_REAL(MEMBER, csr, tg__)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, csr, nal_)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, csr, nau_)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, csr, ns)
ZELK_CSR_REAL_SPREAD_PRODUCTS(ZELK_MVOUT_PAR)
/* With one triangle standing for both, c and t only conjugate: the c of a skew-symmetric matrix gives conj(A), which is
 * minus its conjugate transpose. The diagonal of a Hermitian matrix counts with its imaginary part. tg and cg round by
 * the average length of the call's own rows. */
#define ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(MEMBER)                                                                       \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, tg__)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, cg__)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, nal_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, nau_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, cal_)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, cau_)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, ns)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, cs)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, nh)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, th)
ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(ZELK_MVOUT_PAR)

/* The whole product in one call. nd_u doesn't read the matrix. */
#define ZELK_CSR_REAL_WHOLE_PRODUCTS(MEMBER)                                                                           \
  ZELK_SPBLAS_REAL(MEMBER, csr, nd_n)                                                                                  \
  ZELK_SPBLAS_REAL(MEMBER, csr, nd_u)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, csr, tt)
ZELK_CSR_REAL_WHOLE_PRODUCTS(ZELK_MVOUT_SEQ)
#define ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(MEMBER)                                                                        \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, nd_n)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, nd_u)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, cd_n)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, tt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, ct)
ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(ZELK_MVOUT_SEQ)

/* y := A * x for the rows `first` to `last`. Row i ends where the next one begins: pntrb has an element more, and pntre
 * is not read, nor are m, k and alpha. */
#define ZELK_GEMVOUT_PAR_ARGS(I, T)                                                                                    \
  (const I *first, const I *last, const I *m, const I *k, const T *alpha, const T *val, const I *indx, const I *pntrb, \
   const I *pntre, const T *x, T *y)
ZELK_SPBLAS_BOTH(dcsr1ng__f__gemvout_par, ZELK_GEMVOUT_PAR_ARGS, double)

/* y := y + A * x for a symmetric matrix of n rows of which one triangle is stored: the upper one with the diagonal
 * first in each row, or, with `lower`, the lower one with the diagonal last. Row i holds the positions ia[i] to ia[i +
 * 1] - 1, counted from 0. `base` is the index of the first column. */
#define ZELK_CSRSYMMVS_ARGS(I, T)                                                                                      \
  (const I *lower, const I *n, const T *val, const I *indx, const I *ia, const T *x, T *y, const void *unused,         \
   const I *base)
ZELK_SPBLAS_BOTH(dcsrsymmvs, ZELK_CSRSYMMVS_ARGS, double)

/* Solves op(A) * x = x0 in place: x holds x0 at first. The triangle is taken with its stored diagonal or with ones. A
 * missing diagonal counts as zero, and divisions by it give infinities and NaNs. nd_n and cd_n divide alpha * x by
 * the diagonal; the others don't read alpha.
 * Where a row stores several diagonal entries, the last one counts for ntln and ntun, and for ttln with base 1; for all
 * others it is the first. Here and below, what is said of n and t holds for their conjugates s and c, too. */
#define ZELK_SVOUT_SEQ_ARGS(I, T)                                                                                      \
  (const I *m, const T *alpha, const T *val, const I *indx, const I *pntrb, const I *pntre, T *x)
/* The same for the columns `first` to `last`, counted from 1, of a dense matrix with n columns. `coff` is 0, or shifts
 * the stored columns: it is subtracted from them with base 0 and added to them with base 1. Calls can share b if their
 * columns differ. With base 1, ntun needs rows that are sorted by column and hold their diagonal once. Of several
 * diagonal entries the last one counts for ntln, and the first for all others. */
#define ZELK_SMOUT_PAR_ARGS(I, T)                                                                                      \
  (const I *first, const I *last, const I *m, const I *n, const T *alpha, const T *val, const I *indx, const I *pntrb, \
   const I *pntre, T *b, const I *ldb, const I *coff)

#define ZELK_SVOUT_SEQ(T, name) ZELK_SPBLAS_BOTH(name##__svout_seq, ZELK_SVOUT_SEQ_ARGS, T)
#define ZELK_SMOUT_PAR(T, name) ZELK_SPBLAS_BOTH(name##__smout_par, ZELK_SMOUT_PAR_ARGS, T)

#define ZELK_CSR_REAL_SOLVES(MEMBER)                                                                                   \
  ZELK_SPBLAS_REAL(MEMBER, csr, nd_n)                                                                                  \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, csr, nt)                                                             \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_REAL, MEMBER, csr, tt)
ZELK_CSR_REAL_SOLVES(ZELK_SVOUT_SEQ)
ZELK_CSR_REAL_SOLVES(ZELK_SMOUT_PAR)
/* With 64-bit integers, lower triangles for many vectors round the last columns of a call, fewer than four, in another
 * way: how columns are split among threads shows in the last bits. */
#define ZELK_CSR_COMPLEX_SOLVES(MEMBER)                                                                                \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, nd_n)                                                                               \
  ZELK_SPBLAS_COMPLEX(MEMBER, csr, cd_n)                                                                               \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, nt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, st)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, tt)                                                          \
  ZELK_SPBLAS_TRIANGLES(ZELK_SPBLAS_COMPLEX, MEMBER, csr, ct)
ZELK_CSR_COMPLEX_SOLVES(ZELK_SVOUT_SEQ)
ZELK_CSR_COMPLEX_SOLVES(ZELK_SMOUT_PAR)

ZELK_END

#endif
