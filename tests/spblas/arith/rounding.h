// The scalar model of a complex product's roundings, and sparse matrices for it. On whole numbers all forms agree.
#pragma once

#include <cmath>

#include "tests/spblas/three_arrays.h"
#include "tests/support/steps.h"

namespace zelk::ZELK_WIDTH::test {

using elements = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;
template <class T> inline constexpr bool is_double_complex = std::is_same_v<T, zelk_complex_double>;

// Of the four products of a complex one: which are fused, which rounded by themselves.
enum class rounds { fused, second_part, first_part, product };

// sum + a * b
template <class T> T add(rounds how, T a, T b, T sum) {
  if constexpr (!is_complex<T>) {
    return how == rounds::product ? sum + a * b : std::fma(a, b, sum);
  } else {
    if (how == rounds::fused) return add_fused(sum, a, b);
    if (how == rounds::second_part) return add_half_fused(sum, b, a);
    if (how == rounds::first_part)
      return {std::fma(-a.im, b.im, sum.re + a.re * b.re), std::fma(a.re, b.im, sum.im + a.im * b.re)};
    const T p = half_fused_product(a, b);
    return {sum.re + p.re, sum.im + p.im};
  }
}

template <class T> sparse_matrix<T> transposed(const sparse_matrix<T> &a, bool conjugates = false) {
  sparse_matrix<T> b{a.columns, a.rows, a.base, {}, {}, {index_t(a.base)}};
  for (int64_t j = 0; j < a.columns; ++j) {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p) {
        if (a.indices[p] - a.base != j) continue;
        b.indices.push_back(i + a.base);
        b.values.push_back(conjugates ? conjugate(a.values[p]) : a.values[p]);
      }
    }
    b.pointers.push_back(b.values.size() + a.base);
  }
  return b;
}

} // namespace zelk::ZELK_WIDTH::test
