// Products on their way into a sum. Real elements fuse them. A complex product has four real ones, and the kernels fix
// which of them are fused and which are rounded by themselves; the names tell.
#pragma once

#include "simd/scalar.h"

namespace zelk {

// a * b + sum with every product fused.
template <class T> ZELK_INLINE T add_fused(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return {fma(-a.im, b.im, fma(a.re, b.re, sum.re)), fma(a.re, b.im, fma(a.im, b.re, sum.im))};
  else
    return fma(a, b, sum);
}

// a * b + sum: the products of b's real part are fused, those of its imaginary part rounded and added last.
template <class T> ZELK_INLINE T add_half_fused(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, sum.re) - a.im * b.im, fma(a.im, b.re, sum.im) + a.re * b.im};
  else
    return fma(a, b, sum);
}

// conj(a) * b + sum: the products of b's real part are rounded and added first, the others fused.
template <class T> ZELK_INLINE T add_conjugate(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return {fma(a.im, b.im, sum.re + a.re * b.re), fma(a.re, b.im, sum.im - a.im * b.re)};
  else
    return fma(a, b, sum);
}

// a * b + sum, where the imaginary part adds its sum last, to the finished product.
template <class T> ZELK_INLINE T add_late(T a, T b, T sum) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, sum.re) - a.im * b.im, fma(a.im, b.re, a.re * b.im) + sum.im};
  else
    return fma(a, b, sum);
}

} // namespace zelk
