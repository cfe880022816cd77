/* Products of a matrix and a vector whose sums run in a precision of the caller's choice.
 *
 * `prec` says what the sums are made of, whatever the elements are: single or double precision, or the unevaluated sum
 * of two doubles, which carries some 106 bits. ZELK_BLAS_INDIGENOUS stands for double, too, and double elements know
 * nothing less. Every element of the result has one sum of its own, whose terms join in the order of x, so that it
 * doesn't depend on the others. The result is rounded to the elements' precision when it is stored.
 *
 * Every argument is passed by address. Matrices are stored by columns: element (i, j) lies at a[i + j * lda]. With a
 * negative increment a vector's address is that of its last element. Matrices and vectors may lie at any address.
 * Arguments that make no sense (a negative size, an increment of 0, an lda too small, an unknown `prec`) leave y as it
 * is, and so does an order below 1.
 *
 * Routines with a 2 in their name take x as the sum of two vectors, a head and a tail, which share their increment.
 * Either has sums of its own: the two are never added element by element.
 *
 * A function's argument list is defined once for all element types, with its contract; its members follow.
 */
#ifndef ZELK_AVX2_XBLAS_H
#define ZELK_AVX2_XBLAS_H

#include "zelk_avx2/types.h"

enum blas_order { ZELK_BLAS_ROWS = 101, ZELK_BLAS_COLUMNS = 102 };
enum blas_trans { ZELK_BLAS_PLAIN = 111, ZELK_BLAS_TRANSPOSED = 112, ZELK_BLAS_CONJUGATED = 113 };
enum blas_uplo { ZELK_BLAS_UPPER = 121, ZELK_BLAS_LOWER = 122 };
enum blas_prec { ZELK_BLAS_SINGLE = 211, ZELK_BLAS_DOUBLE = 212, ZELK_BLAS_INDIGENOUS = 213, ZELK_BLAS_EXTRA = 214 };

ZELK_BEGIN

/* y := alpha * op(A) * x + beta * y for an m by n matrix. With beta = 0 y isn't read, with alpha = 0 neither A nor x
 * is. An unknown `trans` transposes. */
#define ZELK_XGEMV_ARGS(T)                                                                                             \
  (const int32_t *trans, const int64_t *m, const int64_t *n, const T *alpha, const T *a, const int64_t *lda,           \
   const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy, const int32_t *prec)
#define ZELK_XGEMV2_ARGS(T)                                                                                            \
  (const int32_t *trans, const int64_t *m, const int64_t *n, const T *alpha, const T *a, const int64_t *lda,           \
   const T *head_x, const T *tail_x, const int64_t *incx, const T *beta, T *y, const int64_t *incy,                    \
   const int32_t *prec)

ZELK_EXPORT void zelk_xblas_avx2_blas_sgemv_x ZELK_XGEMV_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dgemv_x ZELK_XGEMV_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_cgemv_x ZELK_XGEMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zgemv_x ZELK_XGEMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_xblas_avx2_blas_sgemv2_x ZELK_XGEMV2_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dgemv2_x ZELK_XGEMV2_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_cgemv2_x ZELK_XGEMV2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zgemv2_x ZELK_XGEMV2_ARGS(zelk_complex_double);

/* The same for a matrix with kl diagonals below the main one and ku above it, kl < m and ku < n. Element (i, j) lies at
 * a[ku + i - j + j * lda]. With beta = 0 y isn't read; A and x are, whatever alpha is, but alpha = 0 with beta = 1
 * changes nothing. */
#define ZELK_XGBMV_ARGS(T)                                                                                             \
  (const int32_t *trans, const int64_t *m, const int64_t *n, const int64_t *kl, const int64_t *ku, const T *alpha,     \
   const T *a, const int64_t *lda, const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy,          \
   const int32_t *prec)
#define ZELK_XGBMV2_ARGS(T)                                                                                            \
  (const int32_t *trans, const int64_t *m, const int64_t *n, const int64_t *kl, const int64_t *ku, const T *alpha,     \
   const T *a, const int64_t *lda, const T *head_x, const T *tail_x, const int64_t *incx, const T *beta, T *y,         \
   const int64_t *incy, const int32_t *prec)

ZELK_EXPORT void zelk_xblas_avx2_blas_sgbmv_x ZELK_XGBMV_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dgbmv_x ZELK_XGBMV_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_cgbmv_x ZELK_XGBMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zgbmv_x ZELK_XGBMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_xblas_avx2_blas_sgbmv2_x ZELK_XGBMV2_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dgbmv2_x ZELK_XGBMV2_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_cgbmv2_x ZELK_XGBMV2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zgbmv2_x ZELK_XGBMV2_ARGS(zelk_complex_double);

/* y := alpha * A * x + beta * y for a symmetric matrix (symv) or a Hermitian one (hemv) of order n, of which one
 * triangle is read. The imaginary parts of a Hermitian diagonal count as 0, whatever they hold. alpha = 0 with beta = 1
 * changes nothing. With beta = 0 y isn't read; with one vector, alpha = 0 reads neither A nor x. An unknown `uplo`
 * means the lower triangle, but stops hemv with one vector. */
#define ZELK_XSYMV_ARGS(T)                                                                                             \
  (const int32_t *uplo, const int64_t *n, const T *alpha, const T *a, const int64_t *lda, const T *x,                  \
   const int64_t *incx, const T *beta, T *y, const int64_t *incy, const int32_t *prec)
#define ZELK_XSYMV2_ARGS(T)                                                                                            \
  (const int32_t *uplo, const int64_t *n, const T *alpha, const T *a, const int64_t *lda, const T *head_x,             \
   const T *tail_x, const int64_t *incx, const T *beta, T *y, const int64_t *incy, const int32_t *prec)

ZELK_EXPORT void zelk_xblas_avx2_blas_ssymv_x ZELK_XSYMV_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dsymv_x ZELK_XSYMV_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_csymv_x ZELK_XSYMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zsymv_x ZELK_XSYMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_xblas_avx2_blas_chemv_x ZELK_XSYMV_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zhemv_x ZELK_XSYMV_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_xblas_avx2_blas_ssymv2_x ZELK_XSYMV2_ARGS(float);
ZELK_EXPORT void zelk_xblas_avx2_blas_dsymv2_x ZELK_XSYMV2_ARGS(double);
ZELK_EXPORT void zelk_xblas_avx2_blas_csymv2_x ZELK_XSYMV2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zsymv2_x ZELK_XSYMV2_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_xblas_avx2_blas_chemv2_x ZELK_XSYMV2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_xblas_avx2_blas_zhemv2_x ZELK_XSYMV2_ARGS(zelk_complex_double);

ZELK_END

#endif
