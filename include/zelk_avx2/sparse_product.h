/* Row kernels of products and sums of sparse matrices: C := A·B with a sparse or a dense result, the symmetric products
 * A·B·R and A·Aᵀ, and C := alpha·A + B. One call works some rows of C; calls for different rows may run at the same
 * time, each with work arrays of its own. The core library's drivers count the entries of every row first, lay out C,
 * and then fill it.
 *
 * Nothing is validated, allocated or sorted, and no value is conjugated unless it is said. The columns of a row of C
 * come in the order in which the products first meet them. Names, widths and element types are as in sparse.h; `struct`
 * and `pattern` kernels read no values and are the same for all types.
 */
#ifndef ZELK_AVX2_SPARSE_PRODUCT_H
#define ZELK_AVX2_SPARSE_PRODUCT_H

#include "zelk_avx2/sparse.h"

ZELK_BEGIN

/* ---- C := A·B ----
 *
 * Every index is used as it is stored: whoever has matrices that count from 1 passes arrays displaced by one element.
 * `marker` has an element for every column of B. Filled with -1 once, it serves counts over increasing rows and then
 * any other kernel. */

/* counts[i + 1] := the number of entries of row i of C. */
#define ZELK_SPARSE_SPMM_COUNT(I, H, T)                                                                                \
  (I row_begin, I row_end, I * marker, const I *a_rows_start, const I *a_rows_end, const T *a_values,                  \
   const I *a_col_indx, const I *b_rows_start, const I *b_rows_end, const I *b_col_indx, I *counts)
ZELK_SPARSE_EACH(void, csr__g_n_spmm_notr_row_struct, ZELK_SPARSE_SPMM_COUNT)

/* Fills the rows that c_row_ptr lays out: columns (pattern), values for columns that are there (values), or both.
 * The columns written have c_base in place of b_base. `branch_free` chooses between two loops; for real types it also
 * fuses products into their sums. */
#define ZELK_SPARSE_SPMM_FILL(I, H, T)                                                                                 \
  (int64_t reserved, I branch_free, I row_begin, I row_end, I * marker, const I *a_rows_start, const I *a_rows_end,    \
   const T *a_values, const I *a_col_indx, const I *b_rows_start, const I *b_rows_end, const I *b_col_indx,            \
   const T *b_values, I b_base, I c_base, const I *c_row_ptr, T *c_values, I *c_col_indx)
ZELK_SPARSE_EACH(void, csr__g_n_spmm_notr_row_pattern, ZELK_SPARSE_SPMM_FILL)
ZELK_SPARSE_EACH(void, csr__g_n_spmm_notr_row_values, ZELK_SPARSE_SPMM_FILL)
ZELK_SPARSE_EACH(void, csr__g_n_spmm_notr_row, ZELK_SPARSE_SPMM_FILL)

/* ---- the upper triangle, diagonal included, of A·B·R and of A·R ----
 *
 * A matrix is passed as a group of five, its rows at the positions rows_start[i] to rows_end[i] - 1, everything counted
 * from `base`. The rows of R are sorted by column. `marker` has an element for every column of B and of C: all below
 * row_begin before a count, all negative before anything else. Counts add to counts[i + 1] the entries of row i of C,
 * and to products[i + 1] the products that it takes. */
#define ZELK_SPARSE_GROUP(I, T, x)                                                                                     \
  I x##_base, const T *x##_values, const I *x##_col_indx, const I *x##_rows_start, const I *x##_rows_end

/* A·B·R. `mid_cols` and `mid_values` take a row of A·B. r_skip has an element for every row of R, zero before the first
 * row of a pass. */
#define ZELK_SPARSE_SYPR_COUNT(I, H, T)                                                                                \
  (I * marker, I * mid_cols, I * r_skip, I row_begin, I row_end, ZELK_SPARSE_GROUP(I, T, a),                           \
   ZELK_SPARSE_GROUP(I, T, b), ZELK_SPARSE_GROUP(I, T, r), I * counts, int64_t * products)
#define ZELK_SPARSE_SYPR_FILL(I, H, T)                                                                                 \
  (I * marker, I * mid_cols, T * mid_values, I * r_skip, I row_begin, I row_end, int64_t reserved,                     \
   ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, b), ZELK_SPARSE_GROUP(I, T, r), I c_base, T * c_values,         \
   I * c_col_indx, const I *c_row_ptr)
ZELK_SPARSE_EACH(void, csr__g_n_sypr_notr_row_struct, ZELK_SPARSE_SYPR_COUNT)
ZELK_SPARSE_EACH(void, csr__g_n_sypr_notr_row_pattern, ZELK_SPARSE_SYPR_FILL)
ZELK_SPARSE_EACH(void, csr__g_n_sypr_notr_row_values, ZELK_SPARSE_SYPR_FILL)
ZELK_SPARSE_EACH(void, csr__g_n_sypr_notr_row, ZELK_SPARSE_SYPR_FILL)

/* A·R, R having the structure of Aᵀ. r_skip[k] is the number of entries in row k of R that belong to rows of A before
 * row_begin; a call leaves it ready for row_end. */
#define ZELK_SPARSE_SYRK_COUNT(I, H, T)                                                                                \
  (I * marker, I * r_skip, I row_begin, I row_end, ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, r), I * counts, \
   int64_t * products)
#define ZELK_SPARSE_SYRK_FILL(I, H, T)                                                                                 \
  (I * marker, I * r_skip, I row_begin, I row_end, ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, r), I c_base,   \
   T * c_values, I * c_col_indx, const I *c_row_ptr)
ZELK_SPARSE_EACH(void, csr__g_n_syrk_notr_struct, ZELK_SPARSE_SYRK_COUNT)
ZELK_SPARSE_EACH(void, csr__g_n_syrk_notr_row, ZELK_SPARSE_SYRK_FILL)

/* ---- one row of a dense C := alpha·A·B + beta·C ----
 *
 * `nnz` entries of a row of A, and B as above, indices used as they are stored. The kernels with alf in their name
 * multiply the row of A by alpha. They return 0. */

/* C by columns: column j is c[j * ldc]. Only adds. */
#define ZELK_SPARSE_SPMMD_F(I, H, T)                                                                                   \
  (I nnz, const I *a_col_indx, const T *a_values, const T *b_values, const I *b_rows_start, const I *b_rows_end,       \
   const I *b_col_indx, T *c, I ldc)
#define ZELK_SPARSE_SPMMD_ALF_F(I, H, T)                                                                               \
  (I nnz, const I *a_col_indx, const T *a_values, const T *b_values, const I *b_rows_start, const I *b_rows_end,       \
   const I *b_col_indx, T *c, I ldc, T alpha)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_spmmd_f_ker, ZELK_SPARSE_SPMMD_F)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_spmmd_alf_f_ker, ZELK_SPARSE_SPMMD_ALF_F)

/* C by rows: column j is c[j]. First multiplies the `ncols` elements from c[first_col] on by beta, 0 without reading
 * them. */
#define ZELK_SPARSE_SPMMD_C(I, H, T)                                                                                   \
  (I nnz, const I *a_col_indx, const T *a_values, I ncols, I first_col, const T *b_values, const I *b_rows_start,      \
   const I *b_rows_end, const I *b_col_indx, T *c, T beta)
#define ZELK_SPARSE_SPMMD_ALF_C(I, H, T)                                                                               \
  (I nnz, const I *a_col_indx, const T *a_values, I ncols, I first_col, const T *b_values, const I *b_rows_start,      \
   const I *b_rows_end, const I *b_col_indx, T *c, T beta, T alpha)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_spmmd_c_ker, ZELK_SPARSE_SPMMD_C)
ZELK_SPARSE_EACH(int64_t, csr_ng_n_spmmd_alf_c_ker, ZELK_SPARSE_SPMMD_ALF_C)

/* ---- the upper triangle of a dense n x n matrix C, from row_begin to row_end - 1 ----
 *
 * B and C are stored by rows (c) or by columns (f). Only the last kernels touch C's lower triangle. */

/* C := alpha·A·B·Aᴴ + beta·C. B is Hermitian, or symmetric for real types; its upper triangle is read. `work` has an
 * element for each of its b_order rows. C isn't read when beta is 0. */
#define ZELK_SPARSE_SYPRD(I, H, T)                                                                                     \
  (I row_begin, I row_end, I n, I b_order, ZELK_SPARSE_GROUP(I, T, a), const T *b, I ldb, T alpha, T beta, T *c,       \
   I ldc, T *work)
ZELK_SPARSE_EACH(void, csr__g_n_syprd_c_ker, ZELK_SPARSE_SYPRD)
ZELK_SPARSE_EACH(void, csr__g_n_syprd_f_ker, ZELK_SPARSE_SYPRD)

/* C := alpha·A·R + beta·C, with R and r_skip as for sparse results. Without alf in the name, alpha is 1. C is
 * multiplied by beta even when that is 0. */
#define ZELK_SPARSE_SYRKD(I, H, T)                                                                                     \
  (I row_begin, I row_end, I n, ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, r), I * r_skip, T beta, T * c,     \
   I ldc)
#define ZELK_SPARSE_SYRKD_ALF(I, H, T)                                                                                 \
  (I row_begin, I row_end, I n, ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, r), I * r_skip, T alpha, T beta,   \
   T * c, I ldc)
ZELK_SPARSE_EACH(void, csr__g_n_syrkd_c_ker, ZELK_SPARSE_SYRKD)
ZELK_SPARSE_EACH(void, csr__g_n_syrkd_f_ker, ZELK_SPARSE_SYRKD)
ZELK_SPARSE_EACH(void, csr__g_n_syrkd_alf_c_ker, ZELK_SPARSE_SYRKD_ALF)
ZELK_SPARSE_EACH(void, csr__g_n_syrkd_alf_f_ker, ZELK_SPARSE_SYRKD_ALF)

/* C := alpha·Aᴴ·A + beta·C, where these are rows of A. Every call multiplies the whole triangle by beta, or clears it
 * when that is 0. The product is added to the lower triangle, too, which keeps its old elements. */
#define ZELK_SPARSE_OUTER(I, H, T) (I row_begin, I row_end, I n, ZELK_SPARSE_GROUP(I, T, a), T beta, T * c, I ldc)
#define ZELK_SPARSE_OUTER_ALF(I, H, T)                                                                                 \
  (I row_begin, I row_end, I n, ZELK_SPARSE_GROUP(I, T, a), T alpha, T beta, T * c, I ldc)
ZELK_SPARSE_EACH(void, csr__g_t_syrkd_c_ker, ZELK_SPARSE_OUTER)
ZELK_SPARSE_EACH(void, csr__g_t_syrkd_f_ker, ZELK_SPARSE_OUTER)
ZELK_SPARSE_EACH(void, csr__g_t_syrkd_alf_c_ker, ZELK_SPARSE_OUTER_ALF)
ZELK_SPARSE_EACH(void, csr__g_t_syrkd_alf_f_ker, ZELK_SPARSE_OUTER_ALF)

/* ---- the same products of block matrices ----
 *
 * An entry is a square block of block_size² elements, and every index counts blocks. Letters tell how blocks are
 * stored: r by rows, c by columns. The structure is counted and filled by the CSR kernels. */

/* A·B; the letters are those of A, B and C. `marker` goes by the columns as C has them: a displaced one has c_base in
 * place of b_base. The first two arguments aren't read. */
#define ZELK_SPARSE_BLOCK_SPMM(I, H, T)                                                                                \
  (int64_t reserved, I mode, I row_begin, I row_end, I * marker, const I *a_rows_start, const I *a_rows_end,           \
   const T *a_values, const I *a_col_indx, const I *b_rows_start, const I *b_rows_end, const I *b_col_indx,            \
   const T *b_values, I b_base, I c_base, const I *c_row_ptr, T *c_values, I *c_col_indx, I block_size)
#define ZELK_SPARSE_BLOCK_SPMM_EACH(letters)                                                                           \
  ZELK_SPARSE_EACH(void, bsr__g_n_spmm_notr_row_##letters, ZELK_SPARSE_BLOCK_SPMM)                                     \
  ZELK_SPARSE_EACH(void, bsr__g_n_spmm_notr_row_##letters##_values, ZELK_SPARSE_BLOCK_SPMM)
ZELK_SPARSE_BLOCK_SPMM_EACH(ccc)
ZELK_SPARSE_BLOCK_SPMM_EACH(crr)
ZELK_SPARSE_BLOCK_SPMM_EACH(rcr)
ZELK_SPARSE_BLOCK_SPMM_EACH(rrr)

/* The upper block triangle of A·B·R; the letters are those of A and R, and of B and C. `mid_values` takes a row of
 * blocks, whose order is the kernel's own. */
#define ZELK_SPARSE_BLOCK_SYPR(I, H, T)                                                                                \
  (I * marker, I * mid_cols, T * mid_values, I * r_skip, I row_begin, I row_end, ZELK_SPARSE_GROUP(I, T, a),           \
   ZELK_SPARSE_GROUP(I, T, b), ZELK_SPARSE_GROUP(I, T, r), I c_base, T * c_values, I * c_col_indx, const I *c_row_ptr, \
   I block_size)
#define ZELK_SPARSE_BLOCK_SYPR_EACH(letters)                                                                           \
  ZELK_SPARSE_EACH(void, bsr__g_n_sypr_notr_##letters, ZELK_SPARSE_BLOCK_SYPR)                                         \
  ZELK_SPARSE_EACH(void, bsr__g_n_sypr_notr_##letters##_values, ZELK_SPARSE_BLOCK_SYPR)
ZELK_SPARSE_BLOCK_SYPR_EACH(cc)
ZELK_SPARSE_BLOCK_SYPR_EACH(cr)
ZELK_SPARSE_BLOCK_SYPR_EACH(rc)
ZELK_SPARSE_BLOCK_SYPR_EACH(rr)

/* The upper block triangle of A·R; all blocks are stored alike. `marker` has an element for every column of A, too. No
 * row of A has two blocks in one place. */
#define ZELK_SPARSE_BLOCK_SYRK(I, H, T)                                                                                \
  (I * marker, I * r_skip, I row_begin, I row_end, ZELK_SPARSE_GROUP(I, T, a), ZELK_SPARSE_GROUP(I, T, r), I c_base,   \
   T * c_values, I * c_col_indx, const I *c_row_ptr, I block_size)
ZELK_SPARSE_EACH(void, bsr__g_n_syrk_notr_cc, ZELK_SPARSE_BLOCK_SYRK)
ZELK_SPARSE_EACH(void, bsr__g_n_syrk_notr_rr, ZELK_SPARSE_BLOCK_SYRK)

/* One block row of a dense C += alpha·A·B, C by columns and by rows, its lines `ldc` elements apart. By rows, the
 * `ncols` elements of every row from block column first_col on are multiplied by beta first, 0 without reading them.
 * Blocks are stored by columns where col_major isn't 0. Both return 0. */
#define ZELK_SPARSE_BLOCK_SPMMD_F(I, H, T)                                                                             \
  (I nnz, const I *a_col_indx, const T *a_values, const T *b_values, const I *b_rows_start, const I *b_rows_end,       \
   const I *b_col_indx, T *c, I ldc, T alpha, I a_col_major, I b_col_major, I block_size)
#define ZELK_SPARSE_BLOCK_SPMMD_C(I, H, T)                                                                             \
  (I nnz, const I *a_col_indx, const T *a_values, I ncols, I first_col, const T *b_values, const I *b_rows_start,      \
   const I *b_rows_end, const I *b_col_indx, T *c, T beta, T alpha, I a_col_major, I b_col_major, I block_size, I ldc)
ZELK_SPARSE_EACH(int64_t, bsr_ng_n_spmmd_f_ker, ZELK_SPARSE_BLOCK_SPMMD_F)
ZELK_SPARSE_EACH(int64_t, bsr_ng_n_spmmd_c_ker, ZELK_SPARSE_BLOCK_SPMMD_C)

/* ---- one row of C := alpha·A + B ----
 *
 * A row is a number of entries, of which rows_start and rows_end point to the first and the one behind the last; every
 * other array begins at the row's first entry. An entry is a block of block_size² elements, 1 for CSR, stored by
 * columns where col_major is 1, else by rows; all are brought into C's order. Each matrix has an index base of its own.
 * No column is dropped, whatever its values. Reserve as many entries for C as both rows have columns, or their sum. */
#define ZELK_SPARSE_ADD_ROWS(I, T)                                                                                     \
  I block_size, I col_bound, I a_base, I b_base, I c_base, I a_col_major, I b_col_major, I c_col_major,                \
      const I *a_rows_start, const I *a_rows_end, const I *a_col_indx, const T *a_values, const I *b_rows_start,       \
      const I *b_rows_end, const I *b_col_indx, const T *b_values, I *c_col_indx, T *c_values, T alpha
/* For sorted rows, and so is C's: alpha·a + b is fused. col_bound is above every column, counted from 0. */
#define ZELK_SPARSE_ADD_SORTED(I, H, T) (ZELK_SPARSE_ADD_ROWS(I, T))
ZELK_SPARSE_EACH(void, add_sorted_ker, ZELK_SPARSE_ADD_SORTED)
/* For rows in any order: C has A's columns, then those that only B has. col_bound isn't read; alpha·a is rounded.
 * `marker` has an element for every column, zero before and after a call. */
#define ZELK_SPARSE_ADD_UNSORTED(I, H, T) (ZELK_SPARSE_ADD_ROWS(I, T), I * marker)
ZELK_SPARSE_EACH(void, add_unsorted_ker, ZELK_SPARSE_ADD_UNSORTED)

ZELK_END

#endif
