/* Level-1 BLAS: operations on vectors.
 *
 * Every argument is passed by address. A vector is n elements at x with the increment incx: element i lies at
 * x[i * incx], or at x[(n - 1 - i) * -incx] when the increment is negative. An increment of 0 names the first element
 * n times. Elements are taken in increasing i. n <= 0 does nothing. Vectors may lie at any address.
 *
 * A function's argument list is defined once for all element types, with its contract; its members follow.
 */
#ifndef ZELK_AVX2_LEVEL1_H
#define ZELK_AVX2_LEVEL1_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* y := alpha * x + y, each product fused into its sum. alpha = 0 changes nothing, but for double, which computes. */
#define ZELK_AXPY_ARGS(T) (const int64_t *n, const T *alpha, const T *x, const int64_t *incx, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsaxpy ZELK_AXPY_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdaxpy ZELK_AXPY_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcaxpy ZELK_AXPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzaxpy ZELK_AXPY_ARGS(zelk_complex_double);

/* y := alpha * x + beta * y. alpha = 0 with beta = 1 changes nothing; beta = 0 overwrites y without reading it. */
#define ZELK_AXPBY_ARGS(T)                                                                                             \
  (const int64_t *n, const T *alpha, const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsaxpby ZELK_AXPBY_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdaxpby ZELK_AXPBY_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcaxpby ZELK_AXPBY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzaxpby ZELK_AXPBY_ARGS(zelk_complex_double);

ZELK_END

#endif
