// Factors L·U, and how their pivots divide: that depends on the order, the form of the system and the element type.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "rounding/products.h"

namespace zelk::lu {

enum class form { plain, transposed, conjugated };

template <class T> struct factors {
  int64_t n;
  const T *a;
  int64_t lda;
  T at(int64_t i, int64_t j) const { return load<T>(a + i + j * lda); }
  const T *column(int64_t j) const { return a + j * lda; }
};

// ---- quotients ----

// Real ones: small orders multiply by reciprocals, but for those that would be infinite.
template <class T> struct divisor {
  T value;
  bool divides;
  divisor() = default;
  divisor(T d, bool divides) : value(d), divides(divides || std::isinf(1 / d)) {
    if (!this->divides) value = 1 / d;
  }
  template <class V> V apply(V x) const { return divides ? x / broadcast<V>(value) : x * broadcast<V>(value); }
};

// How the two products of each part of t·conj(d) meet: the first fused onto the second, the other way round in the
// imaginary part, or both rounded.
enum class quotient_rounding { first_fused, crossed, rounded };

// Complex ones: t and d are divided by |d| first.
template <class T> struct scaled_divisor {
  using R = real_of<T>;
  R re, im, inverse, range;
  bool is_real_or_imaginary;

  scaled_divisor() = default;
  explicit scaled_divisor(T d) : range(1) {
    const auto modulus = [&] {
      R most = std::max(std::fabs(d.re), std::fabs(d.im));
      const R least = std::min(std::fabs(d.re), std::fabs(d.im));
      if (std::isnan(d.re) || std::isnan(d.im)) return std::numeric_limits<R>::quiet_NaN();
      is_real_or_imaginary = least == 0;
      if (least != 0) {
        const R ratio = least / most;
        most *= std::sqrt(fma<R>(ratio, ratio, 1));
      }
      return most;
    };
    is_real_or_imaginary = false;
    inverse = 1 / modulus();
    // Where the reciprocal leaves the range, both numbers are moved into its middle.
    const bool finite = std::isfinite(d.re) && std::isfinite(d.im) && !is_zero(d);
    if (finite && !std::isnormal(inverse)) {
      range = std::fabs(d.re) < 1 && std::fabs(d.im) < 1 ? R(0x1p60) : R(0x1p-4);
      d = {d.re * range, d.im * range};
      inverse = 1 / modulus();
    }
    re = d.re * inverse;
    im = d.im * inverse;
  }

  // Elements with their parts apart, too.
  template <class E> E apply(E t, quotient_rounding how) const {
    const auto all = [](R part) { return broadcast<real_of<E>>(part); };
    const auto re = all(this->re), im = all(this->im), inverse = all(this->inverse), range = all(this->range);
    t = {t.re * inverse, t.im * inverse};
    E x;
    if (how == quotient_rounding::rounded)
      x = {t.re * re + t.im * im, t.im * re - t.re * im};
    else if (how == quotient_rounding::first_fused)
      x = {fma(t.re, re, t.im * im), fma(t.im, re, -(t.re * im))};
    else
      x = {fma(t.re, re, t.im * im), fma(-t.re, im, t.im * re)};
    return {x.re * range, x.im * range};
  }
};

// Which rounding column j of so many takes.
template <class T>
quotient_rounding rounding_of(form f, int64_t n, int64_t j, int64_t columns, bool is_real_or_imaginary) {
  using enum quotient_rounding;
  if constexpr (std::is_same_v<T, zelk_complex_double>) {
    return f == form::plain && n > 2 ? rounded : first_fused;
  } else {
    if (n > 1) return f == form::plain ? first_fused : crossed;
    const bool behind_fours = j >= columns / 4 * 4;
    if (f == form::plain) return is_real_or_imaginary && columns <= 64 && behind_fours ? crossed : first_fused;
    return (f == form::transposed && columns > 64) || behind_fours || j % 4 == 0 ? first_fused : crossed;
  }
}

} // namespace zelk::lu
