/* Small dense systems: factors L·U, solves, inverses.
 *
 * Matrices are stored by columns. Every argument is passed by address, integers have 64 bits. `ipiv` counts rows from
 * 1: row i was exchanged with row ipiv[i - 1], one after another. `info` is 0 on success. All sizes work; the names
 * tell what they are made for. Nothing is allocated.
 */
#ifndef ZELK_AVX2_LAPACK_LU_H
#define ZELK_AVX2_LAPACK_LU_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* A = P·L·U in place for m rows and n columns: U with its diagonal above, L without its diagonal of ones below. Column
 * by column the largest element becomes the pivot, the first one among equals; complex elements are measured by |re| +
 * |im|. A pivot that is exactly 0 puts its number, from 1, into info, and the rest is factored all the same. */
#define ZELK_GETRF_ARGS(T) (const int64_t *m, const int64_t *n, T *a, const int64_t *lda, int64_t *ipiv, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrf_small ZELK_GETRF_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrf_small ZELK_GETRF_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrf_small ZELK_GETRF_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrf_small ZELK_GETRF_ARGS(zelk_complex_double);

/* A = L·U without exchanges. Set info to 0 before: it receives the number of the first pivot that is exactly 0 only
 * while it is 0 itself (order 1 always writes it, and so does a first pivot of 0 of orders 2 to 5). */
#define ZELK_GETRFNP_ARGS(T) (const int64_t *m, const int64_t *n, T *a, const int64_t *lda, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrfnp_small ZELK_GETRFNP_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrfnp_small ZELK_GETRFNP_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrfnp_small ZELK_GETRFNP_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrfnp_small ZELK_GETRFNP_ARGS(zelk_complex_double);

/* Solves op(A)·X = B in place for nrhs columns, with the factors of A. `trans` is N, T or C in either case. A wrong
 * argument is reported, and info becomes minus its position. A zero on the diagonal of U gives infinities or NaNs. The
 * last bits of a column can depend on its place among the others, for order 3 and for single complex of order 1. */
#define ZELK_GETRS_ARGS(T)                                                                                             \
  (const char *trans, const int64_t *n, const int64_t *nrhs, const T *a, const int64_t *lda, const int64_t *ipiv,      \
   T *b, const int64_t *ldb, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrs_small ZELK_GETRS_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrs_small ZELK_GETRS_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrs_small ZELK_GETRS_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrs_small ZELK_GETRS_ARGS(zelk_complex_double);

/* A := the inverse of the matrix whose factors it holds. `work` has max(1, n) elements; work[0] receives that number,
 * and with lwork = -1 nothing else happens. An exact zero on the diagonal of U puts its number into info, and the
 * factors stay; n = 0 leaves info alone. */
#define ZELK_GETRI_ARGS(T)                                                                                             \
  (const int64_t *n, T *a, const int64_t *lda, const int64_t *ipiv, T *work, const int64_t *lwork, int64_t *info)
#define ZELK_GETRINP_ARGS(T) (const int64_t *n, T *a, const int64_t *lda, T *work, const int64_t *lwork, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetri_small ZELK_GETRI_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetri_small ZELK_GETRI_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetri_small ZELK_GETRI_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetri_small ZELK_GETRI_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_lapack_ps_avx2_sgetrinp_small ZELK_GETRINP_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetrinp_small ZELK_GETRINP_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetrinp_small ZELK_GETRINP_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetrinp_small ZELK_GETRINP_ARGS(zelk_complex_double);

ZELK_END

#endif
