// Rows of the upper triangle of A·B·R and of A·R, counted and filled.
#include "sparse/products/upper_rows.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// The columns of the segment that row i hasn't met. Their marks are row numbers, which need no reset.
static index_t count_segment(index_t i, const based_rows &r, segment s, index_t *marker) {
  // Marks must start below the first row's number, and rows go upwards. At row 4 a column marked 2
  // counts and becomes 4; met again, 4 < 4 fails, so a repeated column counts once.
  index_t count = 0;
  for (index_t q = s.begin; q < s.end; ++q) {
    index_t &marked = marker[r.col(q)];
    count += marked < i;
    marked = i;
  }
  return count;
}

// ---- A·B·R ----

static void count_sypr(index_t *marker, index_t *mid_cols, index_t *skip, index_t row_begin, index_t row_end,
                       const based_rows &a, const based_rows &b, const based_rows &r, index_t *counts,
                       int64_t *products) {
  // Two passes per row share one marker: the first gathers the distinct columns of row i of A·B in
  // mid_cols, the second counts the columns of C that the matching rows of R bring in. Counts and
  // products are added to, not set, so what they hold beforehand stays in the totals.
  for (index_t i = row_begin; i < row_end; ++i) {
    index_t n = 0;
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      const index_t k = a.col(p);
      for (index_t q = b.begin(k); q < b.end(k); ++q) {
        const index_t j = b.col(q);
        if (marker[j] >= i) continue;
        marker[j] = i;
        mid_cols[n++] = j;
      }
      // Products are counted before columns are merged: an entry of B is one product even if it
      // brings no new column.
      if (b.begin(k) < b.end(k)) products[i + 1] += b.end(k) - b.begin(k);
    }
    // The second pass takes a column for new if its mark is below i, so those marked i by the
    // first would be missed in C. -2 lies under any row number, and going through mid_cols resets
    // just what was marked.
    for (index_t t = 0; t < n; ++t) marker[mid_cols[t]] = -2;
    for (index_t t = 0; t < n; ++t) {
      // mid_cols[t] names a row of R. from_diagonal also gets i, and the part of the row that it
      // gives is all that enters, which keeps the count to the upper triangle.
      const segment s = from_diagonal(r, mid_cols[t], i, skip);
      counts[i + 1] += count_segment(i, r, s, marker);
      products[i + 1] += s.end - s.begin;
    }
  }
}

// ---- A·R, where R has the structure of Aᵀ ----

static void count_syrk(index_t *marker, index_t *skip, index_t row_begin, index_t row_end, const based_rows &a,
                       const based_rows &r, index_t *counts, int64_t *products) {
  // A·R needs no middle row: A's entries lead straight to rows of R, so one pass is enough and no
  // marks have to be taken back.
  for (index_t i = row_begin; i < row_end; ++i) {
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      // Unlike from_diagonal, next_segment isn't told i, so its progress through a row of R has to
      // lie in skip. Keep to one call per entry of A, with the rows in order.
      const segment s = next_segment(r, a.col(p), skip);
      counts[i + 1] += count_segment(i, r, s, marker);
      // Segments of 3 and 2 entries make 5 products, even if they share a column and add 4 to the
      // count.
      products[i + 1] += s.end - s.begin;
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Pasted from a prefix, so the kernels' parameters must keep names such as a_base and a_rows_end,
// and likewise for b and r.
#define ROWS(x)                                                                                                        \
  { x##_base, x##_col_indx, x##_rows_start, x##_rows_end }

// The two sets of entries form a chain: a_values times b_values goes to mid_values, which is then
// the left factor for r_values, with c_values as the target. r_values go in as they come, so any
// conjugation must already be in them.
#define SYPR(letter, T, name, what)                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_##name) ZELK_SPARSE_SYPR_FILL(index_t, , T) {                           \
    (void)reserved;                                                                                                    \
    fill_sypr<zelk::fill::what>(marker, mid_cols, r_skip, row_begin, row_end, ROWS(a), ROWS(b), ROWS(r),               \
                                number_entries<T>{a_values, b_values, mid_values},                                     \
                                number_entries<T>{mid_values, r_values, c_values}, {c_base, c_col_indx, c_row_ptr});   \
  }

// T matters to the counts and to the pattern through their signatures alone, as they discard the
// values. A·B·R can be filled in steps, pattern first and values later, or at once; A·R has a
// single fill.
#define KERNELS(letter, T)                                                                                             \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_struct) ZELK_SPARSE_SYPR_COUNT(index_t, , T) {                      \
    (void)a_values, (void)b_values, (void)r_values;                                                                    \
    count_sypr(marker, mid_cols, r_skip, row_begin, row_end, ROWS(a), ROWS(b), ROWS(r), counts, products);             \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_pattern) ZELK_SPARSE_SYPR_FILL(index_t, , T) {                      \
    (void)a_values, (void)b_values, (void)r_values, (void)mid_values, (void)c_values, (void)reserved;                  \
    fill_sypr<zelk::fill::pattern>(marker, mid_cols, r_skip, row_begin, row_end, ROWS(a), ROWS(b), ROWS(r),            \
                                   no_entries{}, no_entries{}, {c_base, c_col_indx, c_row_ptr});                       \
  }                                                                                                                    \
  SYPR(letter, T, row_values, values)                                                                                  \
  SYPR(letter, T, row, both)                                                                                           \
  void ZELK_SPARSE(letter##_csr__g_n_syrk_notr_struct) ZELK_SPARSE_SYRK_COUNT(index_t, , T) {                          \
    (void)a_values, (void)r_values;                                                                                    \
    count_syrk(marker, r_skip, row_begin, row_end, ROWS(a), ROWS(r), counts, products);                                \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_syrk_notr_row) ZELK_SPARSE_SYRK_FILL(index_t, , T) {                              \
    fill_syrk(marker, r_skip, row_begin, row_end, ROWS(a), ROWS(r), number_entries<T>{a_values, r_values, c_values},   \
              {c_base, c_col_indx, c_row_ptr});                                                                        \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
