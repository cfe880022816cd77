// The summation schemes once more, as plainly as they can be said: a row of partial sums, taken one by one. Kernels are
// compared with these to the last bit. add(sum, i) adds term i.
#pragma once

#include <cstdint>
#include <vector>

namespace zelk::test {

// Halves (see simd/sum.h): `row` partial sums in all lanes of all registers; `last` of them remain. The first begins with
// `start`.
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

} // namespace zelk::test
