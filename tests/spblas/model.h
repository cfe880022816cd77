// The orders of summation once more, as plainly as they can be said: terms one by one into a row of partial sums.
#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "spblas/row_sum.h"

namespace zelk::test {

template <class T> struct term {
  T a, b;
  bool counts = true; // others leave their partial sum alone
};

template <class T> T add_up(row_sum how, const std::vector<term<T>> &terms, std::optional<T> start = {}) {
  auto add = [&](T &sum, size_t i, bool rounded) {
    const auto [a, b, counts] = terms[i];
    if (counts) sum = rounded ? sum + a * b : std::fma(a, b, sum);
  };
  const size_t n = terms.size();
  size_t i = 0;
  T total = start.value_or(0);
  if (how.block && n >= size_t(how.smallest())) {
    std::vector<T> sums(how.sums);
    auto halve_to = [&](size_t wanted) {
      while (sums.size() > wanted) {
        const size_t half = sums.size() / 2;
        for (size_t j = 0; j < half; ++j) sums[j] += sums[j + half];
        sums.resize(half);
      }
    };
    while (n - i >= size_t(how.block)) {
      for (int j = 0; j < how.block; ++j) add(sums[j % how.sums], i++, how.rounded_blocks);
    }
    if (how.quarters) {
      const size_t q = sums.size() / 4;
      for (size_t j = 0; j < q; ++j) sums[j] = (sums[j] + sums[j + q]) + (sums[j + 2 * q] + sums[j + 3 * q]);
      sums.resize(q);
    }
    if (how.group) {
      halve_to(how.group);
      while (n - i >= size_t(how.group)) {
        for (int j = 0; j < how.group; ++j) add(sums[j], i++, how.rounded_rest);
      }
    }
    halve_to(1);
    total = start ? *start + sums[0] : sums[0];
  }
  if (how.apart >= 0) {
    T rest = 0;
    for (size_t first = i; i < n; ++i) add(rest, i, i < first + how.apart);
    return rest + total;
  }
  if (how.last_first)
    for (size_t j = n; j-- > i;) add(total, j, how.rounded_rest);
  else
    for (; i < n; ++i) add(total, i, how.rounded_rest);
  return total;
}

} // namespace zelk::test
