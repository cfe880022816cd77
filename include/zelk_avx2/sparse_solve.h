/* Kernels of solves with a sparse triangular or diagonal matrix, which the core library calls.
 *
 * Nothing is validated or allocated. Names, widths and element types are as in sparse.h.
 */
#ifndef ZELK_AVX2_SPARSE_SOLVE_H
#define ZELK_AVX2_SPARSE_SOLVE_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- CSR, row by row ----
 *
 * One call works out one element of the solution and returns 0. The calls come in an order in which every row finds
 * what it needs.
 *
 * diag_pos has a position for each row, counted from 0 whatever the base: that of its diagonal entry. Entries left of
 * the diagonal lie before it, those right of it behind it. If the diagonal isn't stored, which only a unit diagonal
 * allows, it is where the entries right of it begin, or the row's end. x and y may be the same vector. */

/* Row i = row_order[step] of a lower or an upper triangle:
 *     y[i] := (alpha·x[i] - sum of a[i,j]·y[j]) / a[i,i]
 * over the entries left or right of the diagonal, whose y[j] are solved. With unit_diag the divisor is 1. Positions in
 * rows_start and rows_end and indices in col_indx count from `base`. */
#define ZELK_SPARSE_SOLVE_LOWER_ROW(I, H, T)                                                                           \
  (I unit_diag, I step, T alpha, const T *values, const I *col_indx, const I *rows_start, const I *row_order,          \
   const I *diag_pos, const T *x, T *y, I base)
#define ZELK_SPARSE_SOLVE_UPPER_ROW(I, H, T)                                                                           \
  (I unit_diag, I step, T alpha, const T *values, const I *col_indx, const I *rows_end, const I *row_order,            \
   const I *diag_pos, const T *x, T *y, I base)
ZELK_SPARSE_EACH(int64_t, csr_ntl_sv_ker, ZELK_SPARSE_SOLVE_LOWER_ROW)
ZELK_SPARSE_EACH(int64_t, csr_ntu_sv_ker, ZELK_SPARSE_SOLVE_UPPER_ROW)

/* y[row] := alpha·x[row] / a[row,row], or divided by the conjugate. The second one is for complex types: with real
 * ones it does nothing. The places of col_indx and the row pointers aren't read. */
#define ZELK_SPARSE_SOLVE_DIAGONAL_ROW(I, H, T)                                                                        \
  (I unit_diag, I row, T alpha, const T *values, const I *, const I *, const I *diag_pos, const T *x, T *y)
ZELK_SPARSE_EACH(int64_t, csr_ntd_sv_ker, ZELK_SPARSE_SOLVE_DIAGONAL_ROW)
ZELK_SPARSE_EACH(int64_t, csr_ctd_sv_ker, ZELK_SPARSE_SOLVE_DIAGONAL_ROW)

/* ---- dense triangles ----
 *
 * Solves T·y = x for a lower (l) or upper (u) triangle of order 8 or 64, stored as a whole square by columns. Neither
 * its diagonal nor its other triangle is read: `inverse` has the reciprocals of the diagonal, ones for a unit diagonal.
 * x and y may be the same vector. */
#define ZELK_SPARSE_SOLVE_DENSE(I, H, T) (const T *block, const T *x, T *y, const T *inverse)
ZELK_SPARSE_EACH(void, dense_l_sv8x8, ZELK_SPARSE_SOLVE_DENSE)
ZELK_SPARSE_EACH(void, dense_u_sv8x8, ZELK_SPARSE_SOLVE_DENSE)
ZELK_SPARSE_EACH(void, dense_l_sv64x64, ZELK_SPARSE_SOLVE_DENSE)
ZELK_SPARSE_EACH(void, dense_u_sv64x64, ZELK_SPARSE_SOLVE_DENSE)

/* ---- products in slices of 8 rows ----
 *
 * The matrix as solves keep it: a diagonal, and one or two sets of other entries in column steps. A step has a column
 * and a value for each of a slice's rows; rows that have fewer are filled up with zeros, whose columns must name finite
 * elements of x. Slice i has steps[i + 1] - steps[i] of them, right behind those of the slice before. All indices count
 * from 0, and nothing is conjugated.
 *
 * A call works `slices` slices. With a positive tail_rows the last one is partial: it has so many rows, though its
 * steps are whole. No other rows are touched in y, x_rows and diagonal, which begin at the call's first row. x is the
 * whole vector, x_rows the part of it that belongs to these rows. */

/* y := A·x */
#define ZELK_SPARSE_SLICES_FORWARD(I, H, T)                                                                            \
  (const void *, I slices, I tail_rows, const I *col_indx, const T *values, const I *steps, const T *x, T *y)
ZELK_SPARSE_EACH(void, mv_fwd_ker, ZELK_SPARSE_SLICES_FORWARD)

/* y := y + A·x + diagonal·x_rows */
#define ZELK_SPARSE_SLICES_BACKWARD(I, H, T)                                                                           \
  (const void *, I slices, I tail_rows, const I *col_indx, const T *values, const I *steps, const T *x, T *y,          \
   const T *x_rows, const T *diagonal)
ZELK_SPARSE_EACH(void, mv_bwd_ker, ZELK_SPARSE_SLICES_BACKWARD)

/* y := A·x + B·x + diagonal·x_rows */
#define ZELK_SPARSE_SLICES_TWO_SETS(I, T)                                                                              \
  const void *, I slices, I tail_rows, const I *col_indx, const T *values, const I *steps, const I *col_indx2,         \
      const T *values2, const I *steps2, const T *x, T *y, const T *x_rows, const T *diagonal
#define ZELK_SPARSE_SLICES_ALL(I, H, T) (ZELK_SPARSE_SLICES_TWO_SETS(I, T))
ZELK_SPARSE_EACH(void, mv_all_ker, ZELK_SPARSE_SLICES_ALL)

/* The same, and adds the sum of x_rows·y to *dot: its real part, for complex types. */
#define ZELK_SPARSE_SLICES_DOT(I, R, T) (ZELK_SPARSE_SLICES_TWO_SETS(I, T), R * dot)
#define ZELK_SPARSE_SLICES_DOT_BOTH(letter, R, T)                                                                      \
  ZELK_EXPORT void zelk_sparse_##letter##_dotmv_all_ker_i4_avx2 ZELK_SPARSE_SLICES_DOT(int32_t, R, T);                 \
  ZELK_EXPORT void zelk_sparse_##letter##_dotmv_all_ker_i8_avx2 ZELK_SPARSE_SLICES_DOT(int64_t, R, T);
ZELK_SPARSE_SLICES_DOT_BOTH(s, float, float)
ZELK_SPARSE_SLICES_DOT_BOTH(d, double, double)
ZELK_SPARSE_SLICES_DOT_BOTH(c, float, zelk_complex_float)
ZELK_SPARSE_SLICES_DOT_BOTH(z, double, zelk_complex_double)

ZELK_END

#endif
