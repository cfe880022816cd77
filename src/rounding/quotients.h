// Quotients. A complex one is x·conj(d) / |d|², formed in a type so wide that no square overflows or vanishes: double
// for single precision, extended precision for double.
#pragma once

#include "rounding/products.h"

namespace zelk {

template <class T> using quotient_type = std::conditional_t<std::is_same_v<real_of<T>, float>, double, long double>;

// What a number is divided by, made ready once for many of them. It divides, or multiplies by a reciprocal: that of
// |d|² for complex types.
template <class T, class Wide = quotient_type<T>> struct pivot {
  T value;
  bool divides;
  pivot(T d, bool divides) : value(divides ? d : 1 / d), divides(divides) {}

  template <class V> ZELK_INLINE V apply(V x) const {
    return divides ? x / broadcast<V>(value) : x * broadcast<V>(value);
  }
};

template <class T, class Wide>
requires is_complex<T>
struct pivot<T, Wide> {
  Wide re, im, norm;
  bool divides;
  pivot(T d, bool divides) : re(d.re), im(d.im), norm(re * re + im * im), divides(divides) {
    if (!divides) norm = 1 / norm;
  }

  ZELK_INLINE T apply(T x) const {
    using R = real_of<T>;
    const Wide x_re = x.re, x_im = x.im, p = x_re * re + x_im * im, q = x_im * re - x_re * im;
    return divides ? T{R(p / norm), R(q / norm)} : T{R(p * norm), R(q * norm)};
  }
};

// Both parts divided.
template <class T> ZELK_INLINE T quotient(T x, T d) { return pivot<T>(d, true).apply(x); }
// Both parts times the reciprocal of |d|². Real types multiply by 1 / d.
template <class T> ZELK_INLINE T quotient_by_reciprocal(T x, T d) { return pivot<T>(d, false).apply(x); }

// Smith's form for complex numbers, in their own precision: the divisor's larger part is taken out before anything is
// squared.
template <class T> ZELK_INLINE T smith_quotient(T x, T d) {
  if (abs(d.im) >= abs(d.re)) {
    const auto r = d.re / d.im, norm = (r * r + 1) * d.im;
    return {(x.re * r + x.im) / norm, (x.im * r - x.re) / norm};
  }
  const auto r = d.im / d.re, norm = (r * r + 1) * d.re;
  return {(x.re + x.im * r) / norm, (x.im - x.re * r) / norm};
}

// 1 / d, complex ones by the reciprocal of |d|².
template <class T, class Wide = quotient_type<T>> ZELK_INLINE T reciprocal(T d) {
  if constexpr (is_complex<T>)
    return pivot<T, Wide>(d, false).apply({1, 0});
  else
    return 1 / d;
}

} // namespace zelk
