// What a descriptor makes of a stored matrix.
#pragma once

#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// The matrix that is meant where `a` is stored: one triangle may stand for both, and the diagonal for ones.
template <class T> dense_matrix<T> meant(const dense_matrix<T> &a, const sparse_descr &descr) {
  const int32_t type = descr.type >= sparse_block_triangular ? descr.type - 2 : descr.type;
  if (type == sparse_general) return a;
  const bool one_triangle = descr.fill == sparse_lower || descr.fill == sparse_upper;
  const bool mirrored = type == sparse_symmetric || type == sparse_hermitian;
  const bool unit = type == sparse_diagonal ? descr.diag == sparse_unit : descr.diag != sparse_non_unit;
  dense_matrix<T> full(a.rows, a.cols);
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < a.cols; ++j) {
      T &to = full(i, j);
      const bool stored = descr.fill == sparse_lower ? j < i : j > i;
      if (i == j)
        to = unit ? zelk::number<T>(1) : a(i, j);
      else if (mirrored && (stored || !one_triangle))
        to = a(i, j);
      else if (mirrored)
        to = type == sparse_hermitian ? conjugate(a(j, i)) : a(j, i);
      else if (type == sparse_triangular && stored)
        to = a(i, j);
    }
    if constexpr (is_complex<T>) {
      if (type == sparse_hermitian && one_triangle) full(i, i).im = 0;
    }
  }
  return full;
}

} // namespace zelk::test::ZELK_WIDTH
