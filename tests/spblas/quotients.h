// Quotients in solves, and comparisons of what they leave.
#pragma once

#include <cmath>

#include "tests/support/bits.h"

namespace zelk::test {

// Complex numbers go through a wider type, and are divided or multiplied by the reciprocal of |d|².
template <class T> T divided(T x, T d, bool conjugated, bool by_reciprocal) {
  if constexpr (!is_complex<T>) {
    return by_reciprocal ? x * (1 / d) : x / d;
  } else {
    using W = std::conditional_t<std::is_same_v<T, zelk_complex_double>, long double, double>;
    const W re = d.re, im = conjugated ? -d.im : d.im, norm = re * re + im * im;
    const W p = x.re * re + x.im * im, q = x.im * re - x.re * im, by = 1 / norm;
    using R = real_of<T>;
    return by_reciprocal ? T{R(p * by), R(q * by)} : T{R(p / norm), R(q / norm)};
  }
}

// NaNs may have any bits.
template <class T> testing::AssertionResult same_numbers(std::vector<T> got, std::vector<T> want) {
  for (auto *all : {&got, &want}) {
    for (T &x : *all) {
      if constexpr (is_complex<T>)
        x = {std::isnan(x.re) ? real_of<T>(NAN) : x.re, std::isnan(x.im) ? real_of<T>(NAN) : x.im};
      else if (std::isnan(x))
        x = NAN;
    }
  }
  return same_bits(got, want);
}

} // namespace zelk::test
