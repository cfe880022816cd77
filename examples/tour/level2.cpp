/*
 * Multiplies by a packed triangle and undoes it by a solve, then times a product of a full matrix
 * with a vector.
 */
#include "zelk_avx2/level2.h"

#include "examples/tour/tour.h"

using namespace zelk::bench;

void tour_level2() {
  // A triangle of ones takes a vector to its running sums, and the solve brings it back.
  const int64_t order = 100, unit = 1, packed = order * (order + 1) / 2;
  // All 5050 elements are 1, so the packing order makes no difference.
  auto triangle = buffer<double>(packed, 1);
  double x[order];
  for (int i = 0; i < order; ++i) x[i] = i + 1;
  zelk_blas_avx2_xdtpmv("L", "N", "N", &order, triangle.get(), x, &unit);
  show("sum of 1 ... 100 from a triangle of ones", x[order - 1], 5050, 0);
  // Works on the sums that the product left in x. Whole numbers this small are exact in a double,
  // hence the tolerance of 0.
  zelk_blas_avx2_xdtpsv("L", "N", "N", &order, triangle.get(), x, &unit);
  show("its last element after the solve", x[order - 1], 100, 0);

  const int64_t n = 4000;
  auto a = buffer<double>(n * n), from = buffer<double>(n), to = buffer<double>(n);
  const double alpha = 1, beta = 0, bytes = double(n) * n * sizeof(double);
  show_race(
      "y := A x, 128 MB matrix", bytes, "B",
      [&] { zelk_blas_avx2_xdgemv("N", &n, &n, &alpha, a.get(), &n, from.get(), &unit, &beta, to.get(), &unit); },
      traffic_limit(traffic::reading, bytes));
}
