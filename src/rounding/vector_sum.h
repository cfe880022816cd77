// The sum of the terms of whole vectors, in two orders: runs and halves. They are part of the kernels' contract, so a
// kernel names its order and hands it a way to add terms; the order walks the data.
//
// A kernel's terms are an object `add` with
//     add(sum, i)                adds terms i, i + 1 ... to the lanes of `sum`, a register or a scalar of any width
//     add.part(sum, i, count)    the same for the first `count` lanes (only for runs)
#pragma once

#include "simd/reg.h"

namespace zelk {

// The upper half of the lanes added onto the lower half.
template <class V> ZELK_INLINE auto fold(V v) { return low_half(v) + high_half(v); }

// Neighbouring lanes added, then the results folded in halves.
template <class V> ZELK_INLINE lane_type<V> fold_neighbours(V v) {
  if constexpr (lanes<V> == 1)
    return v;
  else if constexpr (lanes<V> == 2)
    return v[0] + v[1];
  else if constexpr (lanes<V> == 4)
    return (v[0] + v[1]) + (v[2] + v[3]);
  else
    return ((v[0] + v[1]) + (v[4] + v[5])) + ((v[2] + v[3]) + (v[6] + v[7]));
}

namespace detail {
// Clears the sums and lets them take the terms in turn, w at a time, while there are enough for all. Returns how many
// terms were taken.
template <int w, int registers, class S, class Add>
ZELK_INLINE int64_t add_in_turn(S (&sum)[registers], int64_t n, const Add &add) {
#pragma GCC unroll 16
  for (S &s : sum) s = S{}; // one by one, so that they never lie in memory
  int64_t i = 0;
  for (; n - i >= registers * w; i += registers * w) {
#pragma GCC unroll 16
    for (int r = 0; r < registers; ++r) add(sum[r], i + r * w);
  }
  return i;
}
} // namespace detail

// Runs: `registers` sums take the terms in turn. What is left over comes in runs of half the length, each starting at
// the first sum again, at last with a part of a register. The sums meet at the end, the later half first.
template <int registers, class V, class Add> ZELK_INLINE lane_type<V> sum_in_runs(int64_t n, const Add &add) {
  constexpr int w = lanes<V>;
  V sum[registers];
  int64_t i = detail::add_in_turn<w>(sum, n, add);
#pragma GCC unroll 16
  for (int run = registers / 2; run > 0; run /= 2) {
    if (n - i < run * w) continue;
#pragma GCC unroll 16
    for (int r = 0; r < run; ++r) add(sum[r], i + r * w);
    i += run * w;
  }
  if constexpr (w > 1) {
    if (i < n) add.part(sum[0], i, n - i);
  }
  static_assert(registers == 4);
  return fold_neighbours((sum[2] + sum[3]) + (sum[1] + sum[0]));
}

namespace detail {
template <int last, class S, class Add> ZELK_INLINE auto finish_in_halves(S sum, int64_t i, int64_t n, const Add &add) {
  if constexpr (S::width == last) {
    return sum;
  } else {
    auto half = sum.fold();
    if (n - i >= half.width) {
      add(half, i);
      i += half.width;
    }
    return finish_in_halves<last>(half, i, n, add);
  }
}
} // namespace detail

// Halves: all lanes of `registers` sums form one row of partial sums, which take the terms in turn. When fewer terms
// are left than sums, the upper half of the row is added onto the lower half, which takes terms if enough are left,
// and so on until `last` sums remain. S is a group of sums (see plain_sum).
template <int registers, int last, class S, class Add> ZELK_INLINE auto sum_in_halves(int64_t n, const Add &add) {
  constexpr int w = S::width;
  S sum[registers];
  int64_t i = detail::add_in_turn<w>(sum, n, add);
#pragma GCC unroll 16
  for (int half = registers / 2; half > 0; half /= 2) {
#pragma GCC unroll 16
    for (int r = 0; r < half; ++r) sum[r] += sum[r + half];
    if (n - i >= half * w) {
#pragma GCC unroll 16
      for (int r = 0; r < half; ++r) add(sum[r], i + r * w);
      i += half * w;
    }
  }
  return detail::finish_in_halves<last>(sum[0], i, n, add);
}

// The same for one register of sums, which begins with `sum`.
template <int last, class S, class Add> ZELK_INLINE auto sum_in_halves(S sum, int64_t n, const Add &add) {
  int64_t i = 0;
  for (; n - i >= S::width; i += S::width) add(sum, i);
  return detail::finish_in_halves<last>(sum, i, n, add);
}

// One sum a lane.
template <class V> struct plain_sum {
  static constexpr int width = lanes<V>;
  V value;
  ZELK_INLINE void operator+=(plain_sum other) { value += other.value; }
  ZELK_INLINE void add(V x, V y) { value = fma(y, x, value); }
  ZELK_INLINE auto fold() const { return plain_sum<decltype(zelk::fold(value))>{zelk::fold(value)}; }
};

// The four kinds of products of a complex dot product, a lane each: straight (re·re, im·im), crossed (re·im, im·re).
template <class V> struct complex_sum {
  static constexpr int width = lanes<V>;
  V straight, crossed;
  ZELK_INLINE void operator+=(complex_sum other) {
    straight += other.straight;
    crossed += other.crossed;
  }
  ZELK_INLINE auto fold() const {
    return complex_sum<decltype(zelk::fold(straight))>{zelk::fold(straight), zelk::fold(crossed)};
  }
  ZELK_INLINE void add(V x, V y) {
    straight = fma(y, x, straight);
    crossed = fma(y, swap_pairs(x), crossed);
  }
};

} // namespace zelk
