// Row sums of products, of which some may not count.
#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "tests/support/sums.h"

namespace zelk::test {

template <class T> struct term {
  T a, b;
  bool counts = true; // others leave their partial sum alone
};

template <class T> T add_up(row_sum how, const std::vector<term<T>> &terms, std::optional<T> start = {}) {
  const auto add = [&](T &sum, int64_t i, bool rounded) {
    const auto [a, b, counts] = terms[i];
    if (counts) sum = rounded ? sum + a * b : std::fma(a, b, sum);
  };
  return add_up<T>(how, terms.size(), add, start);
}

} // namespace zelk::test
