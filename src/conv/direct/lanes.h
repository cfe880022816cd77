// Real sums of many neighbouring outputs, in the lanes of registers: for rows of terms without gaps, and outputs that
// follow each other. Every lane rounds as sum_row<by_lanes<S>> does.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"
#include "simd/unrolled.h"

namespace zelk {

// So many registers of outputs.
template <class S, int count> struct output_lanes {
  using V = reg<S>;
  V of[count];
};

namespace detail {

// Every w-th term, `steps` of them, from a and b on. Registers of b move on from output to output.
template <class T, class S, int count>
__attribute__((noinline)) void sum_every(output_lanes<S, count> &sums, const T *a, const T *b, int64_t steps) {
  using V = reg<S>;
  constexpr int w = lanes<V>;
  V sum[count], window[count];
  unrolled<count>([&]<int r>() {
    sum[r] = V{};
    if (r < count - 1) window[r] = load_as<V>(b + r * w);
  });
  b += (count - 1) * w;
  const auto step = [&]<int k>() __attribute__((always_inline)) {
    window[(count - 1 + k) % count] = load_as<V>(b + k * w);
    const V factor = broadcast<V>(S(load<T>(a + k * w)));
    unrolled<count>([&]<int r>() { sum[r] = fma(factor, window[(r + k) % count], sum[r]); });
  };
  for (; steps >= count; steps -= count, a += count * w, b += count * w)
    unrolled<count>([&]<int k>() { step.template operator()<k>(); });
  unrolled<count - 1>([&]<int k>() {
    if (k < steps) step.template operator()<k>();
  });
  unrolled<count>([&]<int r>() { sums.of[r] = sum[r]; });
}

} // namespace detail

// Adds n terms to each output: a[m] * b[m] to the first one, a[m] * b[m + 1] to the second one ...
template <class T, class S, int count>
ZELK_INLINE void add_to_lanes(output_lanes<S, count> &sums, const T *a, const T *b, int64_t n) {
  using V = reg<S>;
  constexpr int w = lanes<V>;
  const int64_t steps = n / w;
  if (steps > 0) {
    output_lanes<S, count> partial[w];
    for (int p = 0; p < w; ++p) detail::sum_every(partial[p], a + p, b + p, steps);
    for (int half = w / 2; half > 0; half /= 2) {
      for (int p = 0; p < half; ++p)
        unrolled<count>([&]<int r>() { partial[p].of[r] = partial[p].of[r] + partial[p + half].of[r]; });
    }
    unrolled<count>([&]<int r>() { sums.of[r] = sums.of[r] + partial[0].of[r]; });
  }
  for (int64_t m = steps * w; m < n; ++m) {
    const V factor = broadcast<V>(S(load<T>(a + m)));
    unrolled<count>([&]<int r>() { sums.of[r] = fma(factor, load_as<V>(b + m + r * w), sums.of[r]); });
  }
}

// The same for four rows of outputs and one row of terms, which is added to two registers of each. The rows of b lie
// `apart`.
template <class T, class S>
ZELK_INLINE void add_to_four(output_lanes<S, 2> (&sums)[4], const T *a, const T *b, int64_t apart, int64_t n) {
  using V = reg<S>;
  using two = abreast<V, 2>;
  constexpr int w = lanes<V>;
  const auto add = [](V(&sum)[2], const T *from_a, const T *from_b) __attribute__((always_inline)) {
    const V factor = broadcast<V>(S(load<T>(from_a)));
    unrolled<2>([&]<int r>() { sum[r] = fma(factor, load_as<V>(from_b + r * w), sum[r]); });
  };
  if (n < w) {
    for (int64_t m = 0; m < n; ++m) unrolled<4>([&]<int q>() { add(sums[q].of, a + m, b + q * apart + m); });
    return;
  }
  for (int q = 0; q < 4; ++q, b += apart) {
    const auto terms = one_at_a_time<two>([=](two &sum, int64_t m, bool) { add(sum.of, a + m, b + m); });
    const two all = sum_row<by_lanes<S>>(0, n, terms, two{{sums[q].of[0], sums[q].of[1]}});
    unrolled<2>([&]<int r>() { sums[q].of[r] = all.of[r]; });
  }
}

// Outputs into an array, `step` apart.
template <class T, class S, int count>
ZELK_INLINE void put_lanes(T *to, int64_t step, const output_lanes<S, count> &sums) {
  constexpr int w = lanes<reg<S>>;
  if (step == 1) {
    unrolled<count>([&]<int r>() { store(to + r * w, convert<reg<T, w>>(sums.of[r])); });
  } else {
    for (int i = 0; i < count * w; ++i) anywhere(to)[i * step] = T(sums.of[i / w][i % w]);
  }
}

} // namespace zelk
