/* Rotations and short reflectors on the rows of a matrix and on vectors. Every argument is passed by address, integers
 * have 64 bits. Cosines are real. No call changes the others' lanes: elements are independent.
 */
#ifndef ZELK_AVX2_LAPACK_ROTATIONS_H
#define ZELK_AVX2_LAPACK_ROTATIONS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* m - 1 rotations of pairs of rows of a matrix with m rows and n columns, one after another: (x, y) becomes
 * (c·x + s·y, c·y - s·x). Rotation k pairs rows k and k + 1 (v), 1 and k + 1 (t), or k and m (b); they come forward (f)
 * or backward (b). */
#define ZELK_LASR_ARGS(R, T) (const int64_t *m, const int64_t *n, const R *c, const R *s, T *a, const int64_t *lda)

/* Element i of x and y: (x, y) becomes (c·x + s·y, c·y - conj(s)·x). Element 0 lies at the address in any case. */
#define ZELK_LARTV_ARGS(R, T)                                                                                          \
  (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy, const R *c, const T *s, const int64_t *incc)

/* h = tau·(x + v·y + w·z) for every element; x loses h, y conj(v)·h and z conj(w)·h. The vectors have no gaps: the
 * increments aren't read. */
#define ZELK_ROT2_ARGS(T)                                                                                              \
  (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy, const T *tau, const T *v)
#define ZELK_ROT3_ARGS(T)                                                                                              \
  (const int64_t *n, T *x, const int64_t *incx, T *y, const int64_t *incy, T *z, const int64_t *incz, const T *tau,    \
   const T *v, const T *w)

#define ZELK_ROTATIONS(R, T, t)                                                                                        \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_lvf ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_lvb ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_ltf ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_ltb ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_lbf ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lasr_lbb ZELK_LASR_ARGS(R, T);                                             \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##lartv ZELK_LARTV_ARGS(R, T);                                               \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##rot2 ZELK_ROT2_ARGS(T);                                                    \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##rot3 ZELK_ROT3_ARGS(T);
ZELK_ROTATIONS(float, float, s)
ZELK_ROTATIONS(double, double, d)
ZELK_ROTATIONS(float, zelk_complex_float, c)
ZELK_ROTATIONS(double, zelk_complex_double, z)

ZELK_END

#endif
