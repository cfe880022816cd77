// Plain arithmetic on single elements of all four types.
#pragma once

#include <cmath>

#include "simd/element.h"

namespace zelk::test {

template <class T> T number(double re, double im = 0) {
  if constexpr (is_complex<T>)
    return {real_of<T>(re), real_of<T>(im)};
  else
    return T(re);
}

template <class T> T conjugate(T x) {
  if constexpr (is_complex<T>) x.im = -x.im;
  return x;
}

template <class T> T negated(T x) {
  if constexpr (is_complex<T>)
    return {-x.re, -x.im};
  else
    return -x;
}

template <class T> T sum_of(const T &x, const T &y) {
  if constexpr (is_complex<T>)
    return {x.re + y.re, x.im + y.im};
  else
    return x + y;
}

// Every product and every sum rounded.
template <class T> T product_of(const T &x, const T &y) {
  if constexpr (is_complex<T>)
    return {x.re * y.re - x.im * y.im, x.re * y.im + x.im * y.re};
  else
    return x * y;
}

// a * b and sum + a * b: complex ones fuse the products of a.re, and round those of a.im before they are added.
template <class T> T half_fused_product(T a, T b) {
  if constexpr (is_complex<T>)
    return {std::fma(a.re, b.re, -(a.im * b.im)), std::fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}
template <class T> T add_half_fused(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {std::fma(a.re, b.re, sum.re) - a.im * b.im, std::fma(a.re, b.im, sum.im) + a.im * b.re};
  else
    return std::fma(a, b, sum);
}

// Runs `check` with an element of each type.
template <class Check> void for_each_type(const Check &check) {
  check(float{});
  check(double{});
  check(zelk_complex_float{});
  check(zelk_complex_double{});
}

} // namespace zelk::test
