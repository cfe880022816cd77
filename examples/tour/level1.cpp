/*
 * Checks a dot product and a norm on short vectors, then times an update of vectors too long for
 * most caches.
 */
#include <cmath>

#include "examples/tour/tour.h"
#include "zelk_avx2/level1.h"

using namespace zelk::bench;

void tour_level1() {
  const int64_t small = 100, unit = 1;
  double x[small], y[small], sum = 0;
  for (int i = 0; i < small; ++i) {
    x[i] = i + 1;
    y[i] = 1 / x[i];
    // The squares add up to 338350, exactly in a double.
    sum += x[i] * x[i];
  }
  show("dot product of (1 ... 100) and its reciprocals", zelk_blas_avx2_xddot(&small, x, &unit, y, &unit), 100, 1e-12);
  show("Euclidean norm of (1 ... 100)", zelk_blas_avx2_xdnrm2(&small, x, &unit), std::sqrt(sum), 1e-12);

  const int64_t n = 8 << 20;
  auto from = buffer<double>(n), to = buffer<double>(n);
  // Each element is moved three times: x is read, y is read and y is written.
  const double alpha = 0.5, bytes = 3.0 * n * sizeof(double);
  show_race(
      "y := alpha x + y, 64 MB vectors", bytes, "B",
      [&] { zelk_blas_avx2_xdaxpy(&n, &alpha, from.get(), &unit, to.get(), &unit); },
      traffic_limit(traffic::updating, bytes));
}
