// Matrices in compressed rows, as callers pass them.
#pragma once

#include <algorithm>

#include "simd/reg.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

// The entries of one row: positions begin to end - 1 of the matrix's arrays, none if it ends where it begins or
// earlier. `columns` holds indices as they are stored.
template <class T> struct csr_row {
  int64_t begin, end;
  const T *values;
  const unaligned<index_t> *columns;

  ZELK_INLINE T value(int64_t p) const { return anywhere(values)[p]; }
};

// Four arrays: values, columns and the positions where each row begins and ends. Positions count from that of the first
// row, whatever the base of the columns.
template <class T> struct csr_matrix {
  const T *values;
  const unaligned<index_t> *columns, *begins, *ends;
  index_t first_column; // the index that stands for column 0

  // `has_rows`: the arrays are read. They may be missing where nothing is to be done.
  csr_matrix(bool has_rows, const T *val, const index_t *indx, const index_t *pntrb, const index_t *pntre,
             index_t first_column)
      : begins(anywhere(pntrb)), ends(anywhere(pntre)), first_column(first_column) {
    const int64_t origin = has_rows ? index_t(begins[0]) : 0;
    values = val - origin;
    columns = anywhere(indx) - origin;
  }

  // The same with positions that count from the base of the columns.
  csr_matrix(const T *values, const index_t *columns, const index_t *begins, const index_t *ends, index_t base)
      : values(values - base), columns(anywhere(columns) - base), begins(anywhere(begins)), ends(anywhere(ends)),
        first_column(base) {}

  // Asks for the entries that follow some rows later, a cache line at a time. Hardware does it too, but falls behind
  // with two arrays and short rows. `upwards`: the rows come from the last to the first.
  template <bool upwards = false> ZELK_INLINE void prefetch_behind(const csr_row<T> &row) const {
    constexpr int64_t distance = (upwards ? -8192 : 8192) / int64_t(sizeof(T));
    constexpr int64_t line = 64 / std::max(sizeof(T), sizeof(index_t));
    const T *value = values + row.begin + distance;
    const unaligned<index_t> *column = columns + row.begin + distance;
    __builtin_prefetch(value);
    __builtin_prefetch(column);
    for (int64_t rest = row.end - row.begin - line; rest > 0; rest -= line) {
      __builtin_prefetch(value += line);
      __builtin_prefetch(column += line);
    }
  }

  // Rows count from 0.
  ZELK_INLINE csr_row<T> row(int64_t i) const { return {begins[i], ends[i], values, columns}; }
};

} // namespace zelk::ZELK_WIDTH
