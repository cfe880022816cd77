// Models of how smoothers round the sum of a row, for real types.
#pragma once

#include <vector>

#include "rounding/orders.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/sums.h"

namespace zelk::test {

// The numbers of a row and what they are multiplied by. Some products are zeros of either sign, or all.
template <class T> struct row_numbers {
  std::vector<T> a, x;
  row_numbers(size_t count, uint64_t seed, bool zeros)
      : a(rough_numbers<T>(count, seed)), x(rough_numbers<T>(count, seed + 99)) {
    for (size_t k = 0; k < count; ++k) {
      if (zeros || k % 5 == 3) a[k] = k % 2 ? T(0) : T(-0.0);
    }
  }
};

template <class T> T subtract_in_order(row_sum how, T sum, const row_numbers<T> &row) {
  std::vector<term<T>> terms;
  for (size_t k = 0; k < row.a.size(); ++k) terms.push_back({-row.a[k], row.x[k]});
  return add_up<T>(how, terms, sum);
}

// Whole groups of four, then the others from the last on. The compiler would turn a negated std::fma() into another
// one, whose zeros have other signs.
template <class T> T subtract_by_fours(T sum, const row_numbers<T> &row, size_t from = 0) {
  const auto &[a, x] = row;
  size_t k = from;
  for (; k + 4 <= a.size(); k += 4) {
    T group = a[k + 1] * x[k + 1];
    group = zelk::fma(a[k], x[k], group);
    group = zelk::fma(a[k + 2], x[k + 2], group);
    sum = sum + zelk::fma(-a[k + 3], x[k + 3], -group);
  }
  for (size_t last = a.size(); last-- > k;) sum = zelk::fma(-a[last], x[last], sum);
  return sum;
}

} // namespace zelk::test
