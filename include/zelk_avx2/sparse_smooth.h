/* Kernels that smooth: they improve an approximate solution x of A·x = b by a sweep or two over a sparse CSR matrix.
 * The core library calls them.
 *
 * No argument is validated, and no value is conjugated. Names, widths and element types are as in sparse.h.
 */
#ifndef ZELK_AVX2_SPARSE_SMOOTH_H
#define ZELK_AVX2_SPARSE_SMOOTH_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- symmetric Gauss-Seidel ----
 *
 * A = L + D + U has n rows and is symmetric: one triangle stands for both, the lower one if the descriptor's fill says
 * so, else the upper one. Type and diagonal of the descriptor aren't read. Of several entries on the diagonal the last
 * one counts. With x0 = alpha·x a step solves
 *     (L + D)·x1 = b - U·x0    and    (D + U)·x = b - L·x1,
 * and the second kernel also sets y := A·x. With an alpha of 0 the old x isn't read.
 *
 * Returns 2 when there is no work memory and 3 when a row has no entry on its diagonal, with x and y as they were. */
#define ZELK_SPARSE_SYMGS(I, H, T)                                                                                     \
  (I n, I base, const T *values, const I *rows_start, const I *rows_end, const I *col_indx, T alpha, const T *b, T *x, \
   sparse_descr descr)
#define ZELK_SPARSE_SYMGS_MV(I, H, T)                                                                                  \
  (I n, I base, const T *values, const I *rows_start, const I *rows_end, const I *col_indx, T alpha, const T *b, T *x, \
   T *y, sparse_descr descr)
ZELK_SPARSE_EACH(sparse_status, csr__g_n_symgs_def, ZELK_SPARSE_SYMGS)
ZELK_SPARSE_EACH(sparse_status, csr__g_n_symgs_mv_def, ZELK_SPARSE_SYMGS_MV)

/* ---- products for prepared Gauss-Seidel steps ----
 *
 * The matrix as sparse_symgs_data of sparse/handle.h keeps it, `opt`, with the diagonal of `side`. A triangular type
 * makes it y := U·x with an upper fill, y := y + (L + D)·x with a lower one, and nothing with any other; else y := A·x.
 */

/* The rows of a task, which threads may work at the same time. The second kernel adds the sum of x·y over these rows to
 * *dot, but for triangles: its real part, for complex types. */
#define ZELK_SPARSE_SYMGS_TASK(I, H, T)                                                                                \
  (const void *side, const void *opt, sparse_descr descr, const T *x, T *y, I task)
ZELK_SPARSE_EACH(void, mv_symgs_ker, ZELK_SPARSE_SYMGS_TASK)
#define ZELK_SPARSE_SYMGS_TASK_DOT(I, R, T)                                                                            \
  (const void *side, const void *opt, sparse_descr descr, const T *x, T *y, I task, R *dot)
#define ZELK_SPARSE_SYMGS_TASK_DOT_BOTH(letter, R, T)                                                                  \
  ZELK_EXPORT void zelk_sparse_##letter##_dotmv_symgs_ker_i4_avx2 ZELK_SPARSE_SYMGS_TASK_DOT(int32_t, R, T);           \
  ZELK_EXPORT void zelk_sparse_##letter##_dotmv_symgs_ker_i8_avx2 ZELK_SPARSE_SYMGS_TASK_DOT(int64_t, R, T);
ZELK_SPARSE_SYMGS_TASK_DOT_BOTH(s, float, float)
ZELK_SPARSE_SYMGS_TASK_DOT_BOTH(d, double, double)
ZELK_SPARSE_SYMGS_TASK_DOT_BOTH(c, float, zelk_complex_float)
ZELK_SPARSE_SYMGS_TASK_DOT_BOTH(z, double, zelk_complex_double)

/* All rows: a dense block if `opt` has order 8 or 64, else whole slices, at least one. *dot := the sum of x·y, but for
 * triangles. */
#define ZELK_SPARSE_SYMGS_WHOLE(I, H, T) (const void *side, const void *opt, sparse_descr descr, const T *x, T *y)
#define ZELK_SPARSE_SYMGS_WHOLE_DOT(I, H, T)                                                                           \
  (const void *side, const void *opt, sparse_descr descr, const T *x, T *y, T *dot)
ZELK_SPARSE_EACH(void, mv_symgs_ker_1thr, ZELK_SPARSE_SYMGS_WHOLE)
ZELK_SPARSE_EACH(void, dotmv_symgs_ker_1thr, ZELK_SPARSE_SYMGS_WHOLE_DOT)

/* ---- LU smoother ----
 *
 * Two sweeps, forward and then backward, set x[i] := (b[i] - the sum of a·x[j] over all entries of row i) /
 * diagonal[i]. So rows must come without their diagonal. They return 0. */

/* row_end - row_begin rows, whose arrays begin with the first one. Positions and columns count from 0. */
#define ZELK_SPARSE_LU_SMOOTHER(I, H, T)                                                                               \
  (I row_begin, I row_end, const void *, const T *diagonal, const T *values, const I *row_ptr, const I *col_indx,      \
   T *x, const T *b)
ZELK_SPARSE_EACH(sparse_status, csr_lu_smoother_def_ker, ZELK_SPARSE_LU_SMOOTHER)

/* n packed rows, one behind the other. Row i has inner_count[i] entries in the columns i + offset, then outer_count[i]
 * ones in the columns n + offset; 255 at most in all. */
#define ZELK_SPARSE_LU_SMOOTHER_PACKED(I, H, T)                                                                        \
  (I n, const void *, const uint8_t *inner_count, const uint8_t *outer_count, const int16_t *offsets, const T *values, \
   const T *diagonal, T *x, const T *b)
ZELK_SPARSE_EACH(sparse_status, csr_lu_smoother_opt_ker, ZELK_SPARSE_LU_SMOOTHER_PACKED)

/* ---- successive over-relaxation ----
 *
 * A sweep forward over n rows, from alpha·x on: x[i] := (1 - omega)·x[i] + omega·(b[i] - the sum of a·x[j] over the
 * other entries) / a[i,i]. With an alpha of 0 the old x isn't read. They return 0. */

/* With unit_diag every stored element of the diagonal is taken as 1, and none may be missing. Else a row that has none
 * takes that of an earlier row; of several the last one is divided by, and all are subtracted. */
#define ZELK_SPARSE_SOR(I, H, T)                                                                                       \
  (I n, const void *, T alpha, T omega, I unit_diag, I base, const I *rows_start, const I *rows_end,                   \
   const I *col_indx, const T *values, T *x, const T *b)
ZELK_SPARSE_EACH(sparse_status, csr_seq_fw_sor_def, ZELK_SPARSE_SOR)

/* The split form: the first n columns are I + U + Uᵀ, of which the rows of U are stored, counted from 0. The columns
 * behind them have outer_count[i] entries in row i, which lie row after row, in the columns n + offset. Without such
 * columns their arrays aren't read. */

/* b is used up. With an alpha of 0 all ncols elements of x are cleared first; else those behind n stay. */
#define ZELK_SPARSE_SOR_SPLIT(I, H, T)                                                                                 \
  (I n, I ncols, T alpha, T omega, const I *row_ptr, const I *col_indx, const T *values, const uint8_t *outer_count,   \
   const int16_t *offsets, const T *outer_values, T *x, T *b)
ZELK_SPARSE_EACH(sparse_status, csr_seq_sym_u_full_fw_sor, ZELK_SPARSE_SOR_SPLIT)

/* y := alpha·A·x + beta·y */
#define ZELK_SPARSE_MV_SPLIT(I, H, T)                                                                                  \
  (I n, I ncols, T alpha, T beta, const I *row_ptr, const I *col_indx, const T *values, const void *,                  \
   const uint8_t *outer_count, const int16_t *offsets, const T *outer_values, const T *x, T *y)
ZELK_SPARSE_EACH(sparse_status, csr_seq_nt_sym_full_u_mv, ZELK_SPARSE_MV_SPLIT)

ZELK_END

#endif
