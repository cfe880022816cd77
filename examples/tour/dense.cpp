/*
 * Solves a system, finds eigenvalues and finds singular values of one small matrix whose answers
 * are known in closed form, then times the factoring of a larger one. The routines overwrite their
 * matrix, so each step starts from a copy or a fresh fill.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "examples/tour/tour.h"
#include "zelk_avx2/lapack_eigen.h"
#include "zelk_avx2/lapack_lu.h"
#include "zelk_avx2/lapack_svd.h"

using namespace zelk::bench;

void tour_dense() {
  // Second differences: 2 on the diagonal, -1 beside it. They vanish for 1 ... n, but at the end.
  constexpr int64_t n = 10, single = 1, length = 3 * n;
  double a[n * n], factors[n * n], x[n] = {}, values[n], imaginary[n], work[length];
  const auto reset = [&] {
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < n; ++j) a[i + j * n] = i == j ? 2 : std::abs(i - j) == 1 ? -1 : 0;
    }
  };
  reset();
  std::copy_n(a, n * n, factors);
  // Row 10 times (1 ... 10) is 2 * 10 - 9 = 11, that is n + 1; the rows above give 0.
  x[n - 1] = n + 1;
  int64_t pivots[n], info;
  zelk_lapack_ps_avx2_dgetrf_small(&n, &n, factors, &n, pivots, &info);
  zelk_lapack_ps_avx2_dgetrs_small("N", &n, &single, factors, &n, pivots, x, &n, &info);
  show("second differences, solved for 1 ... 10: the first", x[0], 1, 1e-13);

  // The eigenvalues are 4 sin²(k pi / (2 (n + 1))) for k = 1 ... n, so k = n gives the largest,
  // about 3.919.
  const double root = std::sin(n * std::numbers::pi / (2 * (n + 1))), largest = 4 * root * root;
  zelk_lapack_ps_avx2_dgeev_small("N", "N", &n, a, &n, values, imaginary, nullptr, &n, nullptr, &n, work, &length,
                                  &info);
  // The eigenvalues come in no promised order, so the largest has to be searched for.
  show("their largest eigenvalue", *std::max_element(values, values + n), largest, 1e-13);
  reset();
  zelk_lapack_ps_avx2_dgesvd_square_small("N", "N", &n, &n, a, &n, values, &n, nullptr, &n, &n, nullptr, &n, nullptr,
                                          nullptr, &info);
  // Singular values come in descending order, and for a symmetric positive definite matrix they
  // equal the eigenvalues.
  show("their largest singular value", values[0], largest, 1e-13);

  const int64_t order = 300;
  auto matrix = buffer<double>(order * order, 0.01), copy = buffer<double>(order * order);
  auto exchanges = buffer<int64_t>(order);
  for (int64_t i = 0; i < order; ++i) matrix.get()[i * (order + 1)] = 1;
  const double operations = 2.0 / 3 * order * order * order;
  show_race(
      "factors of a matrix of order 300", operations, "flop",
      [&] {
        // Factoring destroys its input, so each run needs a new copy, whose time is counted too.
        std::copy_n(matrix.get(), order * order, copy.get());
        zelk_lapack_ps_avx2_dgetrf_small(&order, &order, copy.get(), &order, exchanges.get(), &info);
      },
      arithmetic_limit<double>(operations));
}
