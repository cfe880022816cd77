// Matrices stored by diagonals, as callers pass them.
#pragma once

#include <algorithm>

#include "simd/reg.h"
#include "simd/width.h"

namespace zelk {

// Numbers from begin to end - 1, none if it ends where it begins or earlier.
struct index_range {
  int64_t begin, end;
  constexpr bool is_empty() const { return end <= begin; }
  constexpr index_range shifted(int64_t by) const { return {begin + by, end + by}; }
};

// Rows of a matrix in which a diagonal has its entries: those whose columns lie in `columns`. The distance may be any
// number, so it is compared before anything is subtracted from it.
constexpr index_range rows_of_diagonal(int64_t distance, index_range rows, index_range columns) {
  if (distance <= columns.begin - rows.end || distance >= columns.end - rows.begin) return {rows.begin, rows.begin};
  return {std::max(rows.begin, columns.begin - distance), std::min(rows.end, columns.end - distance)};
}

} // namespace zelk

namespace zelk::ZELK_WIDTH {

// Every stored diagonal is a column of `values`, in which an entry stands at the place of its row. Its distance is that
// of the entry's column from its row. Diagonals and rows count from 0.
template <class T> struct dia_matrix {
  const T *values;
  int64_t ld;
  const unaligned<index_t> *distances;
  int64_t count;

  dia_matrix(const T *val, index_t lval, const index_t *idiag, index_t ndiag)
      : values(val), ld(lval), distances(anywhere(idiag)), count(ndiag) {}

  ZELK_INLINE const T *diagonal(int64_t l) const { return values + l * ld; }
};

} // namespace zelk::ZELK_WIDTH
