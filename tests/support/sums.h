// The orders of summation once more, as plainly as they can be said: a row of partial sums, taken one by one. Kernels
// are compared with these to the last bit. add(sum, i) adds term i.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

#include "rounding/products.h"
#include "rounding/row_sum.h"

namespace zelk::test {

// Halves (see rounding/vector_sum.h): `row` partial sums in all lanes of all registers; `last` of them remain. The
// first begins with `start`.
template <class S, class Add> std::vector<S> sum_in_halves(int row, int last, int64_t n, Add add, S start = {}) {
  std::vector<S> sum(row);
  sum[0] = start;
  for (int64_t i = 0;; row /= 2) {
    while (n - i >= row) {
      for (int j = 0; j < row; ++j) add(sum[j], i++);
    }
    if (row == last) break;
    for (int j = 0; j < row / 2; ++j) sum[j] = sum[j] + sum[j + row / 2];
  }
  sum.resize(last);
  return sum;
}

// Runs: four registers of w lanes.
template <class S, class Add> S sum_in_runs(int w, int64_t n, Add add) {
  std::vector<S> sum(4 * w);
  int64_t i = 0;
  for (int run = 4 * w; run >= w; run /= 2) {
    while (n - i >= run) {
      for (int j = 0; j < run; ++j) add(sum[j], i++);
    }
  }
  for (int j = 0; i < n; ++j) add(sum[j], i++);
  std::vector<S> t(w);
  for (int j = 0; j < w; ++j) t[j] = (sum[2 * w + j] + sum[3 * w + j]) + (sum[w + j] + sum[j]);
  if (w == 1) return t[0];
  if (w == 2) return t[0] + t[1];
  if (w == 4) return (t[0] + t[1]) + (t[2] + t[3]);
  return ((t[0] + t[1]) + (t[4] + t[5])) + ((t[2] + t[3]) + (t[6] + t[7]));
}

// An order of rounding/row_sum.h: add(sum, i, rounded) adds term i to one of its partial sums.
template <class S, class Add> S add_up(row_sum how, int64_t n, const Add &add, std::optional<S> start = {}) {
  const auto filled = [](real_of<S> with) {
    if constexpr (is_complex<S>)
      return S{with, with};
    else
      return with;
  };
  std::vector<S> sums;
  const auto meet = [&](meeting by, size_t wanted) {
    while (sums.size() > wanted) {
      const size_t half = sums.size() / 2;
      std::vector<S> met;
      for (size_t j = 0; j < half; ++j) {
        const size_t a = by == meeting::halves ? j : j / wanted * 2 * wanted + j % wanted;
        met.push_back(plus(sums[a], sums[a + (by == meeting::halves ? half : wanted)]));
      }
      sums = met;
    }
  };
  const int count = how.count();
  S total = start.value_or(filled(0));
  int64_t i = 0;
  bool taken = false;
  for (int s = 0; s < count; ++s) {
    const sum_stage stage = how.stages[s];
    if (s == 0) sums.assign(stage.sums, filled(0));
    for (; stage.entries && n - i >= stage.entries; i += stage.entries, taken = true) {
      if (stage.folds) sums.assign(stage.sums, filled(-0.0));
      for (int j = 0; j < stage.entries; ++j) {
        const int runs = stage.entries / stage.sums, run = j / stage.sums;
        const int from = (stage.last_first ? runs - 1 - run : run) * stage.sums + j % stage.sums;
        add(how.is_running() && !stage.folds ? total : sums[j % stage.sums], i + from, stage.rounded);
      }
      if (stage.folds) {
        meet(stage.meet, 1);
        total = plus(total, sums[0]);
      }
    }
    if (!how.is_running()) {
      if (s + 1 == count && how.rest.goes == rest_place::into_partial_sums) {
        taken = taken || i < n;
        for (int64_t first = i; i < n; ++i) add(sums[(i - first) % stage.sums], i, i - first < how.rest.rounded);
      }
      meet(stage.meet, s + 1 < count ? how.stages[s + 1].sums : 1);
    }
  }
  if (count && !how.is_running() && taken) total = start ? plus(*start, sums[0]) : sums[0];
  const bool apart = how.rest.goes == rest_place::apart;
  S own = filled(0);
  for (int64_t k = i; k < n; ++k) {
    const int64_t at = how.rest.last_first ? n - 1 - (k - i) : k;
    add(apart ? own : total, at, at - i < how.rest.rounded);
  }
  return apart ? plus(own, total) : total;
}

// A row of products, of which some may not count.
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
