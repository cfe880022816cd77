// Many neighbouring outputs at once, in the lanes of registers. Their terms have the same elements of a, and elements
// of b that lie side by side.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/unrolled.h"

namespace zelk {

// Sums of type S for `lane_count<S>` outputs. The parts of complex ones lie apart.
template <class S> using lane_sums = std::conditional_t<is_complex<S>, split<reg<real_of<S>>>, reg<real_of<S>>>;
template <class S> inline constexpr int lane_count = full_lanes<real_of<S>>;
// The sum of one output, for formulas that take both.
template <class N> inline constexpr bool is_one_output =
    std::is_floating_point_v<N> || std::is_same_v<N, zelk_complex_float> || std::is_same_v<N, zelk_complex_double>;

// Elements of T from p on, one for each output; N may be an element itself.
template <class N, class T> ZELK_INLINE N load_outputs(const T *p) {
  using R = real_of<T>;
  const R *const from = reinterpret_cast<const R *>(p);
  if constexpr (is_one_output<N>) {
    return as<N>(load<T>(p));
  } else if constexpr (is_complex<T>) {
    using V = real_of<N>;
    const V low = load_as<V>(from), high = load_as<V>(from + lanes<V>);
    return {real_parts(low, high), imaginary_parts(low, high)};
  } else {
    return load_as<N>(from);
  }
}
// The element at p for all outputs.
template <class N, class T> ZELK_INLINE N repeat_element(const T *p) {
  if constexpr (is_one_output<N>) {
    return as<N>(load<T>(p));
  } else if constexpr (is_complex<T>) {
    using V = real_of<N>;
    const T x = load<T>(p);
    return {broadcast<V>(x.re), broadcast<V>(x.im)};
  } else {
    return broadcast<N>(load<T>(p));
  }
}
// Outputs to places `step` apart.
template <class T, class N> ZELK_INLINE void store_outputs(T *to, int64_t step, const N &sums) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    constexpr int w = lanes<decltype(sums.re)>;
    using V = reg<R, w>;
    const V low = convert<V>(alternate_low(sums.re, sums.im)), high = convert<V>(alternate_high(sums.re, sums.im));
    if (step == 1) {
      store(to, low);
      store(to + w / 2, high);
      return;
    }
    for (int i = 0; i < w / 2; ++i) {
      store(to + i * step, T{low[2 * i], low[2 * i + 1]});
      store(to + (i + w / 2) * step, T{high[2 * i], high[2 * i + 1]});
    }
  } else {
    constexpr int w = lanes<N>;
    if (step == 1) {
      store(to, convert<reg<R, w>>(sums));
      return;
    }
    for (int i = 0; i < w; ++i) store(to + i * step, T(sums[i]));
  }
}

// Where the tile behind that at i begins, for tiles that cover all outputs, at least as many as a tile has. The last
// one may overlap the one before.
inline int64_t next_tile(int64_t i, int64_t size, int64_t outputs) {
  const int64_t next = i + size;
  return next < outputs ? std::min(next, outputs - size) : outputs;
}

// Adds a[0] * b[0] to the first output, a[0] * b[1] to the second one ...
template <class N, int many, class T> ZELK_INLINE void add_term(abreast<N, many> &sums, const T *a, const T *b) {
  const N factor = repeat_element<N>(a);
#pragma GCC unroll 8
  for (int r = 0; r < many; ++r)
    sums.of[r] = plain_step::add<N, false>(sums.of[r], factor, load_outputs<N>(b + r * lanes<N>));
}
// The same for a row of n terms, in the order of by_lanes: fewer than that has lanes come one by one. `lines` rows of
// outputs have rows of b that lie `apart`.
template <int lines, class N, int many, class T>
ZELK_INLINE void add_row(abreast<N, many> (&sums)[lines], const T *a, const T *b, int64_t apart, int64_t n) {
  if (n < lanes<N>) {
    for (int64_t m = 0; m < n; ++m) {
#pragma GCC unroll 4
      for (int q = 0; q < lines; ++q) add_term(sums[q], a + m, b + q * apart + m);
    }
    return;
  }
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
    const V factor = repeat_element<V>(a + k * w);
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
