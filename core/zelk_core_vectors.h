/* The core library's vector functions: arguments, increments and results as in zelk_avx2/level1.h. */
#ifndef ZELK_CORE_VECTORS_H
#define ZELK_CORE_VECTORS_H

#include "zelk_avx2/level1.h"

/* Declares vector updates, dot products and norms per element type, in two sets that differ in the
   width of their integers. Both sets take lengths and increments by pointer, so the width is part
   of the contract: a callee reads as many bytes as its own type has. The sets don't match member
   for member: norms and the conjugated dot product exist in the first one only, copies and
   scalings in the second one only. */
ZELK_BEGIN

ZELK_EXPORT void zelk_blas_saxpy ZELK_AXPY_ARGS(float);
ZELK_EXPORT void zelk_blas_daxpy ZELK_AXPY_ARGS(double);
ZELK_EXPORT void zelk_blas_caxpy ZELK_AXPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zaxpy ZELK_AXPY_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_sdot ZELK_DOT_ARGS(float);
ZELK_EXPORT double zelk_blas_ddot ZELK_DOT_ARGS(double);
/* Complex dot products return nothing and hand their result back through an argument, unlike the
   real ones above. */
ZELK_EXPORT void zelk_blas_cdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_zdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);
/* The conjugated product, which uses the conjugates of the first vector's elements; it is declared
   for double precision only. */
ZELK_EXPORT void zelk_blas_zdotc ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_snrm2 ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_dnrm2 ZELK_NORM_ARGS(double);
ZELK_EXPORT float zelk_blas_xsnrm2 ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_xdnrm2 ZELK_NORM_ARGS(double);
/* Norms of complex vectors are real, so the return type is the element's real part type. */
ZELK_EXPORT float zelk_blas_xscnrm2 ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT double zelk_blas_xdznrm2 ZELK_NORM_ARGS(zelk_complex_double);

/* The same with 32-bit integers. */
#define ZELK_LP64_AXPY_ARGS(T)                                                                                         \
  (const int32_t *n, const T *alpha, const T *x, const int32_t *incx, T *y, const int32_t *incy)
/* Only y is written. A copy needs no alpha, so this list isn't interchangeable with that of axpy. */
#define ZELK_LP64_COPY_ARGS(T) (const int32_t *n, const T *x, const int32_t *incx, T *y, const int32_t *incy)
/* x is both input and output here, hence not const, and there is no second vector. */
#define ZELK_LP64_SCAL_ARGS(T) (const int32_t *n, const T *alpha, T *x, const int32_t *incx)
#define ZELK_LP64_DOT_ARGS(T) (const int32_t *n, const T *x, const int32_t *incx, const T *y, const int32_t *incy)
#define ZELK_LP64_DOTU_ARGS(T)                                                                                         \
  (T * result, const int32_t *n, const T *x, const int32_t *incx, const T *y, const int32_t *incy)

/* Variables handed to these must be int32_t. The address of an int64_t doesn't fit the signature,
   and the compiler will say so. */
ZELK_EXPORT void zelk_blas_lp64_saxpy ZELK_LP64_AXPY_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_daxpy ZELK_LP64_AXPY_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_caxpy ZELK_LP64_AXPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zaxpy ZELK_LP64_AXPY_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_lp64_scopy ZELK_LP64_COPY_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_dcopy ZELK_LP64_COPY_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_ccopy ZELK_LP64_COPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zcopy ZELK_LP64_COPY_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_lp64_sdot ZELK_LP64_DOT_ARGS(float);
ZELK_EXPORT double zelk_blas_lp64_ddot ZELK_LP64_DOT_ARGS(double);
/* The result comes first in the list, ahead of n. */
ZELK_EXPORT void zelk_blas_lp64_cdotu ZELK_LP64_DOTU_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zdotu ZELK_LP64_DOTU_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_lp64_sscal ZELK_LP64_SCAL_ARGS(float);
ZELK_EXPORT void zelk_blas_lp64_dscal ZELK_LP64_SCAL_ARGS(double);
ZELK_EXPORT void zelk_blas_lp64_cscal ZELK_LP64_SCAL_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_lp64_zscal ZELK_LP64_SCAL_ARGS(zelk_complex_double);

ZELK_END

#endif
