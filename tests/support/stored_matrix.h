// Matrices and vectors as callers store them, with NaN between their elements.
#pragma once

#include <algorithm>
#include <functional>

#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/vectors.h"

namespace zelk::test {

// Elements of a matrix anywhere in an array that ends with the last of them; NaN between them.
template <class T> struct stored_matrix {
  std::function<int64_t(int64_t, int64_t)> position;
  std::vector<T> data;
  T operator()(int64_t i, int64_t j) const { return data[position(i, j)]; }
  T &operator()(int64_t i, int64_t j) { return data[position(i, j)]; }
};
// `holds` names the elements that are stored.
template <class T, class Position, class Holds>
stored_matrix<T> make_matrix(int64_t m, int64_t n, Position position, Holds holds, const std::vector<T> &values) {
  int64_t size = 0;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i)
      if (holds(i, j)) size = std::max(size, position(i, j) + 1);
  stored_matrix<T> a{position, nans<T>(size)};
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i)
      if (holds(i, j)) a(i, j) = values[i + j * m];
  return a;
}

// A triangle of order n, in full storage with ld > n or packed.
template <class T> stored_matrix<T> make_triangle(bool upper, bool packed, int64_t n, const std::vector<T> &values) {
  const auto position = [=](int64_t i, int64_t j) {
    if (!packed) return i + j * (n + 3);
    return i + (upper ? j * (j + 1) / 2 : j * (2 * n - j - 1) / 2);
  };
  return make_matrix<T>(
      n, n, position, [=](int64_t i, int64_t j) { return upper ? i <= j : i >= j; }, values);
}

// Logical elements at their places in a caller's vector, NaN between them; and back.
template <class T> std::vector<T> spread(const std::vector<T> &logical, int64_t inc) {
  const int64_t n = logical.size();
  std::vector<T> all = nans<T>(elements_needed(n, inc));
  for (int64_t i = 0; i < n; ++i) all[at(i, n, inc)] = logical[i];
  return all;
}
template <class T> std::vector<T> gathered(const guarded<T> &x, int64_t n, int64_t inc) {
  const std::vector<T> all = x.values(); // x may lie at an odd address
  std::vector<T> logical(n);
  for (int64_t i = 0; i < n; ++i) logical[i] = all[at(i, n, inc)];
  return logical;
}

} // namespace zelk::test
