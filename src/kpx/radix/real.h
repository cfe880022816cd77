// Transforms of real numbers of odd length, and their half spectra. Every lane is a transform of its own.
//
// The spectrum X_k of n real numbers takes n numbers, X_0, then for even n X_(n/2), then Re X_1, Im X_1, Re X_2 ...;
// X_(n-k) is the conjugate of X_k.
#pragma once

#include "kpx/radix/transform.h"

namespace zelk {

// X_k from a spectrum, for any k < n.
template <int n, class V> ZELK_INLINE cnum<V> harmonic(const V (&x)[n], int k) {
  if (k == 0) return {x[0], V{}};
  if (2 * k == n) return {x[1], V{}};
  if (2 * k > n) return {x[2 * (n - k) - n % 2], -x[2 * (n - k) - n % 2 + 1]};
  return {x[2 * k - n % 2], x[2 * k - n % 2 + 1]};
}
template <int n, class V> ZELK_INLINE void set_harmonic(V (&x)[n], int k, cnum<V> z) {
  if (k == 0) {
    x[0] = z.re;
  } else if (2 * k == n) {
    x[1] = z.re;
  } else if (2 * k > n) {
    x[2 * (n - k) - n % 2] = z.re;
    x[2 * (n - k) - n % 2 + 1] = -z.im;
  } else {
    x[2 * k - n % 2] = z.re;
    x[2 * k - n % 2 + 1] = z.im;
  }
}

// Odd primes, to their spectrum.
template <int n, bool scaled = false, class V>
ZELK_INLINE void real_odd_forward(V (&x)[n], [[maybe_unused]] lane_type<V> factor = {}) {
  using T = lane_type<V>;
  constexpr int h = n / 2;
  V sum[h], difference[h];
#pragma GCC unroll 16
  for (int k = 0; k < h; ++k) {
    sum[k] = x[k + 1] + x[n - 1 - k];
    difference[k] = x[k + 1] - x[n - 1 - k];
    if constexpr (scaled) sum[k] = factor * sum[k], difference[k] = factor * difference[k];
  }
  const V x0 = scaled ? factor * x[0] : x[0];
  V total = sum[0];
#pragma GCC unroll 16
  for (int k = 1; k < h; ++k) total = total + sum[k];
  x[0] = total + x0;
#pragma GCC unroll 16
  for (int q = 1; q <= h; ++q) {
    V re = x0;
#pragma GCC unroll 16
    for (int k = 0; k < h; ++k) re = fma(broadcast<V>(odd_cosine<n, T>((k + 1) * q)), sum[k], re);
    const bool swapped = n == 5 && q == 1; // the order is fixed
    V im{};
#pragma GCC unroll 16
    for (int i = 0; i < h; ++i) {
      const int k = swapped ? 1 - i : i;
      const V sine = broadcast<V>(-odd_sine<n, T>((k + 1) * q));
      im = i == 0 ? sine * difference[k] : fma(sine, difference[k], im);
    }
    x[2 * q - 1] = re;
    x[2 * q] = im;
  }
}

// And back, times n.
template <int n, class V> ZELK_INLINE void real_odd_inverse(V (&x)[n]) {
  using T = lane_type<V>;
  constexpr int h = n / 2;
  const V x0 = x[0];
  V re[h], im[h];
#pragma GCC unroll 16
  for (int k = 0; k < h; ++k) re[k] = x[2 * k + 1], im[k] = x[2 * k + 2];
  V total = re[0];
#pragma GCC unroll 16
  for (int k = 1; k < h; ++k) total = total + re[k];
  x[0] = fma(broadcast<V>(2), total, x0);
#pragma GCC unroll 16
  for (int q = 1; q <= h; ++q) {
    V even{}, odd{};
#pragma GCC unroll 16
    for (int i = 0; i < h; ++i) {
      const int k = n == 5 && q == 1 ? 1 - i : i; // the order is fixed
      const V cosine = broadcast<V>(2 * odd_cosine<n, T>((k + 1) * q)),
              sine = broadcast<V>(-2 * odd_sine<n, T>((k + 1) * q));
      even = i == 0 ? cosine * re[k] : fma(cosine, re[k], even);
      odd = i == 0 ? sine * im[k] : fma(sine, im[k], odd);
    }
    even = even + x0;
    x[q] = even + odd;
    x[n - q] = even - odd;
  }
}

} // namespace zelk
