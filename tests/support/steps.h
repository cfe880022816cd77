// The steps of rounding/steps.h that models need most, as plainly as they can be said, one number at a time, and how
// partial sums meet. tests/support/elements.h has the plain products.
#pragma once

#include <cmath>
#include <vector>

#include "tests/support/elements.h"

namespace zelk::test {

// sum + a·x with every product rounded, or with every product fused.
template <class T> T add_rounded(T sum, T a, T x) {
  if constexpr (is_complex<T>)
    return {(sum.re + x.re * a.re) - x.im * a.im, (sum.im + x.re * a.im) + a.re * x.im};
  else
    return sum + a * x;
}
template <class T> T add_fused(T sum, T a, T x) {
  if constexpr (is_complex<T>)
    return {std::fma(-a.im, x.im, std::fma(x.re, a.re, sum.re)), std::fma(a.re, x.im, std::fma(x.re, a.im, sum.im))};
  else
    return std::fma(a, x, sum);
}

// sum + conj(a)·x in double, rounded to single once.
inline float add_in_double(float sum, float a, float x) { return float(std::fma(double(a), double(x), double(sum))); }
inline zelk_complex_float add_in_double(zelk_complex_float sum, zelk_complex_float a, zelk_complex_float x) {
  const double re = std::fma(double(x.im), double(a.im), double(x.re) * a.re);
  const double im = std::fma(double(x.im), double(a.re), -(double(x.re) * a.im));
  return {float(sum.re + re), float(sum.im + im)};
}

// Partial sums that meet in halves, the later half added to the earlier one.
template <class T> T meet(std::vector<T> sums) {
  for (size_t half = sums.size() / 2; half > 0; half /= 2) {
    for (size_t j = 0; j < half; ++j) sums[j] = sum_of(sums[j], sums[j + half]);
  }
  return sums[0];
}
// The last four meet as neighbours.
template <class T> T meet_as_neighbours(std::vector<T> sums) {
  for (; sums.size() > 4; sums.resize(sums.size() / 2)) {
    for (size_t j = 0; j < sums.size() / 2; ++j) sums[j] = sum_of(sums[j], sums[j + sums.size() / 2]);
  }
  return sum_of(sum_of(sums[0], sums[1]), sum_of(sums[2], sums[3]));
}

} // namespace zelk::test
