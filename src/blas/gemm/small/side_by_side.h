// Short columns side by side: a register for each row, a lane for each column. Loops over single short columns would
// cost more than their work.
#pragma once

#include <algorithm>

#include "simd/lanes.h"
#include "simd/transpose.h"

namespace zelk {

constexpr int64_t short_column = 16;

// A row of as many columns as there are.
template <class T> using row_of_columns = reg<lane_number<T>, full_lanes<real_of<T>>>;

// Square tiles turn in registers, to `rows` or back. They overlap where rows are left over, and the last column fills
// the lanes behind it.
template <bool back, class T, int w>
void turn_columns(int64_t m, int64_t count, T *columns, int64_t ld, std::remove_const_t<T> (&rows)[short_column][w]) {
  using V = reg<real_of<std::remove_const_t<T>>>;
  constexpr int side = 32 / sizeof(T), numbers = lanes<V> / side;
  const int64_t height = std::min<int64_t>(m, side) * numbers;
  for (int64_t i = 0; i < m; i += side) {
    const int64_t row = std::max<int64_t>(std::min(i, m - side), 0);
    for (int q = 0; q < (back ? count : w); q += side) {
      V tile[side];
      const auto column = [&](int p) { return columns + row + std::min<int64_t>(q + p, count - 1) * ld; };
#pragma GCC unroll 8
      for (int p = 0; p < side; ++p) {
        if constexpr (back)
          tile[p] = load<V>(&rows[row + p][q]);
        else
          tile[p] = height == lanes<V> ? load<V>(column(p)) : load_part<V>(column(p), height);
      }
      transpose<numbers>(tile);
#pragma GCC unroll 8
      for (int p = 0; p < side; ++p) {
        if constexpr (!back)
          store(&rows[row + p][q], tile[p]);
        else if (height == lanes<V>)
          store(column(p), tile[p]);
        else
          store_part(column(p), tile[p], height);
      }
    }
  }
}

// Up to short_column rows of `count` columns, at most as many as a row has lanes.
template <class T> void load_columns(int64_t m, int64_t count, const T *columns, int64_t ld, row_of_columns<T> *row) {
  T rows[short_column][lanes<row_of_columns<T>>];
  turn_columns<false>(m, count, columns, ld, rows);
  for (int64_t i = 0; i < m; ++i) row[i] = load_lanes<row_of_columns<T>>(rows[i]);
}
template <class T> void store_columns(int64_t m, int64_t count, T *columns, int64_t ld, const row_of_columns<T> *row) {
  T rows[short_column][lanes<row_of_columns<T>>];
  for (int64_t i = 0; i < m; ++i) store_lanes(rows[i], row[i]);
  turn_columns<true>(m, count, columns, ld, rows);
}

} // namespace zelk
