/*
 * Checks real and complex matrix products against known identities, then times a large real one.
 * Both checks multiply a matrix by its own transpose, conjugated in the complex case.
 */
#include <cmath>

#include "examples/tour/tour.h"
#include "zelk_avx2/gemm.h"

using namespace zelk::bench;

void tour_gemm() {
  const int64_t n = 10;
  const double one = 1, zero = 0;
  // The zeros matter: for j = i the recurrence below reads an element above the diagonal of the
  // row before.
  double pascal[n * n] = {}, product[n * n];
  for (int i = 0; i < n; ++i) {
    pascal[i] = 1;
    for (int j = 1; j <= i; ++j) pascal[i + j * n] = pascal[i - 1 + (j - 1) * n] + pascal[i - 1 + j * n];
  }
  zelk_blas_avx2_xdgemm("N", "T", &n, &n, &n, &one, pascal, &n, pascal, &n, &zero, product, &n);
  // The last element is the sum of the squares of row 9, which is the binomial coefficient of 18
  // over 9, 48620.
  show("Pascal's triangle times its transpose: the last", product[n * n - 1], 48620);

  const zelk_complex_double one_z = {1, 0}, zero_z = {0, 0};
  zelk_complex_double fourier[n * n], unitary[n * n];
  for (int i = 0; i < n * n; ++i) {
    // i / n is the column and i % n the row, and their product sets the angle.
    const double angle = 2 * M_PI * (i / n) * (i % n) / n;
    fourier[i] = {std::cos(angle) / std::sqrt(n), std::sin(angle) / std::sqrt(n)};
  }
  zelk_blas_avx2_xzgemm("C", "N", &n, &n, &n, &one_z, fourier, &n, fourier, &n, &zero_z, unitary, &n);
  double off = 0;
  // Multiples of n + 1 (0, 11 ... 99) are the diagonal, where 1 is taken off.
  for (int i = 0; i < n * n; ++i) off = std::fmax(off, std::hypot(unitary[i].re - (i % (n + 1) == 0), unitary[i].im));
  show("how far a Fourier matrix is from unitary", off, 0, 1e-14);

  const int64_t large = 2000;
  const double operations = 2.0 * large * large * large;
  auto a = buffer<double>(large * large), b = buffer<double>(large * large), c = buffer<double>(large * large);
  show_race(
      "product of matrices of order 2,000", operations, "flop",
      [&] {
        zelk_blas_avx2_xdgemm("N", "N", &large, &large, &large, &one, a.get(), &large, b.get(), &large, &zero, c.get(),
                              &large);
      },
      arithmetic_limit<double>(operations));
}
