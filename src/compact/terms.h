// Sums of products that run side by side, each in a register of its own.
#pragma once

#include "compact/group.h"

namespace zelk {

// Calls work(i, j) for every sum of a tile, with indices that the compiler knows.
template <int rows, int columns, class Work> ZELK_INLINE void each_sum(const Work &work) {
#pragma GCC unroll 8
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 8
    for (int i = 0; i < rows; ++i) work(i, j);
  }
}

// Sum (i, j) takes the terms a(i, p) and b(p, j), p from 0 on: take(sum, a, b) adds one. The shorter side of a tile
// stays in registers while the other one passes by.
template <int rows, int columns, class E, class Left, class Right, class Take>
ZELK_INLINE void take_terms(E (&sums)[columns][rows], int64_t count, Left a, Right b, const Take &take) {
  for (int64_t p = 0; p < count; ++p) {
    if constexpr (rows < columns) {
      E left[rows];
#pragma GCC unroll 8
      for (int i = 0; i < rows; ++i) left[i] = a(i, 0);
#pragma GCC unroll 8
      for (int j = 0; j < columns; ++j) {
        const E right = b(0, j);
#pragma GCC unroll 8
        for (int i = 0; i < rows; ++i) sums[j][i] = take(sums[j][i], left[i], right);
      }
    } else {
      E right[columns];
#pragma GCC unroll 8
      for (int j = 0; j < columns; ++j) right[j] = b(0, j);
#pragma GCC unroll 8
      for (int i = 0; i < rows; ++i) {
        const E left = a(i, 0);
#pragma GCC unroll 8
        for (int j = 0; j < columns; ++j) sums[j][i] = take(sums[j][i], left, right[j]);
      }
    }
    a = a.from(0, 1);
    b = b.from(1, 0);
  }
}

// Cuts a range into pieces of `most`, then of about half as many, down to 1: work.operator()<n>(i) gets n from i on.
template <int most, class Work> ZELK_INLINE void in_pieces(int64_t begin, int64_t end, const Work &work) {
  for (; end - begin >= most; begin += most) work.template operator()<most>(begin);
  if constexpr (most > 1) in_pieces<(most + 1) / 2>(begin, end, work);
}

} // namespace zelk
