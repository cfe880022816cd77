/*
 * Shows what the internal precision of a matrix-vector product changes: one sum is computed twice,
 * with only the precision argument differing. The costlier precision is then timed on a large
 * matrix against an arithmetic limit.
 */
#include "zelk_avx2/xblas.h"

#include "examples/tour/tour.h"

using namespace zelk::bench;

void tour_xblas() {
  const int32_t plain = ZELK_BLAS_PLAIN, twice = ZELK_BLAS_DOUBLE, extra = ZELK_BLAS_EXTRA;
  const int64_t one = 1, three = 3, n = 1000;
  const double alpha = 1, beta = 0, ones[] = {1, 1, 1}, x[] = {1e20, 1, -1e20};
  double y;
  // The matrix is a single row of ones, so y is the sum of x. In double 1e20 + 1 rounds to 1e20,
  // and the 1 is lost.
  zelk_xblas_avx2_blas_dgemv_x(&plain, &one, &three, &alpha, ones, &one, x, &one, &beta, &y, &one, &twice);
  show("1e20 + 1 - 1e20 with sums in double", y, 0);
  zelk_xblas_avx2_blas_dgemv_x(&plain, &one, &three, &alpha, ones, &one, x, &one, &beta, &y, &one, &extra);
  show("the same with sums of two doubles", y, 1);

  auto a = buffer<double>(n * n), from = buffer<double>(n), to = buffer<double>(n);
  // For n = 1000 this is 22 million; the limit is given twice that, to match the instruction
  // count.
  const double operations = 22 * double(n) * n; // each an instruction, where one of the limit's does two
  show_race(
      "y := A x of order 1000 with sums of two doubles", operations, "flop",
      [&] {
        zelk_xblas_avx2_blas_dgemv_x(&plain, &n, &n, &alpha, a.get(), &n, from.get(), &one, &beta, to.get(), &one,
                                     &extra);
      },
      arithmetic_limit<double>(2 * operations));
}
