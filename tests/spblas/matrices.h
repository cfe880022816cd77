// Sparse test matrices of the classic families.
#pragma once

#include "rounding/products.h"
#include "tests/support/sparse_rows.h"

namespace zelk::ZELK_WIDTH::test {

// For comparisons by value, whatever the signs of zeros.
template <class T> std::vector<real_of<T>> numbers_in(const std::vector<T> &all) {
  std::vector<real_of<T>> numbers(all.size() * parts<T>);
  if (!all.empty()) std::memcpy(numbers.data(), all.data(), all.size() * sizeof(T));
  return numbers;
}

} // namespace zelk::ZELK_WIDTH::test
