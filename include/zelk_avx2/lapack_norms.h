/* Norms of dense matrices, and sums of triangles. Matrices are stored by columns, integers have 64 bits. Every argument
 * is passed by address. */
#ifndef ZELK_AVX2_LAPACK_NORMS_H
#define ZELK_AVX2_LAPACK_NORMS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* `norm` is M for the largest modulus, O or 1 for the largest sum of a column, I for that of a row, F or E for the root
 * of all squares; in either case. Another letter gives 0, and so does a matrix without rows or columns. A NaN in the
 * matrix gives NaN. I alone uses `work`: m sums. */
#define ZELK_LANGE_ARGS(R, T)                                                                                          \
  (const char *norm, const int64_t *m, const int64_t *n, const T *a, const int64_t *lda, R *work)

ZELK_EXPORT float zelk_lapack_ps_avx2_xslange ZELK_LANGE_ARGS(float, float);
ZELK_EXPORT double zelk_lapack_ps_avx2_xdlange ZELK_LANGE_ARGS(double, double);
ZELK_EXPORT float zelk_lapack_ps_avx2_xclange ZELK_LANGE_ARGS(float, zelk_complex_float);
ZELK_EXPORT double zelk_lapack_ps_avx2_xzlange ZELK_LANGE_ARGS(double, zelk_complex_double);

/* The same for symmetric (sy) and Hermitian (he) matrices, of which one triangle is read: the upper one for U, else the
 * lower. O, 1 and I are the same and use n elements of `work`. */
#define ZELK_LANSY_ARGS(R, T)                                                                                          \
  (const char *norm, const char *uplo, const int64_t *n, const T *a, const int64_t *lda, R *work)

ZELK_EXPORT float zelk_lapack_ps_avx2_xslansy ZELK_LANSY_ARGS(float, float);
ZELK_EXPORT double zelk_lapack_ps_avx2_xdlansy ZELK_LANSY_ARGS(double, double);
ZELK_EXPORT float zelk_lapack_ps_avx2_xclansy ZELK_LANSY_ARGS(float, zelk_complex_float);
ZELK_EXPORT double zelk_lapack_ps_avx2_xzlansy ZELK_LANSY_ARGS(double, zelk_complex_double);
ZELK_EXPORT float zelk_lapack_ps_avx2_xclanhe ZELK_LANSY_ARGS(float, zelk_complex_float);
ZELK_EXPORT double zelk_lapack_ps_avx2_xzlanhe ZELK_LANSY_ARGS(double, zelk_complex_double);

/* B := alpha * A + beta * B on one triangle of m rows and n columns, diagonal included: uplo U or L in either case,
 * else nothing. B is always read. lacpy3 has the triangle's columns one after another without gaps. */
#define ZELK_LACPY2_ARGS(T)                                                                                            \
  (const char *uplo, const int64_t *m, const int64_t *n, const T *a, const int64_t *lda, const T *alpha, T *b,         \
   const int64_t *ldb, const T *beta)
#define ZELK_LACPY3_ARGS(T)                                                                                            \
  (const char *uplo, const int64_t *m, const int64_t *n, const T *a, const int64_t *lda, const T *alpha, T *b,         \
   const T *beta)

#define ZELK_LACPY(T, t)                                                                                               \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lacpy2 ZELK_LACPY2_ARGS(T);                                                \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lacpy3 ZELK_LACPY3_ARGS(T);
ZELK_LACPY(float, s)
ZELK_LACPY(double, d)
ZELK_LACPY(zelk_complex_float, c)
ZELK_LACPY(zelk_complex_double, z)

ZELK_END

#endif
