// Rows of a sparse product of two sparse matrices, merged through a marker that tells where in a row of C a column
// lies.
//
// What an entry is, the caller says by `Entries`, for positions as the walk counts them:
//     take(p)         entry p of the left matrix, as the others want it
//     put(at, a, q)   entry `at` of the result := a times entry q of the right matrix. In a product of two matrices the
//                     row's first entry of the left one calls put_first()
//     add(at, a, q)   the same product, added to what is there
//     from(start)     the same, with results that count from `start`
#pragma once

#include <cstring>

#include "rounding/steps.h"
#include "simd/width.h"
#include "sparse/products/fill.h"

namespace zelk::ZELK_WIDTH {

// Entries that are numbers.
template <class T> struct number_entries {
  const T *left, *right;
  T *to;

  ZELK_INLINE T take(index_t p) const { return load<T>(left + p); }
  ZELK_INLINE void put(index_t at, T a, index_t q) const { to[at] = times(a, load<T>(right + q)); }
  ZELK_INLINE void put_first(index_t at, T a, index_t q) const { put(at, a, q); }
  ZELK_INLINE void add(index_t at, T a, index_t q) const { to[at] = plus(to[at], times(a, load<T>(right + q))); }
  ZELK_INLINE number_entries from(index_t start) const { return {left, right, to + start}; }

  // For rows that are cleared first, so that nothing depends on what is there.
  ZELK_INLINE void clear(index_t length) const {
    if (length > 0) std::memset(static_cast<void *>(to), 0, length * sizeof(T));
  }
  ZELK_INLINE void fuse(index_t at, T a, index_t q) const { to[at] = add_whole_product(to[at], a, load<T>(right + q)); }
};

// Where only the structure is wanted.
struct no_entries {
  struct none {};
  ZELK_INLINE none take(index_t) const { return {}; }
  ZELK_INLINE void put(index_t, none, index_t) const {}
  ZELK_INLINE void put_first(index_t, none, index_t) const {}
  ZELK_INLINE void add(index_t, none, index_t) const {}
  ZELK_INLINE no_entries from(index_t) const { return {}; }
  ZELK_INLINE void clear(index_t) const {}
  ZELK_INLINE void fuse(index_t, none, index_t) const {}
};

// Rows of A·B. Indices are used as they are stored.
struct spmm_rows {
  index_t begin, end;
  index_t *marker;
  const index_t *a_start, *a_end, *a_cols, *b_start, *b_end, *b_cols;
};

// Fills the rows of C that c_row_ptr lays out. Their columns are those of B plus `shift`. All marks are negative before
// and after. Block kernels also reset those of the columns that C has where A's row is empty (`resets_all`).
template <fill what, bool branch_free, bool resets_all, class Entries> void
fill_rows(const spmm_rows &rows, const Entries &entries, index_t shift, const index_t *c_row_ptr, index_t *c_col_indx) {
  constexpr bool columns = fills_columns(what), values = fills_values(what);
  for (index_t i = rows.begin; i < rows.end; ++i) {
    const index_t start = c_row_ptr[i], length = c_row_ptr[i + 1] - start;
    index_t *const c_cols = c_col_indx + start;
    const Entries c = entries.from(start);
    const auto reset = [&] {
      for (index_t at = 0; at < length; ++at) rows.marker[c_cols[at] - shift] = -1;
    };
    if constexpr (branch_free) c.clear(length);
    index_t p = rows.a_start[i];
    const index_t end = rows.a_end[i];
    if (p >= end) {
      if constexpr (resets_all) reset();
      continue;
    }

    // The first row of B fills the row from its start, without a look at the marker.
    index_t count = 0;
    auto a = c.take(p);
    for (index_t q = rows.b_start[rows.a_cols[p]]; q < rows.b_end[rows.a_cols[p]]; ++q, ++count) {
      const index_t col = rows.b_cols[q];
      rows.marker[col] = count;
      if (columns) c_cols[count] = col + shift;
      c.put_first(count, a, q);
    }
    for (++p; p < end; ++p) {
      // The structure is complete as soon as the row is full.
      if (!values && count == length) break;
      a = c.take(p);
      const index_t k = rows.a_cols[p];
      for (index_t q = rows.b_start[k]; q < rows.b_end[k]; ++q) {
        const index_t col = rows.b_cols[q], slot = rows.marker[col];
        if constexpr (branch_free) {
          const index_t at = slot < 0 ? count : slot;
          count += slot < 0;
          rows.marker[col] = at;
          if (columns) c_cols[at] = col + shift;
          c.fuse(at, a, q);
        } else if (slot < 0) {
          rows.marker[col] = count;
          if (columns) c_cols[count] = col + shift;
          c.put(count, a, q);
          ++count;
        } else {
          c.add(slot, a, q);
        }
        if (!values && count == length) break;
      }
    }
    reset();
  }
}

} // namespace zelk::ZELK_WIDTH
