/* Steps of the reduction of a symmetric or Hermitian matrix to tridiagonal form. They work on a panel of one triangle:
 * its first nb columns for the lower one, its last nb for the upper one (uplo U in either case). What lies outside
 * counts as zero and isn't touched.
 *
 * Matrices are stored by columns, integers have 64 bits, every argument is passed by address. Vectors lie without gaps.
 */
#ifndef ZELK_AVX2_LAPACK_REDUCTION_H
#define ZELK_AVX2_LAPACK_REDUCTION_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* y := beta * y + alpha * A * x. incx isn't read, and beta = 0 doesn't read y. Without columns y stays as it is. */
#define ZELK_SYMV_NB_ARGS(T)                                                                                           \
  (const char *uplo, const int64_t *n, const int64_t *nb, const T *alpha, const T *a, const int64_t *lda, const T *x,  \
   const int64_t *incx, const T *beta, T *y)

ZELK_EXPORT void zelk_lapack_ps_avx2_ssymv_nb ZELK_SYMV_NB_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dsymv_nb ZELK_SYMV_NB_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_chemv_nb ZELK_SYMV_NB_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zhemv_nb ZELK_SYMV_NB_ARGS(zelk_complex_double);

/* A := alpha * x * y' + alpha' * y * x' + A. Hermitian diagonals become real. incx and incy aren't read. */
#define ZELK_SYR2_NB_ARGS(T)                                                                                           \
  (const char *uplo, const int64_t *n, const int64_t *nb, const T *alpha, const T *x, const int64_t *incx, const T *y, \
   const int64_t *incy, T *a, const int64_t *lda)

ZELK_EXPORT void zelk_lapack_ps_avx2_ssyr2_nb ZELK_SYR2_NB_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dsyr2_nb ZELK_SYR2_NB_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cher2_nb ZELK_SYR2_NB_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zher2_nb ZELK_SYR2_NB_ARGS(zelk_complex_double);

/* C := C - A * B' - B * A' for matrices of n rows and k columns. trans, alpha and beta aren't read; imaginary parts of
 * the diagonal stay. */
#define ZELK_SYR2K_NB_ARGS(T)                                                                                          \
  (const char *uplo, const char *trans, const int64_t *n, const int64_t *k, const int64_t *nb, const T *alpha,         \
   const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc)

ZELK_EXPORT void zelk_lapack_ps_avx2_ssyr2k_nb ZELK_SYR2K_NB_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dsyr2k_nb ZELK_SYR2K_NB_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cher2k_nb ZELK_SYR2K_NB_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zher2k_nb ZELK_SYR2K_NB_ARGS(zelk_complex_double);

/* AP := alpha * x * x' + AP for a complex symmetric matrix whose triangle's columns lie one after another; nothing is
 * conjugated. Elements of x lie incx apart; a negative one begins at the end. */
ZELK_EXPORT void zelk_lapack_ps_avx2_cspr(const char *uplo, const int64_t *n, const zelk_complex_float *alpha,
                                          const zelk_complex_float *x, const int64_t *incx, zelk_complex_float *ap);

ZELK_END

#endif
