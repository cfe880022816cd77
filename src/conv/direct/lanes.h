// Many neighbouring outputs at once, in the lanes of registers. Their terms have the same elements of a, and elements
// of b that lie side by side.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/lanes.h"

namespace zelk {

// Sums of type S, a register of them.
template <class S> using lane_sums = reg<lane_number<S>, full_lanes<lane_number<S>>>;

// To places `step` apart.
template <class T, class N> ZELK_INLINE void store_outputs(T *to, int64_t step, const N &sums) {
  if (step == 1) {
    store_lanes(to, sums);
    return;
  }
  T each[lanes<N>];
  store_lanes(each, sums);
  for (int i = 0; i < lanes<N>; ++i) store(to + i * step, each[i]);
}

// Where the tile behind that at i begins, for tiles that cover all outputs, at least as many as a tile has. The last
// one may overlap the one before.
inline int64_t next_tile(int64_t i, int64_t size, int64_t outputs) {
  const int64_t next = i + size;
  return next < outputs ? std::min(next, outputs - size) : outputs;
}

// Adds a[0] * b[0] to the first output, a[0] * b[1] to the second one ...
template <class N, int many, class T> ZELK_INLINE void add_term(abreast<N, many> &sums, const T *a, const T *b) {
  const N factor = spread<N>(load<T>(a));
#pragma GCC unroll 8
  for (int r = 0; r < many; ++r)
    sums.of[r] = plain_step::add<N, false>(sums.of[r], factor, load_lanes<N>(b + r * lanes<N>));
}

// Terms p, p + step ... of a row, as by_lanes adds them: every p below the lanes of a register has a sum, and these
// meet in halves. One after the other, they leave registers for many outputs, whose elements of b move on from step to
// step.
template <int p, int step, class N, int many, class T>
ZELK_INLINE abreast<N, many> sum_every(const T *a, const T *b, int64_t n) {
  abreast<N, many> sum{};
  if constexpr (step < lanes<N>) {
    sum = sum_every<p, 2 * step, N, many>(a, b, n);
    return sum + sum_every<p + step, 2 * step, N, many>(a, b, n);
  } else {
    N window[many];
#pragma GCC unroll 8
    for (int r = 1; r < many; ++r) window[r] = load_lanes<N>(b + p + (r - 1) * step);
    for (int64_t m = p; m < n; m += step) {
      const N factor = spread<N>(load<T>(a + m));
#pragma GCC unroll 8
      for (int r = 0; r < many; ++r) {
        window[r] = r + 1 < many ? window[r + 1] : load_lanes<N>(b + m + r * step);
        sum.of[r] = plain_step::add<N, false>(sum.of[r], factor, window[r]);
      }
    }
    return sum;
  }
}

// Adds n terms to every output, as many as there are lanes or a multiple of it.
template <class N, int many, class T>
ZELK_INLINE void add_terms(abreast<N, many> &sums, const T *a, const T *b, int64_t n) {
  if constexpr (is_complex<N> && lanes<N> == 4) { // these wait longer for each other: all sums go on at once
    using numbers = abreast<N, many>;
    const auto add = [=](numbers & sum, int64_t m, bool) __attribute__((always_inline)) {
      add_term(sum, a + m, b + m);
    };
    sums = sum_row<by_4>(0, n, one_at_a_time<numbers>(add), sums);
  } else {
    sums = sums + sum_every<0, 1, N, many>(a, b, n);
  }
}

// Adds a row of n terms to `lines` rows of outputs, with rows of b that lie `apart`. Short rows have fewer terms than
// there are lanes: by_lanes adds them one by one.
template <bool is_short, int lines, class N, int many, class T>
ZELK_INLINE void add_row(abreast<N, many> (&sums)[lines], const T *a, const T *b, int64_t apart, int64_t n) {
  int64_t m = 0;
  if constexpr (!is_short) {
    m = n / lanes<N> * lanes<N>;
#pragma GCC unroll 4
    for (int q = 0; q < lines; ++q) add_terms(sums[q], a, b + q * apart, m);
  }
  for (; m < n; ++m) {
#pragma GCC unroll 4
    for (int q = 0; q < lines; ++q) add_term(sums[q], a + m, b + q * apart + m);
  }
}

} // namespace zelk
