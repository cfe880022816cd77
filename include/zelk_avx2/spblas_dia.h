/* Classic sparse kernels: matrices stored by diagonals (DIA).
 *
 * Names and widths are those of spblas.h, with base 1 and layout f. `val` holds the ndiag diagonals in columns, lval
 * elements apart. Element i of a column lies in row i of the matrix, and idiag has the distance of its column from its
 * row: 0 for the main diagonal, more above it, less below it. Elements outside the matrix are never read.
 */
#ifndef ZELK_AVX2_SPBLAS_DIA_H
#define ZELK_AVX2_SPBLAS_DIA_H

#include "zelk_avx2/spblas.h"

ZELK_BEGIN

/* Where the strict triangle and the main diagonal stand among distances in ascending order: what the triangular solves
 * take. Positions count from 1. `l` looks for the lower triangle, `u` for the upper one; `n` wants a stored main
 * diagonal, and status is -1 if there is none; with `u` status is 0 always.
 *   lower  tri_first 1, tri_last, outer 1, main_pos
 *   upper  tri_first, tri_last ndiag, main_pos, outer ndiag
 * main_pos is where the main diagonal stands or would stand. A lower triangle without diagonals ends at 0. An upper one
 * then begins where it ends, at the last diagonal that is stored, or, in uu with 32-bit integers, one behind it. */
#define ZELK_DIA_FIND_LOWER_ARGS(I)                                                                                    \
  (const I *idiag, const I *ndiag, I *tri_first, I *tri_last, I *outer, I *main_pos, I *status)
#define ZELK_DIA_FIND_UPPER_ARGS(I)                                                                                    \
  (const I *idiag, const I *ndiag, I *tri_first, I *tri_last, I *main_pos, I *outer, I *status)

ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_ln ZELK_DIA_FIND_LOWER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_lu ZELK_DIA_FIND_LOWER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_un ZELK_DIA_FIND_UPPER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_lp64_avx2_find_diag_par_uu ZELK_DIA_FIND_UPPER_ARGS(int32_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_ln ZELK_DIA_FIND_LOWER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_lu ZELK_DIA_FIND_LOWER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_un ZELK_DIA_FIND_UPPER_ARGS(int64_t);
ZELK_EXPORT void zelk_spblas_avx2_find_diag_par_uu ZELK_DIA_FIND_UPPER_ARGS(int64_t);

ZELK_END

#endif
