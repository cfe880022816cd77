/* Small dense systems: factors of symmetric matrices, and L·U with complete pivoting.
 *
 * Matrices are stored by columns. Every argument is passed by address, integers have 64 bits. `ipiv` counts rows
 * from 1. All sizes work; the names tell what they are made for. Nothing is allocated.
 */
#ifndef ZELK_AVX2_LAPACK_H
#define ZELK_AVX2_LAPACK_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* A = U'·U or L·L' in place for a symmetric or Hermitian positive definite matrix of order n, of which one triangle is
 * read and written. Imaginary parts of its diagonal don't count. A pivot that isn't greater than 0 ends the call: info
 * is its number, from 1, and the diagonal holds what was left of it. The rest of its row (U) or column (L) is as it
 * was; the two forms below leave it reduced by the pivots before.
 *
 * `small` takes the triangle from uplo (U in either case, else lower) and sets info to 0 first. The others know their
 * triangle and write info only on failure. zpotrf_l_small has reduced the later columns, too, from order 40 on. */
#define ZELK_POTRF_ARGS(T) (const char *uplo, const int64_t *n, T *a, const int64_t *lda, int64_t *info)

#define ZELK_POTRF(T, t)                                                                                               \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##potrf_small ZELK_POTRF_ARGS(T);                                            \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##potrf_l_small ZELK_POTRF_ARGS(T);                                          \
  ZELK_EXPORT void zelk_lapack_ps_avx2_##t##potrf_u_small ZELK_POTRF_ARGS(T);
ZELK_POTRF(float, s)
ZELK_POTRF(double, d)
ZELK_POTRF(zelk_complex_float, c)
ZELK_POTRF(zelk_complex_double, z)

/* A = L·D·L' or U·D·U' in place for a symmetric matrix, with blocks of order 1 and 2 in D. uplo isn't read. For a block
 * of order 1, ipiv names the row and column that was exchanged with its own. For one of order 2 both entries hold the
 * negative number of what was exchanged with its second (L) or first (U) row and column. A column of zeros puts its
 * number, from 1, into info while that holds 0: set it to 0 before. */
#define ZELK_SYTRF_ARGS(T) (const char *uplo, const int64_t *n, T *a, const int64_t *lda, int64_t *ipiv, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_ssytrf_l_small ZELK_SYTRF_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_ssytrf_u_small ZELK_SYTRF_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dsytrf_l_small ZELK_SYTRF_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_dsytrf_u_small ZELK_SYTRF_ARGS(double);

/* A = P·L·U·Q in place for a square matrix: the largest element of all that is left becomes the pivot, the last one
 * among equals. Row i was exchanged with row ipiv[i - 1], column j with column jpiv[j - 1]. Pivots that are too small
 * are replaced, so that no solve overflows; info is the number of the last one, else 0. */
#define ZELK_GETC2_ARGS(T) (const int64_t *n, T *a, const int64_t *lda, int64_t *ipiv, int64_t *jpiv, int64_t *info)

ZELK_EXPORT void zelk_lapack_ps_avx2_sgetc2 ZELK_GETC2_ARGS(float);
ZELK_EXPORT void zelk_lapack_ps_avx2_dgetc2 ZELK_GETC2_ARGS(double);
ZELK_EXPORT void zelk_lapack_ps_avx2_cgetc2 ZELK_GETC2_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_ps_avx2_zgetc2 ZELK_GETC2_ARGS(zelk_complex_double);

ZELK_END

#endif
