// Rows of the upper triangle of A·B·R and of A·R. Both add multiples of the rows of R to a row of C, from the diagonal
// on; the columns merge through a marker that holds their position in C.
#include <algorithm>

#include "rounding/products.h"
#include "simd/width.h"
#include "sparse/fill.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// Computes rows row_begin to row_end - 1 of an upper triangular product in CSR form: a counting
// pass adds up the entries and multiplications of each row, and a filling pass writes columns,
// values or both. For A·B·R, a row of A·B is gathered first and each of its entries then scales a
// part of a row of R; A·R scales such parts directly. Rows must be taken in ascending order, since
// `skip` only moves forward through the rows of R. Counting marks columns with row numbers,
// filling with positions, so a marker that has counted needs negative numbers again before a fill.
template <class T> struct based_csr {
  index_t base;
  const T *values;
  const index_t *col_indx, *rows_start, *rows_end;

  // Row pointers and columns both carry the base; taking it off here lets the kernels count from
  // 0. With base 1, rows_start[i] = 4 gives position 3.
  index_t begin(index_t i) const { return rows_start[i] - base; }
  index_t end(index_t i) const { return rows_end[i] - base; }
  index_t col(index_t p) const { return col_indx[p] - base; }
  // Not to be reached in a structure kernel, where `values` is null: callers ask for a value only
  // where the fill wants values.
  T value(index_t p) const { return load<T>(values + p); }
};

// Where the entries of C go.
template <class T> struct result_rows {
  index_t base;
  T *values;
  index_t *col_indx;
  // Row i ends at row_ptr[i + 1], where the inputs have separate starts and ends. A structure fill
  // reads that end to know when the row is full.
  const index_t *row_ptr;
};

// Positions of R that one call of a kernel reads: a part of a row.
struct segment {
  index_t begin, end;
};

// The columns of the segment that row i hasn't met. Their marks are row numbers, which need no reset.
template <class T> static index_t count_segment(index_t i, const based_csr<T> &r, segment s, index_t *marker) {
  index_t count = 0;
  for (index_t q = s.begin; q < s.end; ++q) {
    index_t &marked = marker[r.col(q)];
    // A mark equal to i means that this row has the column already: with i = 3 and marks -2, 3 and
    // 1, two columns are new. A mark left above i would hide a column.
    count += marked < i;
    marked = i;
  }
  return count;
}

// C's row += factor · segment. `at` is the next free position; a structure stops at `full`.
template <fill what, class T> static index_t add_segment(T factor, const based_csr<T> &r, segment s,
                                                         const result_rows<T> &c, index_t at, index_t full,
                                                         index_t *marker) {
  // With values but no columns, C must already list its columns in the order in which this walk
  // meets them: each new value goes to the next free position, and the column there isn't
  // compared.
  constexpr bool columns = fills_columns(what), values = fills_values(what);
  for (index_t q = s.begin; q < s.end; ++q) {
    const index_t col = r.col(q), slot = marker[col];
    // Position 0 is a slot like the others, so only a negative mark says that the column is new to
    // the row.
    if (slot < 0) {
      marker[col] = at;
      if (columns) c.col_indx[at] = col + c.base;
      if (values) c.values[at] = times(factor, r.value(q));
      ++at;
      // Once a structure has all its columns, the rest of R can only repeat them. With values the
      // walk goes on, because later products still have to be added.
      if (!values && at == full) break;
    } else if (values) {
      c.values[slot] = plus(c.values[slot], times(factor, r.value(q)));
    }
  }
  return at;
}

// Clears just the columns that the row used, which costs its entries and not all columns. It reads
// them from C, so they must be there even when the fill writes values alone.
template <class T> static void reset_marks(const result_rows<T> &c, index_t start, index_t end, index_t *marker) {
  for (index_t at = start; at < end; ++at) marker[c.col_indx[at] - c.base] = -2;
}

// ---- A·B·R ----

// The part of row g of R from column i on. `skip` remembers how far the rows before came.
template <class T> static segment from_diagonal(const based_csr<T> &r, index_t g, index_t i, index_t *skip) {
  const index_t start = r.begin(g), end = r.end(g);
  // Needs ascending columns in R. With columns 1, 4 and 6, i = 3 leaves skip[g] at 1, and i = 5
  // goes on from there to 2.
  index_t s = start + skip[g];
  while (s < end && r.col(s) < i) ++s;
  skip[g] = s - start;
  return {std::min(s, end), end};
}

// Finds the distinct columns of row i of A·B, then counts what their rows of R bring from the
// diagonal on. Results are added to counts[i + 1] and products[i + 1], so what stood there before
// stays in the sum. mid_cols needs room for the distinct columns of one row of A·B.
template <class T> static void count_sypr(index_t *marker, index_t *mid_cols, index_t *skip, index_t row_begin,
                                          index_t row_end, const based_csr<T> &a, const based_csr<T> &b,
                                          const based_csr<T> &r, index_t *counts, int64_t *products) {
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
      // The whole row of B counts, columns met before included, since each entry costs a
      // multiplication whether it merges or not.
      if (b.begin(k) < b.end(k)) products[i + 1] += b.end(k) - b.begin(k);
    }
    // The marker now passes from the columns of B to those of R. Marks left at i would make
    // count_segment take columns for met that no row of R has brought yet.
    for (index_t t = 0; t < n; ++t) marker[mid_cols[t]] = -2;
    for (index_t t = 0; t < n; ++t) {
      const segment s = from_diagonal(r, mid_cols[t], i, skip);
      counts[i + 1] += count_segment(i, r, s, marker);
      products[i + 1] += s.end - s.begin;
    }
  }
}

// Sums row i of A·B in mid_values, then adds those multiples of R's rows to C. Entries land in the
// order in which they are met, not sorted by column. Without values mid_values isn't touched and
// may be null.
template <fill what, class T> static void fill_sypr(index_t *marker, index_t *mid_cols, T *mid_values, index_t *skip,
                                                    index_t row_begin, index_t row_end, const based_csr<T> &a,
                                                    const based_csr<T> &b, const based_csr<T> &r,
                                                    const result_rows<T> &c) {
  constexpr bool values = fills_values(what);
  for (index_t i = row_begin; i < row_end; ++i) {
    // Row i of A·B.
    index_t n = 0;
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      const index_t k = a.col(p);
      for (index_t q = b.begin(k); q < b.end(k); ++q) {
        const index_t j = b.col(q), slot = marker[j];
        const T product = values ? times(a.value(p), b.value(q)) : T{};
        if (slot < 0) {
          marker[j] = n;
          mid_cols[n] = j;
          if (values) mid_values[n] = product;
          ++n;
        } else if (values) {
          mid_values[slot] = plus(mid_values[slot], product);
        }
      }
    }
    if (n == 0) continue;
    // These slots are positions in mid_cols. They must go before add_segment reads the same marker
    // as positions in C, or it would add to unrelated entries.
    for (index_t t = 0; t < n; ++t) marker[mid_cols[t]] = -2;

    // With values `full` is -1, which `at` never equals, so every row of R is taken. A structure
    // stops at the end of its row; the rows of R left out keep their old skip, and from_diagonal
    // catches up when it next meets them.
    const index_t start = c.row_ptr[i] - c.base, full = values ? -1 : c.row_ptr[i + 1] - c.base;
    index_t at = start;
    for (index_t t = 0; t < n && at != full; ++t) {
      const segment s = from_diagonal(r, mid_cols[t], i, skip);
      at = add_segment<what>(values ? mid_values[t] : T{}, r, s, c, at, full, marker);
    }
    reset_marks(c, start, at, marker);
  }
}

// ---- A·R, where R has the structure of Aᵀ ----

// The part of row k of R from row i on, which is where `skip` stands when row i is taken: every row of A moves it on.
template <class T> static segment next_segment(const based_csr<T> &r, index_t k, index_t *skip) {
  // If rows 0, 2 and 5 of A hold column k, row k of R has columns 0, 2 and 5; at i = 2 skip[k] is
  // 1 and the segment holds 2 and 5. When row_begin isn't 0, `skip` must already count the entries
  // of the rows before it.
  return {r.begin(k) + skip[k]++, r.end(k)};
}

// The marker serves the columns of R alone here, so unlike in count_sypr nothing has to be cleared
// within a row.
template <class T> static void count_syrk(index_t *marker, index_t *skip, index_t row_begin, index_t row_end,
                                          const based_csr<T> &a, const based_csr<T> &r, index_t *counts,
                                          int64_t *products) {
  for (index_t i = row_begin; i < row_end; ++i) {
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      const segment s = next_segment(r, a.col(p), skip);
      counts[i + 1] += count_segment(i, r, s, marker);
      products[i + 1] += s.end - s.begin;
    }
  }
}

template <class T> static void fill_syrk(index_t *marker, index_t *skip, index_t row_begin, index_t row_end,
                                         const based_csr<T> &a, const based_csr<T> &r, const result_rows<T> &c) {
  for (index_t i = row_begin; i < row_end; ++i) {
    if (a.begin(i) >= a.end(i)) continue;
    const index_t start = c.row_ptr[i] - c.base;
    index_t at = start;
    // Each entry of A must reach next_segment, even if its products all merge: a missed step would
    // leave skip[k] one short for all later rows.
    for (index_t p = a.begin(i); p < a.end(i); ++p)
      at = add_segment<fill::both>(a.value(p), r, next_segment(r, a.col(p), skip), c, at, -1, marker);
    reset_marks(c, start, at, marker);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Structures read no values: those of all types go to one instance.
#define GROUP(x)                                                                                                       \
  { x##_base, x##_values, x##_col_indx, x##_rows_start, x##_rows_end }
// The braces fill based_csr by position, so the order here must stay that of its members.
#define STRUCTURE_GROUP(x)                                                                                             \
  { x##_base, nullptr, x##_col_indx, x##_rows_start, x##_rows_end }

// GROUP(a) pastes a_base, a_values and so on, which must be the parameter names that
// ZELK_SPARSE_SYPR_FILL declares.
#define SYPR(letter, T, name, what)                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_##name) ZELK_SPARSE_SYPR_FILL(index_t, , T) {                           \
    (void)reserved;                                                                                                    \
    fill_sypr<zelk::fill::what, T>(marker, mid_cols, mid_values, r_skip, row_begin, row_end, GROUP(a), GROUP(b),       \
                                   GROUP(r), {c_base, c_values, c_col_indx, c_row_ptr});                               \
  }

#define KERNELS(letter, T)                                                                                             \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_struct) ZELK_SPARSE_SYPR_COUNT(index_t, , T) {                      \
    (void)a_values, (void)b_values, (void)r_values;                                                                    \
    count_sypr<float>(marker, mid_cols, r_skip, row_begin, row_end, STRUCTURE_GROUP(a), STRUCTURE_GROUP(b),            \
                      STRUCTURE_GROUP(r), counts, products);                                                           \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_sypr_notr_row_pattern) ZELK_SPARSE_SYPR_FILL(index_t, , T) {                      \
    (void)a_values, (void)b_values, (void)r_values, (void)mid_values, (void)c_values, (void)reserved;                  \
    fill_sypr<zelk::fill::pattern, float>(marker, mid_cols, nullptr, r_skip, row_begin, row_end, STRUCTURE_GROUP(a),   \
                                          STRUCTURE_GROUP(b), STRUCTURE_GROUP(r),                                      \
                                          {c_base, nullptr, c_col_indx, c_row_ptr});                                   \
  }                                                                                                                    \
  SYPR(letter, T, row_values, values)                                                                                  \
  SYPR(letter, T, row, both)                                                                                           \
  void ZELK_SPARSE(letter##_csr__g_n_syrk_notr_struct) ZELK_SPARSE_SYRK_COUNT(index_t, , T) {                          \
    (void)a_values, (void)r_values;                                                                                    \
    count_syrk<float>(marker, r_skip, row_begin, row_end, STRUCTURE_GROUP(a), STRUCTURE_GROUP(r), counts, products);   \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_n_syrk_notr_row) ZELK_SPARSE_SYRK_FILL(index_t, , T) {                              \
    fill_syrk<T>(marker, r_skip, row_begin, row_end, GROUP(a), GROUP(r), {c_base, c_values, c_col_indx, c_row_ptr});   \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
