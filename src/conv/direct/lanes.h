// Many neighbouring outputs at once, in the lanes of registers. Their terms have the same elements of a, and elements
// of b that lie side by side.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/lanes.h"
#include "simd/unrolled.h"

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

// Short rows have fewer terms than there are lanes: by_lanes adds them one by one.
enum class conv_length { short_row, row, long_row };

// The same for a row of n terms, and for `lines` rows of outputs with rows of b that lie `apart`.
template <conv_length length, int lines, class N, int many, class T>
ZELK_INLINE void add_row(abreast<N, many> (&sums)[lines], const T *a, const T *b, int64_t apart, int64_t n) {
  if constexpr (length == conv_length::short_row) {
    for (int64_t m = 0; m < n; ++m) {
#pragma GCC unroll 4
      for (int q = 0; q < lines; ++q) add_term(sums[q], a + m, b + q * apart + m);
    }
  } else {
    using numbers = abreast<N, many>;
#pragma GCC unroll 4
    for (int q = 0; q < lines; ++q) {
      const T *const from = b + q * apart;
      const auto add = [=](numbers & sum, int64_t m, bool) __attribute__((always_inline)) {
        add_term(sum, a + m, from + m);
      };
      constexpr row_sum order = lanes<N> == 8 ? by_8 : by_4;
      sums[q] = sum_row<order>(0, n, one_at_a_time<numbers>(add), sums[q]);
    }
  }
}

namespace detail {

// Every w-th term, `steps` of them. Registers of b move on from output to output.
template <class V, int count, class T>
__attribute__((noinline)) void sum_every(V (&sums)[count], const T *a, const T *b, int64_t steps) {
  constexpr int w = lanes<V>;
  V sum[count], window[count];
#pragma GCC unroll 8
  for (int r = 0; r < count; ++r) {
    sum[r] = V{};
    if (r < count - 1) window[r] = load_as<V>(b + r * w);
  }
  b += (count - 1) * w;
  const auto step = [&]<int k>() __attribute__((always_inline)) {
    window[(count - 1 + k) % count] = load_as<V>(b + k * w);
    const V factor = spread<V>(load<T>(a + k * w));
#pragma GCC unroll 8
    for (int r = 0; r < count; ++r) sum[r] = fma(factor, window[(r + k) % count], sum[r]);
  };
  for (; steps >= count; steps -= count, a += count * w, b += count * w)
    unrolled<count>([&]<int k>() { step.template operator()<k>(); });
  unrolled<count - 1>([&]<int k>() {
    if (k < steps) step.template operator()<k>();
  });
#pragma GCC unroll 8
  for (int r = 0; r < count; ++r) sums[r] = sum[r];
}

} // namespace detail

// Long rows of real terms, with the same bits: one partial sum after another, for many registers of outputs.
template <class V, int many, class T> void add_long_row(abreast<V, many> &sums, const T *a, const T *b, int64_t n) {
  constexpr int w = lanes<V>;
  V partial[w][many];
  for (int p = 0; p < w; ++p) detail::sum_every(partial[p], a + p, b + p, n / w);
  for (int half = w / 2; half > 0; half /= 2) {
    for (int p = 0; p < half; ++p) {
#pragma GCC unroll 8
      for (int r = 0; r < many; ++r) partial[p][r] = partial[p][r] + partial[p + half][r];
    }
  }
#pragma GCC unroll 8
  for (int r = 0; r < many; ++r) sums.of[r] = sums.of[r] + partial[0][r];
  for (int64_t m = n / w * w; m < n; ++m) add_term(sums, a + m, b + m);
}

} // namespace zelk
