// Half spectra of real numbers: the spectrum X_k of n real numbers takes n numbers, X_0, then for even n X_(n/2), then
// Re X_1, Im X_1, Re X_2 ...; X_(n-k) is the conjugate of X_k.
#pragma once

#include "kpx/radix/transform.h"

namespace zelk {

// X_k from a spectrum, for any k < n.
template <int n, class V> ZELK_INLINE split<V> harmonic(const V (&x)[n], int k) {
  if (k == 0) return {x[0], V{}};
  if (2 * k == n) return {x[1], V{}};
  if (2 * k > n) return {x[2 * (n - k) - n % 2], -x[2 * (n - k) - n % 2 + 1]};
  return {x[2 * k - n % 2], x[2 * k - n % 2 + 1]};
}
template <int n, class V> ZELK_INLINE void set_harmonic(V (&x)[n], int k, split<V> z) {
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

} // namespace zelk
