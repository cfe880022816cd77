/*
 * Checks a sum with a transposed operand and a transposition in place on one small matrix, then
 * races a large transposition against copying. The order matters: the transposition overwrites the
 * operand of the sum.
 */
#include "zelk_avx2/trans.h"
#include "examples/tour/tour.h"

using namespace zelk::bench;

void tour_trans() {
  // A 3 x 5 matrix by columns, element (i, j) = 10 i + j, plus twice the transpose of a 5 x 3 one.
  const size_t rows = 3, cols = 5;
  double a[rows * cols], b[rows * cols], c[rows * cols];
  for (size_t i = 0; i < rows; ++i) {
    // Read by columns, b is the transpose of a, so A + 2 B' is 3 A and element (2, 4) is 3 * 24 =
    // 72.
    for (size_t j = 0; j < cols; ++j) a[j * rows + i] = b[i * cols + j] = 10.0 * i + j;
  }
  zelk_trans_avx2_zelk_domatadd('C', 'N', 'T', rows, cols, 1, a, rows, 2, b, cols, c, rows);
  show("element (2, 4) of A + 2 B'", c[4 * rows + 2], 3 * 24);
  zelk_trans_avx2_zelk_dimatcopy('C', 'T', rows, cols, 1, a, rows, cols);
  // Columns now have 5 elements, so (4, 2) lies at 2 * 5 + 4 = 14.
  show("element (4, 2) of A, transposed in place", a[2 * cols + 4], 24);

  const size_t n = 4000;
  auto from = buffer<double>(n * n), to = buffer<double>(n * n);
  const double bytes = 2.0 * n * n * sizeof(double);
  show_race(
      "transposing a matrix of order 4000", bytes, "B",
      [&] { zelk_trans_avx2_zelk_domatcopy('C', 'T', n, n, 1, from.get(), n, to.get(), n); },
      traffic_limit(traffic::copying, bytes));
}
