// Arithmetic on single elements, real or complex.
#pragma once

#include "simd/scalar.h"

namespace zelk {

// sum + a·b: real types round once, complex ones round the product first.
template <class T> ZELK_INLINE T times_plus(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return plus(sum, times(a, b));
  else
    return fma(a, b, sum);
}

template <class T> ZELK_INLINE T from_real(real_of<T> x) {
  if constexpr (is_complex<T>)
    return {x, 0};
  else
    return x;
}

template <class T> ZELK_INLINE T conjugate(T x) {
  if constexpr (is_complex<T>) x.im = -x.im;
  return x;
}

template <class T> ZELK_INLINE bool is_zero(T a) {
  if constexpr (is_complex<T>)
    return a.re == 0 && a.im == 0;
  else
    return a == 0;
}

} // namespace zelk
