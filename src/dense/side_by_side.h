// Columns of a matrix side by side: a register for each row, a lane for each column. What meets a row meets all of them
// at once.
#pragma once

#include <algorithm>

#include "simd/lanes.h"
#include "simd/transpose.h"

namespace zelk {

// A row of as many columns as there are lanes, complex ones with their parts apart. The lanes have the columns' order.
template <class T> using row_of_columns = reg<lane_number<T>, full_lanes<real_of<T>>>;

// What a row meets: a number for all columns, or one for each.
template <class V> ZELK_INLINE V in_each_lane(lane_type<V> x) { return broadcast<V>(x); }
template <class V> ZELK_INLINE V in_each_lane(V x) requires(lanes<V> > 1) { return x; }

namespace detail {
// Square tiles turn in registers. The last one overlaps the one before it; a single one may hold fewer numbers.
template <bool back, class T> ZELK_INLINE void turn_columns(int64_t m, int64_t count,
                                                            std::conditional_t<back, T, const T> *columns, int64_t ld,
                                                            row_of_columns<T> *rows) {
  using V = reg<real_of<T>>;
  constexpr int64_t w = lanes<V>;
  auto *const turned = reinterpret_cast<V *>(rows);
  const int64_t end = m * parts<T>, height = std::min(end, w);
  for (int64_t next = 0; next < end; next += w) {
    const int64_t i = std::min(next, end - height);
    V tile[w];
    if constexpr (back) {
#pragma GCC unroll 8
      for (int j = 0; j < w; ++j) tile[j] = turned[i + j];
      transpose(tile);
#pragma GCC unroll 8
      for (int j = 0; j < w; ++j) {
        if (j >= count) break;
        auto *const to = reinterpret_cast<real_of<T> *>(columns + j * ld) + i;
        height == w ? store(to, tile[j]) : store_part(to, tile[j], height);
      }
    } else {
#pragma GCC unroll 8
      for (int j = 0; j < w; ++j) {
        const T *const column = columns + std::min<int64_t>(j, count - 1) * ld;
        const auto *const from = reinterpret_cast<const real_of<T> *>(column) + i;
        tile[j] = height == w ? load<V>(from) : load_part<V>(from, height);
      }
      transpose(tile);
#pragma GCC unroll 8
      for (int j = 0; j < w; ++j) turned[i + j] = tile[j];
    }
  }
}
} // namespace detail

// m rows of `count` columns, which may be fewer than there are lanes: the last one fills the others. A register's worth
// of rows is always written.
template <class T> void load_columns(int64_t m, int64_t count, const T *columns, int64_t ld, row_of_columns<T> *rows) {
  detail::turn_columns<false, T>(m, count, columns, ld, rows);
}
template <class T> void store_columns(int64_t m, int64_t count, T *columns, int64_t ld, row_of_columns<T> *rows) {
  detail::turn_columns<true, T>(m, count, columns, ld, rows);
}

} // namespace zelk
