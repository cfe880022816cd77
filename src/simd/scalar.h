// Products and sums of single elements, real or complex.
#pragma once

#include "simd/reg.h"

namespace zelk {

// Of a complex product, a's real part is fused onto the other products, which are rounded.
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

} // namespace zelk
