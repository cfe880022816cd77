/*
 * Solves with a unit lower triangle whose answer is known, then times solves for many right-hand
 * sides.
 */
#include <cmath>

#include "examples/tour/tour.h"
#include "zelk_avx2/level3.h"

using namespace zelk::bench;

void tour_level3() {
  const int64_t n = 10;
  const double one = 1;
  double pascal[n * n] = {}, x[n];
  for (int i = 0; i < n; ++i) {
    pascal[i] = 1;
    for (int j = 1; j <= i; ++j) pascal[i + j * n] = pascal[i - 1 + j * n] + pascal[i - 1 + (j - 1) * n];
    x[i] = std::ldexp(1, i); // the sum of row i
  }
  const int64_t single = 1;
  // Row i of the triangle adds up to 2^i, so the solution, which replaces x, is all ones. The
  // second "U" says that the diagonal is taken as 1 and not read.
  zelk_blas_avx2_xdtrsm("L", "L", "N", "U", &n, &single, &one, pascal, &n, x, &n);
  double ones = 0;
  for (const double value : x) ones += value;
  show("Pascal's triangle, solved for its row sums: total", ones, 10);

  const int64_t order = 80, sides = 4000;
  auto a = buffer<double>(order * order, 0.01), b = buffer<double>(order * sides);
  for (int64_t i = 0; i < order; ++i) a.get()[i * (order + 1)] = 1;
  // One solve takes about order² operations, 6400 for each side here.
  const double operations = 1.0 * order * order * sides;
  show_race(
      "solves for 4,000 sides, order 80", operations, "flop",
      [&] { zelk_blas_avx2_xdtrsm("L", "U", "N", "N", &order, &sides, &one, a.get(), &order, b.get(), &order); },
      arithmetic_limit<double>(operations));
}
