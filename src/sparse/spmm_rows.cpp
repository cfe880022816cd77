// Rows of a sparse product of two sparse matrices. Row i of C is the sum of rows of B, merged through a marker that
// tells where in the row a column lies.
#include <cstring>

#include "rounding/products.h"
#include "simd/width.h"
#include "sparse/fill.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// Computes a range of rows of C = A * B in two phases that share a marker array indexed by B's
// columns. Counting gives the length of each row; filling then needs offsets made from these
// lengths and writes columns, values or both. In the second phase the marker holds a column's slot
// within the current row, or a negative number if the column hasn't come up yet. Starts, ends and
// columns are used as they come, without subtracting a base.
struct spmm_rows {
  index_t begin, end;
  index_t *marker;
  const index_t *a_start, *a_end, *a_cols, *b_start, *b_end, *b_cols;
};

// A row is marked by a number of its own, below all earlier ones, so that nothing has to be reset. As everywhere here,
// the first row of B is taken whole, without a look at the marker.
static void count_rows(const spmm_rows &rows, index_t *counts) {
  for (index_t i = rows.begin; i < rows.end; ++i) {
    // Row 3 gets mark -5. The first row of B compares with -6, which every marker exceeds, so all
    // its entries count; later ones count only where the marker is above -5. Markers therefore
    // have to start above the first mark, and rows have to come in ascending order. The marks left
    // behind are negative, which fill_rows reads as not seen.
    const index_t mark = -2 - i;
    index_t count = 0;
    for (index_t p = rows.a_start[i]; p < rows.a_end[i]; ++p) {
      const index_t k = rows.a_cols[p], seen = p == rows.a_start[i] ? mark - 1 : mark;
      for (index_t q = rows.b_start[k]; q < rows.b_end[k]; ++q) {
        index_t &marked = rows.marker[rows.b_cols[q]];
        count += marked > seen;
        marked = mark;
      }
    }
    counts[i + 1] = count;
  }
}

template <fill what, class T> static void fill_rows(const spmm_rows &rows, bool branch_free, const T *a_values,
                                                    const T *b_values, index_t shift, const index_t *c_row_ptr,
                                                    T *c_values, index_t *c_col_indx) {
  constexpr bool columns = fills_columns(what), values = fills_values(what);
  for (index_t i = rows.begin; i < rows.end; ++i) {
    const index_t start = c_row_ptr[i], length = c_row_ptr[i + 1] - start;
    index_t *const c_cols = c_col_indx + start;
    // Without values c_values may be null, so no offset is added to it. The columns are needed in
    // every mode, as the marker is reset through them. A fill of values alone expects them in the
    // order of first appearance, since that is how slots are given out.
    T *const c = c_values + (values ? start : 0);
    // The branch-free path adds to a slot even when the column is new, so slots have to start at
    // zero.
    if (values && branch_free && length > 0) std::memset(static_cast<void *>(c), 0, length * sizeof(T));
    index_t p = rows.a_start[i];
    const index_t end = rows.a_end[i];
    if (p >= end) continue;

    // The first row of B fills the row from its start.
    index_t count = 0;
    T a = values ? load<T>(a_values + p) : T{};
    for (index_t q = rows.b_start[rows.a_cols[p]]; q < rows.b_end[rows.a_cols[p]]; ++q, ++count) {
      const index_t col = rows.b_cols[q];
      rows.marker[col] = count;
      if (columns) c_cols[count] = col + shift;
      if (values) c[count] = times(a, load<T>(b_values + q));
    }
    for (++p; p < end; ++p) {
      // The structure is complete as soon as the row is full.
      if (!values && count == length) break;
      if (values) a = load<T>(a_values + p);
      const index_t k = rows.a_cols[p];
      for (index_t q = rows.b_start[k]; q < rows.b_end[k]; ++q) {
        const index_t col = rows.b_cols[q], slot = rows.marker[col];
        if (branch_free) {
          // With 4 columns so far, a new one gets slot 4 and raises the count to 5; one seen at
          // slot 2 goes there and leaves the count at 4.
          const index_t at = slot < 0 ? count : slot;
          count += slot < 0;
          rows.marker[col] = at;
          if (columns) c_cols[at] = col + shift;
          if (values) c[at] = times_plus(a, load<T>(b_values + q), c[at]);
        } else if (slot < 0) {
          rows.marker[col] = count;
          if (columns) c_cols[count] = col + shift;
          if (values) c[count] = times(a, load<T>(b_values + q));
          ++count;
        } else if (values) {
          c[slot] = plus(c[slot], times(a, load<T>(b_values + q)));
        }
        // This leaves only the current row of B; the test at the head of the outer loop then ends
        // the row of C.
        if (!values && count == length) break;
      }
    }
    // Slots of this row would pass for seen columns in the next one. The shift is taken off again
    // to get B's index: with bases 0 and 1, column 4 is stored as 5 and resets marker 4.
    for (index_t at = 0; at < length; ++at) rows.marker[c_cols[at] - shift] = -1;
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Set by position, so the order has to match the fields of spmm_rows.
#define ROWS                                                                                                           \
  { row_begin, row_end, marker, a_rows_start, a_rows_end, a_col_indx, b_rows_start, b_rows_end, b_col_indx }

// The pattern doesn't depend on the element type, so float stands in for all of them and the value
// pointers are null.
#define STRUCTURE(letter, T)                                                                                           \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_struct) ZELK_SPARSE_SPMM_COUNT(index_t, , T) {                      \
    (void)a_values;                                                                                                    \
    count_rows(ROWS, counts);                                                                                          \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_row_pattern) ZELK_SPARSE_SPMM_FILL(index_t, , T) {                      \
    (void)reserved, (void)a_values, (void)b_values, (void)c_values;                                                    \
    fill_rows<zelk::fill::pattern, float>(ROWS, branch_free, nullptr, nullptr, c_base - b_base, c_row_ptr, nullptr,    \
                                          c_col_indx);                                                                 \
  }
#define VALUES(letter, T, name, what)                                                                                  \
  void ZELK_SPARSE(letter##_csr__g_n_spmm_notr_##name) ZELK_SPARSE_SPMM_FILL(index_t, , T) {                           \
    (void)reserved;                                                                                                    \
    fill_rows<zelk::fill::what, T>(ROWS, branch_free, a_values, b_values, c_base - b_base, c_row_ptr, c_values,        \
                                   c_col_indx);                                                                        \
  }
#define KERNELS(letter, T)                                                                                             \
  STRUCTURE(letter, T)                                                                                                 \
  VALUES(letter, T, row_values, values)                                                                                \
  VALUES(letter, T, row, both)

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
