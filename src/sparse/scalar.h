// Products and sums of single elements, real or complex. A complex product rounds one product of each part and fuses
// the other one into it.
#pragma once

#include "simd/reg.h"

namespace zelk {

template <class T> ZELK_INLINE T times(T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, -(a.im * b.im)), fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}

template <class T> ZELK_INLINE T plus(T a, T b) {
  if constexpr (is_complex<T>)
    return {a.re + b.re, a.im + b.im};
  else
    return a + b;
}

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
