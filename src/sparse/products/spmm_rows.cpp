// Rows of a sparse product of two sparse matrices: row i of C is the sum of rows of B.
#include "sparse/products/merged_rows.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// A row is marked by a number of its own, below all earlier ones, so that nothing has to be reset. As everywhere here,
// the first row of B is taken whole, without a look at the marker.
static void count_rows(const spmm_rows &rows, index_t *counts) {
  // Rows have to go upwards, and the marks found at the start must lie above -2 - begin, as -1
  // does: a lower one would pass for a column already counted. The marks left behind are negative,
  // as fill_rows expects them.
  for (index_t i = rows.begin; i < rows.end; ++i) {
    const index_t mark = -2 - i;
    index_t count = 0;
    for (index_t p = rows.a_start[i]; p < rows.a_end[i]; ++p) {
      // For row 3 the mark is -5. A column left at -3 by row 1 is greater and counts, one at -5
      // doesn't. For A's first entry the limit drops to -6, so a column that this row of B repeats
      // counts again, just as fill_rows gives it a second slot.
      const index_t k = rows.a_cols[p], seen = p == rows.a_start[i] ? mark - 1 : mark;
      for (index_t q = rows.b_start[k]; q < rows.b_end[k]; ++q) {
        index_t &marked = rows.marker[rows.b_cols[q]];
        count += marked > seen;
        marked = mark;
      }
    }
    // Stored one place on, as c_row_ptr has the end of row i at i + 1.
    counts[i + 1] = count;
  }
}

template <fill what, class Entries> static void fill_by_mode(const spmm_rows &rows, bool branch_free,
                                                             const Entries &entries, index_t shift,
                                                             const index_t *c_row_ptr, index_t *c_col_indx) {
  // Both ways find the same columns in the same order and differ in how products are summed. Empty
  // rows of A need no reset, since they set no marks.
  const auto fill = branch_free ? fill_rows<what, true, false, Entries> : fill_rows<what, false, false, Entries>;
  fill(rows, entries, shift, c_row_ptr, c_col_indx);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define ROWS                                                                                                           \
  { row_begin, row_end, marker, a_rows_start, a_rows_end, a_col_indx, b_rows_start, b_rows_end, b_col_indx }

#define STRUCTURE(letter, T)                                                                                           \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_struct) ZELK_SPARSE_SPMM_COUNT(index_t, , T) {                      \
    (void)a_values;                                                                                                    \
    count_rows(ROWS, counts);                                                                                          \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_pattern) ZELK_SPARSE_SPMM_FILL(index_t, , T) {                      \
    (void)reserved, (void)a_values, (void)b_values, (void)c_values;                                                    \
    fill_by_mode<zelk::fill::pattern>(ROWS, branch_free, no_entries{}, c_base - b_base, c_row_ptr, c_col_indx);        \
  }
// With `values` the columns aren't written, but fill_rows reads them to reset its marks, and
// values go to slots in the order in which columns are met. So c_col_indx must still hold that
// order. The shift turns columns of B into those of C: with b_base 1 and c_base 0, column 5
// becomes 4.
#define VALUES(letter, T, name, what)                                                                                  \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_##name) ZELK_SPARSE_SPMM_FILL(index_t, , T) {                           \
    (void)reserved;                                                                                                    \
    fill_by_mode<zelk::fill::what>(ROWS, branch_free, number_entries<T>{a_values, b_values, c_values},                 \
                                   c_base - b_base, c_row_ptr, c_col_indx);                                            \
  }
#define KERNELS(letter, T)                                                                                             \
  STRUCTURE(letter, T)                                                                                                 \
  VALUES(letter, T, row_values, values)                                                                                \
  VALUES(letter, T, row, both)

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
