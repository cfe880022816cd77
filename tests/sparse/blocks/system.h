// A system of blocks in which Gauss-Seidel steps have one right answer.
#pragma once

#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

constexpr index_t rows = 7;

// Everything is a whole number: diagonal blocks are I + N with N² = 0, so that their inverses are I - N.
template <class T> struct block_system {
  index_t size;
  dense_matrix<T> a;
  std::vector<T> inverses;

  explicit block_system(index_t size) : size(size), a(rows * size, rows * size), inverses(rows * size * size) {
    random_source random(size);
    const auto one = [&] { return number<T>(random.below(2) * 2 - 1, random.below(2)); };
    for (index_t i = 0; i < rows; ++i) {
      for (index_t j = 0; j < rows; ++j) {
        if (i != j && (i == 4 || random.below(3) > 0)) continue; // row 4 has its diagonal alone
        for (index_t r = 0; r < size; ++r) {
          if (i != j) a(i * size + r, j * size + random.below(size)) = one();
          T *const inverse = &inverses[(i * size + r) * size];
          if (i == j) a(i * size + r, j * size + r) = inverse[r] = number<T>(1);
          if (i == j && r % 2 == 0 && r + 1 < size) {
            const index_t c = random.below(size / 2) * 2 + 1;
            a(i * size + r, j * size + c) = one();
            inverse[c] = negated(a(i * size + r, j * size + c));
          }
        }
      }
    }
  }

  std::vector<T> residual(const std::vector<T> &b, const std::vector<T> &v) const {
    std::vector<T> r = b;
    for (index_t i = 0; i < a.rows; ++i) {
      for (index_t j = 0; j < a.cols; ++j) r[i] = sum_of(r[i], negated(product_of(a(i, j), v[j])));
    }
    return r;
  }
  // v := what solves block row i with all others as they are.
  void solve_row(index_t i, const std::vector<T> &b, std::vector<T> &v) const {
    const std::vector<T> r = residual(b, v);
    for (index_t k = 0; k < size; ++k) {
      T &to = v[i * size + k];
      for (index_t c = 0; c < size; ++c)
        to = sum_of(to, product_of(inverses[(i * size + k) * size + c], r[i * size + c]));
    }
  }
  // A symmetric Gauss-Seidel step from v.
  std::vector<T> smoothed(const std::vector<T> &b, std::vector<T> v) const {
    for (index_t i = 0; i < rows; ++i) solve_row(i, b, v);
    for (index_t i = rows; i-- > 0;) solve_row(i, b, v);
    return v;
  }
};

} // namespace zelk::test::ZELK_WIDTH
