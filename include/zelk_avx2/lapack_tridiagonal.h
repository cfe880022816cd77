/* Solves with tridiagonal matrices. dl is what stands below the diagonal d, du what stands above it: n - 1 elements
 * each. Right-hand sides are the columns of b and become the solutions. Every argument is passed by address, integers
 * have 64 bits. `info` is 0, or the number from 1 of the first pivot that failed.
 */
#ifndef ZELK_AVX2_LAPACK_TRIDIAGONAL_H
#define ZELK_AVX2_LAPACK_TRIDIAGONAL_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* Without exchanges, from both ends to the middle: d receives the reciprocals of the pivots, dl the multipliers. A
 * pivot of 0 or NaN ends the call; it and the rows that weren't reached hold what was left of them. */
#define ZELK_DTTRFB_ARGS(T) (const int64_t *n, T *dl, T *d, const T *du, int64_t *info)

/* Solves with these factors: A·X = B for trans N in either case. Transposed solves (T; every other letter conjugates,
 * too) take dl and du EXCHANGED: first what was above the diagonal, then the multipliers. info is always 0. */
#define ZELK_DTTRSB_ARGS(T)                                                                                            \
  (const char *trans, const int64_t *n, const int64_t *nrhs, const T *dl, const T *d, const T *du, T *b,               \
   const int64_t *ldb, int64_t *info)

/* Both. A failed pivot leaves b alone, but for a single right-hand side. Says so in verbose mode. */
#define ZELK_DTSVB_ARGS(T)                                                                                             \
  (const int64_t *n, const int64_t *nrhs, T *dl, T *d, const T *du, T *b, const int64_t *ldb, int64_t *info)

/* Solves with factors L·U and exchanges of neighbouring rows: dl has the multipliers, d, du and du2 the rows of U.
 * ipiv(i) = i means that row i stayed. itrans is 0 for A, 1 for its transpose, another number for the conjugate of
 * that. Four right-hand sides and more ask for n elements of memory, and do without if there are none. */
#define ZELK_GTTS2_ARGS(T)                                                                                             \
  (const int64_t *itrans, const int64_t *n, const int64_t *nrhs, const T *dl, const T *d, const T *du, const T *du2,   \
   const int64_t *ipiv, T *b, const int64_t *ldb)

#define ZELK_TRIDIAGONAL(T, t)                                                                                         \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##dttrfb ZELK_DTTRFB_ARGS(T);                                                \
  ZELK_EXPORT void zelk_lapack_ps_avx2_x##t##dttrsb ZELK_DTTRSB_ARGS(T);                                               \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##dtsvb ZELK_DTSVB_ARGS(T);                                                  \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##gtts2 ZELK_GTTS2_ARGS(T);
ZELK_TRIDIAGONAL(float, s)
ZELK_TRIDIAGONAL(double, d)
ZELK_TRIDIAGONAL(zelk_complex_float, c)
ZELK_TRIDIAGONAL(zelk_complex_double, z)

/* Factors with exchanges and solves. d, du and dl become the rows of U. */
#define ZELK_GTSV_ARGS(T)                                                                                              \
  (const int64_t *n, const int64_t *nrhs, T *dl, T *d, T *du, T *b, const int64_t *ldb, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgtsv_small ZELK_GTSV_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgtsv_small ZELK_GTSV_ARGS(double);

/* Solves with factors L·D·L', whose D is real: e stands below L's diagonal, or above that of U in U'·D·U if iuplo = 1.
 */
#define ZELK_PTTS2_ARGS(T) (const int64_t *n, const int64_t *nrhs, const T *d, const T *e, T *b, const int64_t *ldb)
#define ZELK_COMPLEX_PTTS2_ARGS(R, T)                                                                                  \
  (const int64_t *iuplo, const int64_t *n, const int64_t *nrhs, const R *d, const T *e, T *b, const int64_t *ldb)

ZELK_EXPORT void zelk_lapack_ps_avx2_sptts2 ZELK_PTTS2_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dptts2 ZELK_PTTS2_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cptts2 ZELK_COMPLEX_PTTS2_ARGS(float, zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zptts2 ZELK_COMPLEX_PTTS2_ARGS(double, zelk_complex_double);

ZELK_END

#endif
