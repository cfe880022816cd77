// Dense matrices row by row: models of sparse ones and of their products.
#pragma once

#include <vector>

#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "zelk_avx2/sparse.h"

namespace zelk::test {

// Keeps entry (i, j) at i * cols + j and serves as the plain reference: `apply` makes the
// transposed copy and operator* the product, which needs a.cols equal to b.rows. The product adds
// onto the zeros that the constructor puts into `elements`.
template <class T> struct dense_matrix {
  int64_t rows, cols;
  std::vector<T> elements; // row by row
  dense_matrix(int64_t rows, int64_t cols) : rows(rows), cols(cols), elements(size_t(rows) * cols) {}
  T &operator()(int64_t i, int64_t j) { return elements[size_t(i) * cols + j]; }
  const T &operator()(int64_t i, int64_t j) const { return elements[size_t(i) * cols + j]; }
  testing::AssertionResult operator==(const dense_matrix &other) const {
    // Shapes are compared first, since 2 by 3 and 3 by 2 have equally many elements.
    if (rows == other.rows && cols == other.cols) return same_bits(elements, other.elements);
    return testing::AssertionFailure() << rows << " by " << cols << " instead of " << other.rows << " by "
                                       << other.cols;
  }
};

template <class T> dense_matrix<T> apply(int32_t operation, const dense_matrix<T> &a) {
  if (operation == sparse_as_is) return a;
  // Any operation but sparse_as_is transposes; only sparse_conjugate_transposed conjugates as
  // well.
  dense_matrix<T> t(a.cols, a.rows);
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t j = 0; j < a.cols; ++j)
      t(j, i) = operation == sparse_conjugate_transposed ? conjugate(a(i, j)) : a(i, j);
  }
  return t;
}

template <class T> dense_matrix<T> operator*(const dense_matrix<T> &a, const dense_matrix<T> &b) {
  dense_matrix<T> c(a.rows, b.cols);
  for (int64_t i = 0; i < a.rows; ++i) {
    // With k outside j, c(i, j) still gets its addends in the order of k.
    for (int64_t k = 0; k < a.cols; ++k) {
      for (int64_t j = 0; j < b.cols; ++j) c(i, j) = sum_of(c(i, j), product_of(a(i, k), b(k, j)));
    }
  }
  return c;
}

} // namespace zelk::test
