/*
 * Shows the compact format, in which matrices of equal size are interleaved so that one vector
 * instruction works on several at once. Six matrices go through packing, factoring, inverting and
 * unpacking, and then products of 16 matrices are timed.
 */
#include "zelk_avx2/compact.h"
#include "examples/tour/tour.h"

using namespace zelk::bench;

void tour_compact() {
  // Hilbert's matrices of order 4, each divided by its number: packed, factored, inverted, unpacked.
  const int64_t n = 4, count = 6, width = 4;
  // Groups of 4 matrices share their vectors, so 6 matrices take two groups, the second one half
  // used: 2 * 16 * 4 = 128 doubles.
  double hilbert[count][n * n], *matrices[count], packed[2 * n * n * width], work[n * width];
  for (int t = 0; t < count; ++t) {
    matrices[t] = hilbert[t];
    for (int i = 0; i < n * n; ++i) hilbert[t][i] = 1.0 / ((i / n + i % n + 1) * (t + 1));
  }
  const int32_t layout = ZELK_COMPACT_COLUMNS, format = ZELK_COMPACT_256;
  const int64_t lwork = n * width;
  int64_t info;
  zelk_blas_avx2_xdgepack_compact(layout, n, n, matrices, n, packed, n, format, count);
  // Factors without exchanging rows, which Hilbert's matrices allow because they are positive
  // definite. The inversion needs these factors in place.
  zelk_lapack_ps_avx2_dgetrfnp_compact_ps(&layout, &n, &n, packed, &n, &info, &format, &count);
  zelk_lapack_ps_avx2_dgetrinp_compact_ps(&layout, &n, packed, &n, work, &lwork, &info, &format, &count);
  zelk_blas_avx2_xdgeunpack_compact(layout, n, n, matrices, n, packed, n, format, count);
  // The inverse of Hilbert's matrix of order 4 ends in 2800. Dividing a matrix by 6 multiplies its
  // inverse by 6.
  show("the last element of the sixth inverse", hilbert[5][n * n - 1], 6 * 2800, 1e-8);

  const int64_t order = 8, many = 16;
  const double operations = 2.0 * order * order * order * many;
  auto a = buffer<double>(order * order * many), b = buffer<double>(order * order * many),
       c = buffer<double>(order * order * many);
  show_race(
      "16 products of order 8 side by side", 1000 * operations, "flop",
      [&] {
        for (int i = 0; i < 1000; ++i)
          zelk_blas_avx2_xdgemm_compact(layout, ZELK_COMPACT_PLAIN, ZELK_COMPACT_PLAIN, order, order, order, 1, a.get(),
                                        order, b.get(), order, 0, c.get(), order, format, many);
      },
      arithmetic_limit<double>(1000 * operations));
}
