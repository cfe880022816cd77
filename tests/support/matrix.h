// Matrices by columns, and the product in three loops.
#pragma once

#include <cstdint>
#include <vector>

#include "tests/support/elements.h"
#include "tests/support/fill.h"

namespace zelk::test {

// An element in a wider type.
template <class W, class T> W widened(const T &x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}

// op(X) of a stored matrix: letters N, T and C in either case.
template <class T> struct matrix_view {
  const T *base;
  int64_t ld;
  char letter = 'N';
  T operator()(int64_t i, int64_t j) const {
    const char upper = letter & ~0x20;
    if (upper == 'N') return base[i + j * ld];
    const T x = base[j + i * ld];
    return upper == 'C' ? conjugate(x) : x;
  }
};

// alpha * A * B + beta * C, element by element; beta = 0 doesn't read C. With whole numbers it is exact.
template <class T> std::vector<T> multiplied(int64_t m, int64_t n, int64_t k, T alpha, matrix_view<T> a,
                                             matrix_view<T> b, T beta, const std::vector<T> &c, int64_t ldc) {
  std::vector<T> result = c, left(m * k), sums(m);
  const T zero = {};
  const bool clears = std::memcmp(&beta, &zero, sizeof(T)) == 0;
  for (int64_t p = 0; p < k; ++p) {
    for (int64_t i = 0; i < m; ++i) left[i + p * m] = a(i, p);
  }
  for (int64_t j = 0; j < n; ++j) {
    sums.assign(m, zero);
    for (int64_t p = 0; p < k; ++p) {
      const T *column = left.data() + p * m, factor = b(p, j);
      for (int64_t i = 0; i < m; ++i) sums[i] = sum_of(sums[i], product_of(column[i], factor));
    }
    for (int64_t i = 0; i < m; ++i) {
      T &to = result[i + j * ldc];
      to = clears ? product_of(alpha, sums[i]) : sum_of(product_of(alpha, sums[i]), product_of(beta, to));
    }
  }
  return result;
}

} // namespace zelk::test
