/* Classic sparse kernels: skylines, one triangle of a square matrix in lines without gaps.
 *
 * Line i begins with its first entry and ends with the diagonal: `asky` holds it at the positions pointers[i] to
 * pointers[i + 1] - 1, counted from pointers[0]. The conversions of spblas_convert.h make skylines. Lines are the rows
 * of a lower triangle L where trans and uplo are both zero or neither is, else the columns of an upper one U. Where
 * has_diagonal is zero, the diagonal is left out. The products then don't add the ones that it may stand for: alpha * B
 * is left to the caller. Nothing is conjugated.
 */
#ifndef ZELK_AVX2_SPBLAS_SKYLINE_H
#define ZELK_AVX2_SPBLAS_SKYLINE_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* C := C + alpha * A * B for the triangle itself, with n rows and ncol columns in B and C, column-major. */
#define ZELK_SKYMMGK_ARGS(I, T)                                                                                        \
  (const I *trans, const void *unused, const I *n, const I *ncol, const I *uplo, const I *has_diagonal,                \
   const T *alpha, const T *asky, const I *pointers, const T *b, const I *ldb, T *c, const I *ldc)
ZELK_SPBLAS_BOTH(sskymmgk, ZELK_SKYMMGK_ARGS, float)
ZELK_SPBLAS_BOTH(dskymmgk, ZELK_SKYMMGK_ARGS, double)
ZELK_SPBLAS_BOTH(cskymmgk, ZELK_SKYMMGK_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zskymmgk, ZELK_SKYMMGK_ARGS, zelk_complex_double)

/* The same for the symmetric matrix of which it is a triangle. */
#define ZELK_SKYMMSK_ARGS(I, T)                                                                                        \
  (const void *unused, const I *n, const I *ncol, const I *has_diagonal, const T *alpha, const T *asky,                \
   const I *pointers, const T *b, const I *ldb, T *c, const I *ldc)
ZELK_SPBLAS_BOTH(sskymmsk, ZELK_SKYMMSK_ARGS, float)
ZELK_SPBLAS_BOTH(dskymmsk, ZELK_SKYMMSK_ARGS, double)
ZELK_SPBLAS_BOTH(cskymmsk, ZELK_SKYMMSK_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zskymmsk, ZELK_SKYMMSK_ARGS, zelk_complex_double)

/* And for the skew-symmetric one, L - transpose(L) or U - transpose(U). The diagonal isn't read. */
#define ZELK_SKYMMKK_ARGS(I, T)                                                                                        \
  (const I *trans, const void *unused, const I *n, const I *ncol, const I *uplo, const T *alpha, const T *asky,        \
   const I *pointers, const T *b, const I *ldb, T *c, const I *ldc)
ZELK_SPBLAS_BOTH(sskymmkk, ZELK_SKYMMKK_ARGS, float)
ZELK_SPBLAS_BOTH(dskymmkk, ZELK_SKYMMKK_ARGS, double)
ZELK_SPBLAS_BOTH(cskymmkk, ZELK_SKYMMKK_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zskymmkk, ZELK_SKYMMKK_ARGS, zelk_complex_double)

/* Solves with the triangle in place. Without the diagonal, it counts as ones. */
#define ZELK_SKYSVK_ARGS(I, T)                                                                                         \
  (const I *trans, const void *unused, const I *uplo, const I *has_diagonal, const I *n, const T *asky,                \
   const I *pointers, T *x)
ZELK_SPBLAS_BOTH(sskysvk, ZELK_SKYSVK_ARGS, float)
ZELK_SPBLAS_BOTH(dskysvk, ZELK_SKYSVK_ARGS, double)
ZELK_SPBLAS_BOTH(cskysvk, ZELK_SKYSVK_ARGS, zelk_complex_float)
ZELK_SPBLAS_BOTH(zskysvk, ZELK_SKYSVK_ARGS, zelk_complex_double)

ZELK_END

#endif
