/* Singular values: of small dense matrices, and the steps that join two solved halves of a bidiagonal one.
 *
 * Matrices are stored by columns, integers have 64 bits, every argument is passed by address. Nothing is allocated.
 */
#ifndef ZELK_AVX2_LAPACK_SVD_H
#define ZELK_AVX2_LAPACK_SVD_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* A = U·diag(s)·VT for the leading square block of A, of order k = min(m, n), by rotations from both sides. s descends;
 * A ends as a matrix whose diagonal is s. For a taller matrix Q·R, pass the R of geqrf_small in lapack_qr.h, with zeros
 * below its diagonal: the left vectors are Q·U.
 *
 * jobu Y: U (m rows, ncu >= k columns) begins as the identity. N: no U. Any other letter, small ones included: the
 * rotations are added to what U holds. jobvt says the same of VT (nrvt >= k rows, n columns). The work arrays aren't
 * read, and info is always 0. */
#define ZELK_GESVD_SMALL_ARGS(R, T, ...)                                                                               \
  (const char *jobu, const char *jobvt, const int64_t *m, const int64_t *n, T *a, const int64_t *lda, R *s,            \
   const int64_t *ncu, T *u, const int64_t *ldu, const int64_t *nrvt, T *vt, const int64_t *ldvt, T *work,             \
   const int64_t *lwork, __VA_ARGS__ int64_t *info)
#define ZELK_REAL_GESVD_SMALL_ARGS(T) ZELK_GESVD_SMALL_ARGS(T, T, )
#define ZELK_COMPLEX_GESVD_SMALL_ARGS(R, T) ZELK_GESVD_SMALL_ARGS(R, T, R *rwork, )

ZELK_EXPORT void zelk_lapack_ps_avx2_sgesvd_square_small ZELK_REAL_GESVD_SMALL_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgesvd_square_small ZELK_REAL_GESVD_SMALL_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgesvd_square_small ZELK_COMPLEX_GESVD_SMALL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgesvd_square_small ZELK_COMPLEX_GESVD_SMALL_ARGS(double, zelk_complex_double);

/* The i-th root (from 1) of 1/rho + sum of z(j)² / (d(j)² - sigma²) = 0, for n poles 0 <= d(1) < d(2) < ... and
 * rho > 0. It lies behind d(i). delta(j) = d(j) - sigma and work(j) = d(j) + sigma come without the loss of a late
 * subtraction; for n = 1 both are 1. info is 1 if 400 approximations weren't enough. Scale the problem first, so that
 * the larger of d(n) and the root of rho is about 1: their high powers have to fit. */
#define ZELK_LASD4_ARGS(T)                                                                                             \
  (const int64_t *n, const int64_t *i, const T *d, const T *z, T *delta, const T *rho, T *sigma, T *work, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_slasd4 ZELK_LASD4_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dlasd4 ZELK_LASD4_ARGS(double);

/* Joins two halves of nl and nr rows: n = nl + nr + 1 rows and m = n + sqre columns. What is left between them is a
 * matrix of order k, with the row z at the top and dsigma(2..k) on the diagonal below. Its singular values go to d, and
 * its vectors, multiplied by u2 and vt2, to u (n x k) and vt (k x m).
 *
 * Row j > 1 of the small vectors belongs to column j of u2 and row j of vt2 after the permutation idxc. Those columns
 * come in three kinds, of which ctot has the numbers: only upper rows, only lower rows, all rows. Column 1 of u2 is the
 * unit vector of row nl + 1.
 *
 * q (k x k) is work space; vt2 and z are overwritten. The elements are scaled as for lasd4. A bad argument is
 * reported, and info is minus its position. If a root can't be found, info is 1. */
#define ZELK_LASD3_ARGS(T)                                                                                             \
  (const int64_t *nl, const int64_t *nr, const int64_t *sqre, const int64_t *k, T *d, T *q, const int64_t *ldq,        \
   T *dsigma, T *u, const int64_t *ldu, const T *u2, const int64_t *ldu2, T *vt, const int64_t *ldvt, T *vt2,          \
   const int64_t *ldvt2, const int64_t *idxc, const int64_t *ctot, T *z, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_slasd3 ZELK_LASD3_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dlasd3 ZELK_LASD3_ARGS(double);

ZELK_END

#endif
