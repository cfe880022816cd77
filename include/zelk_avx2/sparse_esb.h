/* Products of a matrix with a vector, y := alpha·A·x + beta·y, in the two layouts that optimized matrices take: slices
 * (ESB) and tiles of diagonals (DIA). Names, widths and element types are as in sparse.h.
 *
 * A call works a range of rows, so that threads share a product; y begins at the first of them, x is the whole vector.
 * No value is conjugated, nothing is checked, and y isn't read when beta is 0. All indices count from 0.
 */
#ifndef ZELK_AVX2_SPARSE_ESB_H
#define ZELK_AVX2_SPARSE_ESB_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- slices ----
 *
 * A slice has `slice_height` rows, 1 to 32, or the number in the kernel's name. Its entries lie column step by column
 * step: one entry of every row, then the next one of every row. Rows that have fewer are filled up with zeros, whose
 * columns must lie inside x. Slices follow each other without gaps, the last one at full height; slice i of the range
 * has slice_end[i] - slice_start[i] entries, and nothing else is read from these two.
 *
 * The range is first_slice to end_slice - 1. Every array but x begins at its first slice. `tail_rows` is 0 if all its
 * slices are full, otherwise the number of rows of the last one. The generic kernels leave that slice out when
 * tail_rows is larger than the height.
 *
 * The SpDOTMV kernels also store the sum of x·y over the range's rows, x being taken at the row's number in the whole
 * matrix and y with its new value. It isn't conjugated. */
#define ZELK_SPARSE_ESB_MATRIX(I, T)                                                                                   \
  I first_slice, I end_slice, I tail_rows, const void *reserved, const T *values, const I *col_indx,                   \
      const I *slice_start, const I *slice_end
#define ZELK_SPARSE_ESB_MV(I, H, T)                                                                                    \
  (I slice_height, ZELK_SPARSE_ESB_MATRIX(I, T), const T *x, T *y, const void *unused, T alpha, T beta)
#define ZELK_SPARSE_ESB_DOTMV(I, H, T)                                                                                 \
  (I slice_height, ZELK_SPARSE_ESB_MATRIX(I, T), const T *x, T *y, T *dot, const void *unused, T alpha, T beta)
#define ZELK_SPARSE_ESB_FIXED_MV(I, H, T)                                                                              \
  (ZELK_SPARSE_ESB_MATRIX(I, T), const T *x, T *y, const void *unused, T alpha, T beta)
#define ZELK_SPARSE_ESB_FIXED_DOTMV(I, H, T)                                                                           \
  (ZELK_SPARSE_ESB_MATRIX(I, T), const T *x, T *y, T *dot, const void *unused, T alpha, T beta)

ZELK_SPARSE_EACH(void, xESB_SpMV, ZELK_SPARSE_ESB_MV)
ZELK_SPARSE_EACH(void, xESB_SpMV_8, ZELK_SPARSE_ESB_FIXED_MV)
ZELK_SPARSE_EACH(void, xESB_SpMV_4, ZELK_SPARSE_ESB_FIXED_MV)
ZELK_SPARSE_EACH(void, ESB_SpDOTMV, ZELK_SPARSE_ESB_DOTMV)
ZELK_SPARSE_EACH(void, ESB_SpDOTMV_8, ZELK_SPARSE_ESB_FIXED_DOTMV)
ZELK_SPARSE_EACH(void, ESB_SpDOTMV_4, ZELK_SPARSE_ESB_FIXED_DOTMV)

/* ---- tiles of diagonals ----
 *
 * A tile has 8 rows. Its entries are parts of diagonals: 8 values, a row each, the first of which stands in column
 * first_col, the next one in the column behind it. Columns outside 0 to cols - 1 take x as zero, and each entry meets
 * at least one inside. A call works `tiles` whole tiles and then, if tail_rows isn't 0, one of so many rows, up to 7.
 * Tile i has tile_start[i + 1] - tile_start[i] entries. Every array but x begins at the first tile. */
#define ZELK_SPARSE_DIA_MV(I, H, T)                                                                                    \
  (I tiles, I tail_rows, I cols, const I *tile_start, const I *first_col, const T *values, T alpha, T beta,            \
   const T *x, T *y)
ZELK_SPARSE_EACH(void, dia_mv_ker, ZELK_SPARSE_DIA_MV)

ZELK_END

#endif
