// Quotients. A complex one is x·conj(d) / |d|², formed in a type so wide that no square overflows or vanishes: double
// for single precision, extended precision for double.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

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
  // The elements of a register.
  template <register_type V> ZELK_INLINE V apply(V x) const {
    if constexpr (!std::is_same_v<Wide, double>) {
      T each[sizeof(V) / sizeof(T)];
      store(each, x);
      for (T &e : each) e = apply(e);
      return load<V>(each);
    } else if constexpr (lanes<V> == 8) {
      return join(apply(low_half(x)), apply(high_half(x)));
    } else {
      using D = reg<double, lanes<V>>;
      const D wide = convert<D>(x), p = wide * broadcast<D>(re) + swap_pairs(wide) * broadcast_pair<D>(im, -im);
      return convert<V>(divides ? p / broadcast<D>(norm) : p * broadcast<D>(norm));
    }
  }
};

// Both parts divided.
template <class T> ZELK_INLINE T quotient(T x, T d) { return pivot<T>(d, true).apply(x); }
// Both parts times the reciprocal of |d|². Real types multiply by 1 / d.
template <class T> ZELK_INLINE T quotient_by_reciprocal(T x, T d) { return pivot<T>(d, false).apply(x); }

// 1 / x would be infinite, or for a double complex number of the largest exponent 0.
template <class T> bool lacks_reciprocal(T x) {
  using R = real_of<T>;
  const auto subnormal = [](R part) { return std::fpclassify(part) == FP_SUBNORMAL; };
  if constexpr (is_complex<T>) {
    const auto huge = [](R part) { return sizeof(R) == 8 && std::isfinite(part) && std::abs(part) >= R(0x1p1023); };
    return subnormal(x.re) || subnormal(x.im) || huge(x.re) || huge(x.im);
  } else {
    return subnormal(x);
  }
}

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

// 1 / d by Smith's method with one more product: (t² + 1) times the larger part. 1 / 0 has an infinite imaginary part.
template <class T> ZELK_INLINE T smith_reciprocal(T d) {
  if (d.re == 0) return {0, -1 / d.im};
  if (d.im == 0) return {1 / d.re, 0};
  if (std::abs(d.im) >= std::abs(d.re)) {
    const auto r = d.re / d.im, q = 1 / (fma(r, r, decltype(d.re)(1)) * d.im);
    return {r * q, -q};
  }
  const auto r = d.im / d.re, q = 1 / (fma(r, r, decltype(d.re)(1)) * d.re);
  return {q, -(r * q)};
}

// 1 / d for a single complex number, in double: the square of the imaginary part is fused onto the other one, which is
// rounded. 1 / 0 is NaN in both parts.
ZELK_INLINE zelk_complex_float reciprocal_in_double(zelk_complex_float d) {
  const double re = d.re, im = d.im, q = 1 / fma(im, im, re * re);
  return {float(re * q), -float(im * q)};
}

// Smith's method, for double complex numbers: with t, the smaller part of d over the larger one, no square is formed.
// Of equal parts the imaginary one counts as the larger. Near the end of the range both numbers are made smaller first.
struct smith_pivot {
  double t, e, shrink;
  bool imaginary;

  explicit smith_pivot(zelk_complex_double d) : shrink(1), imaginary(std::fabs(d.im) >= std::fabs(d.re)) {
    if (std::fabs(imaginary ? d.im : d.re) >= std::numeric_limits<double>::max() / 2) {
      shrink = 0.25;
      d = {d.re * shrink, d.im * shrink};
    }
    t = imaginary ? d.re / d.im : d.im / d.re;
    e = imaginary ? fma(t, d.re, d.im) : fma(t, d.im, d.re);
  }
  // The reciprocal would lose digits.
  bool is_near_overflow() const { return shrink != 1; }

  zelk_complex_double reciprocal() const {
    const double w = 1 / e;
    return imaginary ? zelk_complex_double{t * w, -w} : zelk_complex_double{w, -t * w};
  }
  zelk_complex_double apply(zelk_complex_double x) const {
    if (shrink != 1) x = {x.re * shrink, x.im * shrink};
    if (imaginary) return {fma(t, x.re, x.im) / e, fma(t, x.im, -x.re) / e};
    return {fma(t, x.im, x.re) / e, fma(-t, x.re, x.im) / e};
  }
};

// The same for both precisions, with the real part as the larger of two equal ones. apply() multiplies by a reciprocal
// instead of dividing, and reciprocal() is there for split registers, too.
template <class T> struct smith_factor {
  using R = real_of<T>;
  R t, s, shrink;
  decltype(R{} >= R{}) real;

  explicit smith_factor(T d) : real(abs(d.re) >= abs(d.im)) {
    using number = lane_type<R>;
    R larger = real ? d.re : d.im, smaller = real ? d.im : d.re;
    const R limit = broadcast<R>(std::numeric_limits<number>::max() / 2), one = broadcast<R>(1);
    shrink = abs(larger) >= limit ? broadcast<R>(number(0.25)) : one;
    larger = larger * shrink;
    smaller = smaller * shrink;
    t = smaller / larger;
    s = one / fma(t, smaller, larger);
  }
  T reciprocal() const {
    const R w = s * shrink, other = t * w;
    return {real ? w : other, real ? -other : -w};
  }
  T apply(T x) const {
    if (shrink != 1) x = {x.re * shrink, x.im * shrink};
    if (real) return {(x.re + t * x.im) * s, (x.im - t * x.re) * s};
    return {fma(t, x.re, x.im) * s, fma(t, x.im, -x.re) * s};
  }
};

// A reciprocal by Smith's method with nothing fused, both parts divided.
template <class T> inline T divided_reciprocal(T d) {
  using R = real_of<T>;
  if constexpr (!is_complex<T>) {
    return 1 / d;
  } else {
    const R larger = std::max(std::fabs(d.re), std::fabs(d.im));
    if (larger >= std::numeric_limits<R>::max() / 2 && std::isfinite(larger)) {
      const T x = divided_reciprocal<T>({d.re / 4, d.im / 4});
      return {x.re / 4, x.im / 4};
    }
    if (std::fabs(d.re) >= std::fabs(d.im)) {
      const R t = d.im / d.re, e = d.re + d.im * t;
      return {(1 + 0 * t) / e, (0 - t) / e};
    }
    const R t = d.re / d.im, e = d.im + d.re * t;
    return {(t + 0) / e, (0 * t - 1) / e};
  }
}

} // namespace zelk
