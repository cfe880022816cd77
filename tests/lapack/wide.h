// Matrices in a wider type, for results that are multiplied out.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <vector>

#include "simd/element.h"

namespace zelk::test {

using wide = std::complex<long double>;

template <class T> wide wide_of(T x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}
template <class T> double precision() { return std::numeric_limits<real_of<T>>::epsilon(); }

// The largest difference, as a number: zeros of both signs are equal. A NaN is infinitely far from everything.
template <class T> double distance_of(const std::vector<T> &a, const std::vector<T> &b) {
  long double most = a.size() == b.size() ? 0 : INFINITY;
  for (size_t i = 0; i < a.size() && i < b.size(); ++i) {
    const long double d = std::abs(wide_of(a[i]) - wide_of(b[i]));
    most = std::isnan(d) ? INFINITY : std::max(most, d);
  }
  return most;
}

struct wide_matrix {
  int64_t n;
  std::vector<wide> x;
  explicit wide_matrix(int64_t n) : n(n), x(n * n) {}
  wide &operator()(int64_t i, int64_t j) { return x[i + j * n]; }
  long double distance(const wide_matrix &other) const {
    long double most = 0;
    for (size_t i = 0; i < x.size(); ++i) {
      const long double d = std::abs(x[i] - other.x[i]);
      if (!(d <= most)) most = d; // a NaN, too
    }
    return most;
  }
};

} // namespace zelk::test
