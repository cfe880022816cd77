// Rows of the upper triangle of A·B·R and of A·R. Both add multiples of the rows of R to a row of C, from the diagonal
// on; the columns merge through a marker that holds their position in C. What an entry is, the caller says as in
// sparse/products/merged_rows.h.
#pragma once

#include <algorithm>

#include "sparse/products/merged_rows.h"

namespace zelk::ZELK_WIDTH {

// The structure of a matrix. Rows, columns and positions count from 0 here.
struct based_rows {
  index_t base;
  const index_t *col_indx, *rows_start, *rows_end;

  index_t begin(index_t i) const { return rows_start[i] - base; }
  index_t end(index_t i) const { return rows_end[i] - base; }
  index_t col(index_t p) const { return col_indx[p] - base; }
};

// Where the columns of C go.
struct result_rows {
  index_t base;
  index_t *col_indx;
  const index_t *row_ptr;
};

// Positions of R that one call of a kernel reads: a part of a row.
struct segment {
  index_t begin, end;
};

// C's row += a · segment. `at` is the next free position; a structure stops at `full`.
template <fill what, class Entries, class A>
ZELK_INLINE index_t add_segment(const Entries &c_values, A a, const based_rows &r, segment s, const result_rows &c,
                                index_t at, index_t full, index_t *marker) {
  constexpr bool columns = fills_columns(what), values = fills_values(what);
  for (index_t q = s.begin; q < s.end; ++q) {
    const index_t col = r.col(q), slot = marker[col];
    if (slot < 0) {
      marker[col] = at;
      if (columns) c.col_indx[at] = col + c.base;
      c_values.put(at, a, q);
      ++at;
      if (!values && at == full) break;
    } else {
      c_values.add(slot, a, q);
    }
  }
  return at;
}

inline void reset_marks(const result_rows &c, index_t start, index_t end, index_t *marker) {
  for (index_t at = start; at < end; ++at) marker[c.col_indx[at] - c.base] = -2;
}

// ---- A·B·R ----

// The part of row g of R from column i on. `skip` remembers how far the rows before came.
inline segment from_diagonal(const based_rows &r, index_t g, index_t i, index_t *skip) {
  const index_t start = r.begin(g), end = r.end(g);
  index_t s = start + skip[g];
  while (s < end && r.col(s) < i) ++s;
  skip[g] = s - start;
  return {std::min(s, end), end};
}

// `mid` multiplies entries of A and B into the row between the products, `last` takes those to R's.
template <fill what, class Mid, class Last> void fill_sypr(index_t *marker, index_t *mid_cols, index_t *skip,
                                                           index_t row_begin, index_t row_end, const based_rows &a,
                                                           const based_rows &b, const based_rows &r, const Mid &mid,
                                                           const Last &last, const result_rows &c) {
  constexpr bool values = fills_values(what);
  for (index_t i = row_begin; i < row_end; ++i) {
    // Row i of A·B.
    index_t n = 0;
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      const index_t k = a.col(p);
      const auto from_a = mid.take(p);
      for (index_t q = b.begin(k); q < b.end(k); ++q) {
        const index_t j = b.col(q), slot = marker[j];
        if (slot < 0) {
          marker[j] = n;
          mid_cols[n] = j;
          mid.put(n, from_a, q);
          ++n;
        } else {
          mid.add(slot, from_a, q);
        }
      }
    }
    if (n == 0) continue;
    for (index_t t = 0; t < n; ++t) marker[mid_cols[t]] = -2;

    const index_t start = c.row_ptr[i] - c.base, full = values ? -1 : c.row_ptr[i + 1] - c.base;
    index_t at = start;
    for (index_t t = 0; t < n && at != full; ++t) {
      const segment s = from_diagonal(r, mid_cols[t], i, skip);
      at = add_segment<what>(last, last.take(t), r, s, c, at, full, marker);
    }
    reset_marks(c, start, at, marker);
  }
}

// ---- A·R, where R has the structure of Aᵀ ----

// The part of row k of R from row i on, which is where `skip` stands when row i is taken: every row of A moves it on.
inline segment next_segment(const based_rows &r, index_t k, index_t *skip) {
  return {r.begin(k) + skip[k]++, r.end(k)};
}

// Block kernels leave -2, and no other negative mark, for the columns of A (`resets_met`).
template <bool resets_met = false, class Entries>
void fill_syrk(index_t *marker, index_t *skip, index_t row_begin, index_t row_end, const based_rows &a,
               const based_rows &r, const Entries &entries, const result_rows &c) {
  for (index_t i = row_begin; i < row_end; ++i) {
    if (a.begin(i) >= a.end(i)) continue;
    const index_t start = c.row_ptr[i] - c.base;
    index_t at = start;
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      at = add_segment<fill::both>(entries, entries.take(p), r, next_segment(r, a.col(p), skip), c, at, -1, marker);
      if constexpr (resets_met) {
        if (marker[a.col(p)] < 0) marker[a.col(p)] = -2;
      }
    }
    reset_marks(c, start, at, marker);
  }
}

} // namespace zelk::ZELK_WIDTH
