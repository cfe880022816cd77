/* Classic sparse kernels: matrices in caller-owned arrays, one call for one operation.
 *
 * Every function exists for 32-bit and for 64-bit integers, as zelk_spblas_lp64_avx2_NAME and zelk_spblas_avx2_NAME.
 * Every argument is passed by address. Arrays may lie at any address. Nothing is validated.
 *
 * The regular kernels are named by letters: type, storage, base, operation, kind, triangle, diagonal, layout, form.
 *   type       s d c z
 *   storage    csr coo dia bsr
 *   base       0 or 1: the index of the first column (rows are numbered by position)
 *   operation  n the matrix, t its transpose, c its conjugate transpose, s its conjugate
 *   kind       g general, s symmetric, h Hermitian, a skew-symmetric, t triangular, d diagonal
 *   triangle   l lower, u upper: the one that is used, whatever else is stored
 *   diagonal   n stored, u taken as ones, whatever is stored
 *   layout     of dense matrices: c row-major, with base 0, f column-major, with base 1
 *   form       mvout product with a vector, svout solve for a vector, smout solve for many;
 *              _par a share of the work, _seq all of it
 * dcsr0ntlnc__svout_seq solves with the lower triangle and its stored diagonal. A _ stands where a letter says nothing.
 */
#ifndef ZELK_AVX2_SPBLAS_H
#define ZELK_AVX2_SPBLAS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* Declares NAME for both integer widths. ARGS(I, T) is its argument list for integers I and elements T. */
#define ZELK_SPBLAS_BOTH(name, ARGS, T)                                                                                \
  ZELK_EXPORT void zelk_spblas_lp64_avx2_##name ARGS(int32_t, T);                                                      \
  ZELK_EXPORT void zelk_spblas_avx2_##name ARGS(int64_t, T);

/* The members of a kind, from its letters for operation, kind, triangle and diagonal: MEMBER(T, name) for both bases
 * and for single and double. */
#define ZELK_SPBLAS_REAL(MEMBER, storage, letters)                                                                     \
  MEMBER(float, s##storage##0##letters##c)                                                                             \
  MEMBER(float, s##storage##1##letters##f)                                                                             \
  MEMBER(double, d##storage##0##letters##c)                                                                            \
  MEMBER(double, d##storage##1##letters##f)

ZELK_END

#endif
