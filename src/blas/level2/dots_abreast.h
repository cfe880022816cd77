// Dot products of several columns with one vector. Their sums fold together: each step makes one register of two, with
// half as many lanes for each column, and the bits of column_sums.
#pragma once

#include "blas/level2/columns.h"

namespace zelk {

template <class T> inline constexpr int columns_abreast = is_complex<T> ? 4 : 8;

// Each register holds the sums of `together` columns; complex ones have two kinds of sums (see complex_sum).
template <class T, int together = 1> struct sums_abreast {
  using V = reg<real_of<T>>;
  static constexpr int width = lanes<V> / together, registers = columns_abreast<T> / together;
  V of[parts<T>][registers];

  ZELK_INLINE auto fold() const {
    sums_abreast<T, 2 * together> half;
#pragma GCC unroll 2
    for (int part = 0; part < parts<T>; ++part) fold_together<width>(of[part], half.of[part]);
    return half;
  }

  // The column of a lane.
  static constexpr int column(int r, int lane) {
    constexpr int quarter = together / 2;
    const int place = lane / width;
    return together == 1 ? r : r * quarter + place % quarter + place / quarter * (columns_abreast<T> / 2);
  }

  // What came of the columns, after the last fold.
  template <bool conjugates> ZELK_INLINE void put(T *all) const {
    V sum[registers];
#pragma GCC unroll 2
    for (int r = 0; r < registers; ++r) {
      if constexpr (is_complex<T>)
        sum[r] = totals<T, conjugates>(complex_sum<V>{of[0][r], of[1][r]});
      else
        sum[r] = of[0][r];
    }
    if constexpr (registers == 1) {
      store(all, sum[0]);
    } else {
      store(all, low_halves(sum[0], sum[1]));
      store(all + columns_abreast<T> / 2, high_halves(sum[0], sum[1]));
    }
  }
};

// Adds rows i, i + 1 ... of all columns, as many as a column has lanes.
template <class T, class X> struct dots_abreast {
  using R = real_of<T>;
  const R *column[columns_abreast<T>];
  X x;

  template <int together> ZELK_INLINE void operator()(sums_abreast<T, together> &sum, int64_t i) const {
    using sums = sums_abreast<T, together>;
    using V = reg<R>;
    using piece = reg<R, sums::width>;
    const V vx = repeat<V>([&](int) { return x.template load<piece>(i); });
#pragma GCC unroll 8
    for (int r = 0; r < sums::registers; ++r) {
      V a = repeat<V>([&](int lane) { return load<piece>(column[sums::column(r, lane)] + i); });
      if constexpr (is_complex<T>) {
        asm("" : "+x"(a)); // or every use loads it
        sum.of[1][r] = fma(a, swap_pairs(vx), sum.of[1][r]);
      }
      sum.of[0][r] = fma(a, vx, sum.of[0][r]);
    }
  }

private:
  // A register of pieces: piece(lane) is the one that begins there.
  template <class V, class Piece> static ZELK_INLINE V repeat(const Piece &piece, int lane = 0) {
    if constexpr (std::is_same_v<V, decltype(piece(0))>) {
      return piece(lane);
    } else {
      using half = reg<R, lanes<V> / 2>;
      return join(repeat<half>(piece, lane), repeat<half>(piece, lane + lanes<V> / 2));
    }
  }
};

// The sums of the first columns of `a`, `rows` elements each.
template <class T, class X> ZELK_INLINE auto sum_abreast(int64_t rows, const columns<const T> &a, X x) {
  dots_abreast<T, X> add{{}, x};
  sums_abreast<T> start;
#pragma GCC unroll 8
  for (int k = 0; k < columns_abreast<T>; ++k) {
    add.column[k] = reinterpret_cast<const real_of<T> *>(a[k]);
#pragma GCC unroll 2
    for (int part = 0; part < parts<T>; ++part)
      start.of[part][k] = reg<real_of<T>>{}; // one by one, so that they never lie in memory
  }
  return sum_in_halves<parts<T>>(start, rows * parts<T>, add);
}

} // namespace zelk
