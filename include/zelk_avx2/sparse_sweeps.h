/* Sweeps of triangular solves over matrices in slices of 8 rows. Names, widths and element types are as in sparse.h.
 *
 * A call solves a range of slices, one after the other: forwards for lower triangles, backwards for upper ones.
 * Whatever its rows need from others must be final in `x`, the whole solution. When `solution` is the range's own place
 * in x, later slices find the earlier ones there. rhs may be the same array, too. No value is conjugated, and nothing
 * is checked. All indices count from 0.
 *
 * Entries whose column lies outside their slice stand in steps: one entry of each of the 8 rows, then the next one of
 * each. Rows that have fewer are filled up with zeros, whose columns must name finite elements of x.
 *
 * For entries within the slice there are 8 masks: bit r of mask k is set when row r has one in the slice's column k.
 * `kinds` tells how their values are stored:
 *   0          there are none;
 *   d, 1 to 8  8 values, that of row r's only entry at r. It lies at least d columns from the diagonal, so that d rows
 *              can be solved at once;
 *   negative   8 columns of 8 values.
 * What no mask names isn't used.
 *
 * Diagonals come as their reciprocals. Every array but x begins at the first slice that is solved. Backward sweeps have
 * the last slice first in the arrays of steps, kinds and values; those over rows, and the masks, lie in the order of
 * the rows, and the pointers lead to the last slice.
 *
 * `tail_rows` is the number of rows of the last slice, or 0 when it's full. Arrays over rows end with the last row. */
#ifndef ZELK_AVX2_SPARSE_SWEEPS_H
#define ZELK_AVX2_SPARSE_SWEEPS_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- forward ----
 *
 * Slice i owns slice_start[i + 1] - slice_start[i] steps, of which the first steps[i] count.
 *   ker_u  the diagonal is 1;
 *   ker_n  it isn't;
 *   ker0   also stores `reduced`: rhs without the entries' share, before the division by the diagonal;
 *   ker1   also solves for rhs - sums, and clears `sums`. They don't show in `reduced`.
 * The high_opt kernels take full slices of kind 1 that own steps[i] + 1 steps, and read neither tail_rows nor
 * slice_start nor kinds. */
#define ZELK_SPARSE_FORWARD(I, T)                                                                                      \
  const void *, I slices, I tail_rows, const I *col_indx, const T *values, const I *slice_start, const I *steps,       \
      const I *masks, const void *, const I *kinds, const T *inner_values, const T *rhs, const T *x, T *solution
#define ZELK_SPARSE_FORWARD_U(I, H, T) (ZELK_SPARSE_FORWARD(I, T))
#define ZELK_SPARSE_FORWARD_N(I, H, T) (ZELK_SPARSE_FORWARD(I, T), const T *inv_diag)
#define ZELK_SPARSE_FORWARD_0(I, H, T) (ZELK_SPARSE_FORWARD(I, T), T * reduced, const T *inv_diag)
#define ZELK_SPARSE_FORWARD_1(I, H, T) (ZELK_SPARSE_FORWARD(I, T), T * reduced, T * sums, const T *inv_diag)

ZELK_SPARSE_EACH(void, sv_fwd_ker_u, ZELK_SPARSE_FORWARD_U)
ZELK_SPARSE_EACH(void, sv_fwd_ker_n, ZELK_SPARSE_FORWARD_N)
ZELK_SPARSE_EACH(void, sv_fwd_ker0, ZELK_SPARSE_FORWARD_0)
ZELK_SPARSE_EACH(void, sv_fwd_ker1, ZELK_SPARSE_FORWARD_1)
ZELK_SPARSE_EACH(void, sv_fwd_ker_n_high_opt, ZELK_SPARSE_FORWARD_N)
ZELK_SPARSE_EACH(void, sv_fwd_ker0_high_opt, ZELK_SPARSE_FORWARD_0)
ZELK_SPARSE_EACH(void, sv_fwd_ker1_high_opt, ZELK_SPARSE_FORWARD_1)

/* ---- backward ----
 *
 * The i-th slice that is solved owns slice_start[i + 1] - slice_start[i] steps, and all of them count, for all 8 rows
 * even when the slice has fewer.
 *   ker0_u  the diagonal is 1;
 *   ker0    it isn't;
 *   ker1    also stores `sums`: the entries' share, which is subtracted from rhs.
 * The high_opt kernels take full slices of kind 1 and read neither tail_rows nor kinds. */
#define ZELK_SPARSE_BACKWARD(I, T)                                                                                     \
  const void *, I slices, I tail_rows, const I *col_indx, const T *values, const I *slice_start, const I *masks,       \
      const void *, const I *kinds, const T *inner_values, const T *rhs, const T *x, T *solution
#define ZELK_SPARSE_BACKWARD_U(I, H, T) (ZELK_SPARSE_BACKWARD(I, T))
#define ZELK_SPARSE_BACKWARD_0(I, H, T) (ZELK_SPARSE_BACKWARD(I, T), const T *inv_diag)
#define ZELK_SPARSE_BACKWARD_1(I, H, T) (ZELK_SPARSE_BACKWARD(I, T), T * sums, const T *inv_diag)

ZELK_SPARSE_EACH(void, sv_bwd_ker0_u, ZELK_SPARSE_BACKWARD_U)
ZELK_SPARSE_EACH(void, sv_bwd_ker0, ZELK_SPARSE_BACKWARD_0)
ZELK_SPARSE_EACH(void, sv_bwd_ker1, ZELK_SPARSE_BACKWARD_1)
ZELK_SPARSE_EACH(void, sv_bwd_ker0_high_opt, ZELK_SPARSE_BACKWARD_0)
ZELK_SPARSE_EACH(void, sv_bwd_ker1_high_opt, ZELK_SPARSE_BACKWARD_1)

/* ---- the whole matrix in one call ----
 *
 * All slices are full and of kind 1. The values within a slice are a step of their own, whose columns aren't read:
 * forwards behind the others, backwards before them. The i-th slice that is solved has steps[i + 1] others forwards,
 * and slice_start[i + 1] - slice_start[i] - steps[i + 1] backwards. x begins at row 0 in both. */
#define ZELK_SPARSE_SWEEP(I, H, T)                                                                                     \
  (I slices, const I *masks, const I *steps, const I *slice_start, const I *col_indx, const T *values, const T *rhs,   \
   T *x, const T *inv_diag)
ZELK_SPARSE_EACH(void, sv_esb_fwd_ker_n_1thr, ZELK_SPARSE_SWEEP)
ZELK_SPARSE_EACH(void, sv_esb_bwd_ker0_1thr, ZELK_SPARSE_SWEEP)

ZELK_END

#endif
