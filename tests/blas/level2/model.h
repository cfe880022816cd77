// Level-2 operations once more on single elements, in the order that fixes their bits. Matrices are functions
// a(i, j), vectors are contiguous.
#pragma once

#include "tests/blas/level1/vectors.h"
#include "tests/support/steps.h"
#include "tests/support/stored_matrix.h"
#include "tests/support/sums.h"
#include "zelk_avx2/level2.h"

namespace zelk::test {

template <class T> T add_scaled(T y, T alpha, T sum) {
  if constexpr (is_complex<T>)
    return sum_of(y, product_of(sum, alpha));
  else
    return std::fma(alpha, sum, y);
}

// One of the partial sums of a dot product.
template <class A, class T> struct partial_sum {
  T plain{};
  real_of<T> s[4] = {}; // re * re, im * im, re * im, im * re
  void add(A a, T x) {
    if constexpr (is_complex<A>) {
      s[0] = std::fma(a.re, x.re, s[0]);
      s[1] = std::fma(a.im, x.im, s[1]);
      s[2] = std::fma(a.re, x.im, s[2]);
      s[3] = std::fma(a.im, x.re, s[3]);
    } else if constexpr (is_complex<T>) {
      plain = {std::fma(a, x.re, plain.re), std::fma(a, x.im, plain.im)};
    } else {
      plain = std::fma(a, x, plain);
    }
  }
  partial_sum operator+(const partial_sum &o) const {
    return {sum_of(plain, o.plain), {s[0] + o.s[0], s[1] + o.s[1], s[2] + o.s[2], s[3] + o.s[3]}};
  }
  T total(bool conjugates) const {
    if constexpr (is_complex<A>)
      return conjugates ? T{s[0] + s[1], s[2] - s[3]} : T{s[0] - s[1], s[2] + s[3]};
    else
      return plain;
  }
};
// Of a(i) and x(i), i < n.
template <class A, class T, class Column, class X>
partial_sum<A, T> dot(int64_t n, Column a, X x, partial_sum<A, T> start = {}) {
  const auto add = [&](partial_sum<A, T> &sum, int64_t i) { sum.add(a(i), x(i)); };
  return sum_in_halves<partial_sum<A, T>>(32 / sizeof(T), 1, n, add, start)[0];
}

// The sum of `count` products a(k) * f(k), as plain products and symmetric ones add it to y. Complex ones add up the
// products with f.im apart, or in one chain.
template <class A, class T, class Row> T row_sum(int count, bool apart, Row a, const std::vector<T> &f) {
  if constexpr (!is_complex<A> && is_complex<T>) {
    T sum = {a(0) * f[0].re, a(0) * f[0].im};
    for (int k = 1; k < count; ++k) sum = {std::fma(a(k), f[k].re, sum.re), std::fma(a(k), f[k].im, sum.im)};
    return sum;
  } else if constexpr (!is_complex<A>) {
    T sum = a(0) * f[0];
    for (int k = 1; k < count; ++k) sum = std::fma(a(k), f[k], sum);
    return sum;
  } else {
    T p = {a(0).re * f[0].re, a(0).im * f[0].re}, q = {-a(0).im * f[0].im, a(0).re * f[0].im};
    if (!apart) p = {std::fma(-a(0).im, f[0].im, p.re), std::fma(a(0).re, f[0].im, p.im)};
    for (int k = 1; k < count; ++k) {
      if (apart) {
        p = {std::fma(a(k).re, f[k].re, p.re), std::fma(a(k).im, f[k].re, p.im)};
        q = {std::fma(-a(k).im, f[k].im, q.re), std::fma(a(k).re, f[k].im, q.im)};
      } else {
        p = add_fused(p, a(k), f[k]);
      }
    }
    return apart ? sum_of(p, q) : p;
  }
}

} // namespace zelk::test
