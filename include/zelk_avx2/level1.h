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

/* y := x, bit for bit. */
#define ZELK_COPY_ARGS(T) (const int64_t *n, const T *x, const int64_t *incx, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xscopy ZELK_COPY_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdcopy ZELK_COPY_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xccopy ZELK_COPY_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzcopy ZELK_COPY_ARGS(zelk_complex_double);

/* x and y exchange their elements, bit for bit. */
#define ZELK_SWAP_ARGS(T) (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xsswap ZELK_SWAP_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdswap ZELK_SWAP_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_xcswap ZELK_SWAP_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzswap ZELK_SWAP_ARGS(zelk_complex_double);

/* x := alpha * x for every alpha, 0 and 1 included. A is T, or its real type. */
#define ZELK_SCAL_ARGS(A, T) (const int64_t *n, const A *alpha, T *x, const int64_t *incx)

ZELK_EXPORT void zelk_blas_avx2_xsscal ZELK_SCAL_ARGS(float, float);
ZELK_EXPORT void zelk_blas_avx2_xdscal ZELK_SCAL_ARGS(double, double);
ZELK_EXPORT void zelk_blas_avx2_xcscal ZELK_SCAL_ARGS(zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzscal ZELK_SCAL_ARGS(zelk_complex_double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xcsscal ZELK_SCAL_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzdscal ZELK_SCAL_ARGS(double, zelk_complex_double);

/* The sum of x[i] * y[i], 0 for no elements. `dsdot` and `sdsdot` add single vectors in double precision; sdsdot adds
 * sb and rounds once. The order of summation depends on n and the increments alone. */
#define ZELK_DOT_ARGS(T) (const int64_t *n, const T *x, const int64_t *incx, const T *y, const int64_t *incy)

ZELK_EXPORT float zelk_blas_avx2_xsdot ZELK_DOT_ARGS(float);
ZELK_EXPORT double zelk_blas_avx2_xddot ZELK_DOT_ARGS(double);
ZELK_EXPORT double zelk_blas_avx2_xdsdot ZELK_DOT_ARGS(float);
ZELK_EXPORT float zelk_blas_avx2_xsdsdot(const int64_t *n, const float *sb, const float *x, const int64_t *incx,
                                         const float *y, const int64_t *incy);

/* Complex dot products, with x conjugated (dotc) or not (dotu), written to `result`. */
#define ZELK_COMPLEX_DOT_ARGS(T)                                                                                       \
  (T * result, const int64_t *n, const T *x, const int64_t *incx, const T *y, const int64_t *incy)

ZELK_EXPORT void zelk_blas_avx2_xcdotc ZELK_COMPLEX_DOT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xcdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzdotc ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xzdotu ZELK_COMPLEX_DOT_ARGS(zelk_complex_double);

/* The Euclidean norm, which neither overflows nor underflows on the way, and the sum of |re| + |im|. */
#define ZELK_NORM_ARGS(T) (const int64_t *n, const T *x, const int64_t *incx)

ZELK_EXPORT float zelk_blas_avx2_xsnrm2 ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_avx2_xdnrm2 ZELK_NORM_ARGS(double);
ZELK_EXPORT float zelk_blas_avx2_xscnrm2 ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT double zelk_blas_avx2_xdznrm2 ZELK_NORM_ARGS(zelk_complex_double);
ZELK_EXPORT float zelk_blas_avx2_xsasum ZELK_NORM_ARGS(float);
ZELK_EXPORT double zelk_blas_avx2_xdasum ZELK_NORM_ARGS(double);
ZELK_EXPORT float zelk_blas_avx2_xscasum ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT double zelk_blas_avx2_xdzasum ZELK_NORM_ARGS(zelk_complex_double);

/* The position, counted from 1, of the first element whose |re| + |im| is largest (amax) or smallest (amin); 0 for no
 * elements or an increment below 1. With increment 1 any NaN wins, the first one; with others a quiet NaN is passed
 * over unless it stands first. The caller's floating-point flags stay, and those of the search join them. */
ZELK_EXPORT int64_t zelk_blas_avx2_xisamax ZELK_NORM_ARGS(float);
ZELK_EXPORT int64_t zelk_blas_avx2_xidamax ZELK_NORM_ARGS(double);
ZELK_EXPORT int64_t zelk_blas_avx2_xicamax ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT int64_t zelk_blas_avx2_xizamax ZELK_NORM_ARGS(zelk_complex_double);
ZELK_EXPORT int64_t zelk_blas_avx2_xisamin ZELK_NORM_ARGS(float);
ZELK_EXPORT int64_t zelk_blas_avx2_xidamin ZELK_NORM_ARGS(double);
ZELK_EXPORT int64_t zelk_blas_avx2_xicamin ZELK_NORM_ARGS(zelk_complex_float);
ZELK_EXPORT int64_t zelk_blas_avx2_xizamin ZELK_NORM_ARGS(zelk_complex_double);

/* |re| + |im| of one number. */
ZELK_EXPORT float zelk_blas_avx2_scabs1(const zelk_complex_float *z);
ZELK_EXPORT double zelk_blas_avx2_dcabs1(const zelk_complex_double *z);

/* The plane rotation x' = c * x + s * y, y' = c * y - conj(s) * x. C and S are the types of c and s. */
#define ZELK_ROT_ARGS(C, S, T)                                                                                         \
  (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy, const C *c, const S *s)

ZELK_EXPORT void zelk_blas_avx2_xsrot ZELK_ROT_ARGS(float, float, float);
ZELK_EXPORT void zelk_blas_avx2_xdrot ZELK_ROT_ARGS(double, double, double);
ZELK_EXPORT void zelk_blas_avx2_xcsrot ZELK_ROT_ARGS(float, float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzdrot ZELK_ROT_ARGS(double, double, zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_xcrot ZELK_ROT_ARGS(float, zelk_complex_float, zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_xzrot ZELK_ROT_ARGS(double, zelk_complex_double, zelk_complex_double);

/* The modified rotation (x, y) := H (x, y). param holds a flag, then h11, h21, h12, h22. The flag -2 means that H is
 * the identity, another negative one that all entries count; with 0 the diagonal is 1, with a positive one h12 = 1 and
 * h21 = -1, and only the other two entries are read. */
#define ZELK_ROTM_ARGS(T) (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy, const T *param)

ZELK_EXPORT void zelk_blas_avx2_xsrotm ZELK_ROTM_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_xdrotm ZELK_ROTM_ARGS(double);

/* Generates the rotation that takes (a, b) to (r, 0). a becomes r, and b, for real data, a number from which c and s
 * can be rebuilt. For complex data b is only read, and c is real. */
ZELK_EXPORT void zelk_blas_avx2_srotg(float *a, float *b, float *c, float *s);
ZELK_EXPORT void zelk_blas_avx2_drotg(double *a, double *b, double *c, double *s);
ZELK_EXPORT void zelk_blas_avx2_crotg(zelk_complex_float *a, const zelk_complex_float *b, float *c,
                                      zelk_complex_float *s);
ZELK_EXPORT void zelk_blas_avx2_zrotg(zelk_complex_double *a, const zelk_complex_double *b, double *c,
                                      zelk_complex_double *s);

/* Generates param so that the modified rotation of (sqrt(d1) * x1, sqrt(d2) * y1) has the second component 0. */
#define ZELK_ROTMG_ARGS(T) (T * d1, T * d2, T * x1, const T *y1, T *param)

ZELK_EXPORT void zelk_blas_avx2_srotmg ZELK_ROTMG_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_drotmg ZELK_ROTMG_ARGS(double);

/* ---- compressed vectors: x holds nz elements of a vector, indx their positions in the full vector y, from 1 ----
 *
 * Positions may repeat: the entries are taken one after another. */

/* y[indx] := alpha * x + y[indx]. alpha = 0 changes nothing. */
#define ZELK_AXPYI_ARGS(T) (const int64_t *nz, const T *alpha, const T *x, const int64_t *indx, T *y)

ZELK_EXPORT void zelk_blas_avx2_saxpyi ZELK_AXPYI_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_daxpyi ZELK_AXPYI_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_caxpyi ZELK_AXPYI_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zaxpyi ZELK_AXPYI_ARGS(zelk_complex_double);

/* The sum of x * y[indx], for complex data with x conjugated (dotci) or not (dotui) and written to `result`. */
#define ZELK_DOTI_ARGS(T) (const int64_t *nz, const T *x, const int64_t *indx, const T *y)
#define ZELK_COMPLEX_DOTI_ARGS(T) (T * result, const int64_t *nz, const T *x, const int64_t *indx, const T *y)

ZELK_EXPORT float zelk_blas_avx2_sdoti ZELK_DOTI_ARGS(float);
ZELK_EXPORT double zelk_blas_avx2_ddoti ZELK_DOTI_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_cdotci ZELK_COMPLEX_DOTI_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_cdotui ZELK_COMPLEX_DOTI_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zdotci ZELK_COMPLEX_DOTI_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_blas_avx2_zdotui ZELK_COMPLEX_DOTI_ARGS(zelk_complex_double);

/* x := y[indx]. */
#define ZELK_GTHR_ARGS(T) (const int64_t *nz, const T *y, T *x, const int64_t *indx)

ZELK_EXPORT void zelk_blas_avx2_sgthr ZELK_GTHR_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dgthr ZELK_GTHR_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_cgthr ZELK_GTHR_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zgthr ZELK_GTHR_ARGS(zelk_complex_double);

/* x := y[indx], then y[indx] := 0, entry by entry. */
#define ZELK_GTHRZ_ARGS(T) (const int64_t *nz, T *y, T *x, const int64_t *indx)

ZELK_EXPORT void zelk_blas_avx2_sgthrz ZELK_GTHRZ_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dgthrz ZELK_GTHRZ_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_cgthrz ZELK_GTHRZ_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zgthrz ZELK_GTHRZ_ARGS(zelk_complex_double);

/* y[indx] := x. */
#define ZELK_SCTR_ARGS(T) (const int64_t *nz, const T *x, const int64_t *indx, T *y)

ZELK_EXPORT void zelk_blas_avx2_ssctr ZELK_SCTR_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_dsctr ZELK_SCTR_ARGS(double);
ZELK_EXPORT void zelk_blas_avx2_csctr ZELK_SCTR_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_blas_avx2_zsctr ZELK_SCTR_ARGS(zelk_complex_double);

/* The plane rotation of the pairs (x, y[indx]). c = 1 with s = 0 changes nothing. */
#define ZELK_ROTI_ARGS(T) (const int64_t *nz, T *x, const int64_t *indx, T *y, const T *c, const T *s)

ZELK_EXPORT void zelk_blas_avx2_sroti ZELK_ROTI_ARGS(float);
ZELK_EXPORT void zelk_blas_avx2_droti ZELK_ROTI_ARGS(double);

ZELK_END

#endif
