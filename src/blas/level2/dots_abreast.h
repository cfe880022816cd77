// Dot products of eight real columns with one vector. Their sums fold together: each step makes one register of two,
// with half as many lanes for each column, so that all eight fold in seven additions, with the bits of column_sums.
#pragma once

#include "blas/level2/columns.h"

namespace zelk {

// Each register holds the sums of `together` columns.
template <class V, int together = 1> struct sums_abreast {
  static constexpr int width = lanes<V> / together, registers = 8 / together;
  V of[registers];

  ZELK_INLINE auto fold() const {
    sums_abreast<V, 2 * together> half;
    fold_together<width>(of, half.of);
    return half;
  }

  // The column of a lane.
  static constexpr int column(int r, int lane) {
    constexpr int quarter = together / 2;
    const int place = lane / width;
    return together == 1 ? r : r * quarter + place % quarter + place / quarter * 4;
  }
};

// Adds rows i, i + 1 ... of all columns, as many as a column has lanes.
template <class R> struct dots_abreast {
  const R *column[8];
  const R *x;

  template <class V, int together> ZELK_INLINE void operator()(sums_abreast<V, together> &sum, int64_t i) const {
    constexpr int width = sums_abreast<V, together>::width;
    using piece = reg<R, width>;
    const V vx = repeat<V>([&](int) { return load<piece>(x + i); });
#pragma GCC unroll 8
    for (int r = 0; r < 8 / together; ++r) {
      const V a =
          repeat<V>([&](int lane) { return load<piece>(column[sums_abreast<V, together>::column(r, lane)] + i); });
      sum.of[r] = fma(a, vx, sum.of[r]);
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

// sums[k] := the dot product of column k with x.
template <class R> ZELK_INLINE void dots_of_eight(int64_t n, const dots_abreast<R> &add, R *sums) {
  sums_abreast<reg<R>> start;
#pragma GCC unroll 8
  for (int k = 0; k < 8; ++k) start.of[k] = reg<R>{}; // one by one, so that they never lie in memory
  const auto total = sum_in_halves<1>(start, n, add);
  if constexpr (is_single<R>) {
    store(sums, total.of[0]);
  } else {
    store(sums, low_halves(total.of[0], total.of[1]));
    store(sums + 4, high_halves(total.of[0], total.of[1]));
  }
}

} // namespace zelk
