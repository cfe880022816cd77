/*
 * Solves with sparse lower triangles, first a block matrix that produces Fibonacci numbers and
 * then a large one that is timed. Each matrix is created, hinted, optimized, solved with and
 * destroyed in that order.
 */
#include <vector>

#include "core/zelk_core_handles.h"
#include "examples/tour/tour.h"

using namespace zelk::bench;

static constexpr sparse_descr lower = {sparse_triangular, sparse_lower, sparse_non_unit};
static const double one = 1;

// Says what will be done with a matrix, and has it prepared.
static void prepare(sparse_handle_i4 *matrix) {
  // The hint has to come first, as the optimizer prepares a matrix for the hints it holds.
  zelk_sparse_set_sv_hint_i4_avx2(matrix, sparse_as_is, lower, 100);
  zelk_sparse_optimize_i4_avx2(matrix);
}

void tour_solves() {
  // Each pair of numbers less (1 1; 1 0) times the pair before it is 0, and the first one is (1, 0).
  const int32_t pairs = 60;
  std::vector<int32_t> columns = {0}, rows = {0, 1};
  std::vector<double> blocks = {1, 0, 0, 1};
  for (int32_t i = 1; i < pairs; ++i) {
    // Two blocks, row by row: -(1 1; 1 0) in the column of the pair before, then the identity on
    // the diagonal.
    blocks.insert(blocks.end(), {-1, -1, -1, 0, /**/ 1, 0, 0, 1});
    columns.insert(columns.end(), {i - 1, i});
    rows.push_back(int32_t(columns.size()));
  }
  std::vector<double> x(2 * pairs);
  x[0] = 1;
  sparse_handle_i4 *matrix;
  zelk_sparse_d_create_bsr_i4_avx2(&matrix, 0, sparse_row_major, pairs, pairs, 2, rows.data(), &rows[1], columns.data(),
                                   blocks.data());
  prepare(matrix);
  zelk_core_sparse_trsv_i4(sparse_as_is, &one, matrix, lower, x.data(), x.data());
  // Pair k, counted from 0, holds Fibonacci numbers k + 1 and k, so the last pair starts with
  // number 60.
  show("Fibonacci number 60, from blocks of 2 x 2", x[2 * pairs - 2], 1548008755920);
  // Comes before the vectors are refilled, since a handle may still refer to the caller's arrays.
  zelk_sparse_destroy_i4_avx2(matrix);

  // The lower triangle of a grid's matrix.
  const int32_t width = 1024, n = width * width;
  std::vector<double> values;
  columns.clear();
  rows = {0};
  for (int32_t i = 0; i < n; ++i) {
    // Going from the largest distance to 0 gives ascending columns with the diagonal last. Row 5
    // gets columns 4 and 5.
    for (const int32_t distance : {width, 1, 0}) {
      if (distance > i) continue;
      columns.push_back(i - distance);
      values.push_back(distance == 0 ? 4 : -1);
    }
    rows.push_back(int32_t(columns.size()));
  }
  zelk_sparse_d_create_csr_i4_avx2(&matrix, 0, n, n, rows.data(), &rows[1], columns.data(), values.data());
  prepare(matrix);
  auto from = buffer<double>(n), to = buffer<double>(n);
  // An entry takes 8 bytes of value and 4 of column; a row takes 4 of row pointer and 8 for each
  // vector.
  const double bytes = 12.0 * values.size() + 20.0 * n; // the matrix, two vectors
  show_race(
      "solving with a triangle of a 1024 x 1024 grid", bytes, "B",
      [&] { zelk_core_sparse_trsv_i4(sparse_as_is, &one, matrix, lower, from.get(), to.get()); },
      traffic_limit(traffic::reading, bytes));
  zelk_sparse_destroy_i4_avx2(matrix);
}
