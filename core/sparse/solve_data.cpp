/*
 * Prepares what solves with a CSR matrix use, and keeps it up to date: the diagonal with its
 * reciprocals, and a dense block or triangles in slices. prepare_solve builds copies through
 * add_copies or, where they aren't wanted or can't be had, settles for the positions from
 * add_positions. add_copies needs add_diagonal first, because a fill writes the diagonal arrays
 * before the block or the triangles. Drivers later ask prepared_solves or prepared_diagonal, which
 * run the same fill for changed values before they hand out the shared record.
 */
#include "core/sparse/solve_data.h"

#include <numeric>

#include "core/sparse/drivers.h"
#include "core/sparse/layouts.h"
#include "core/sparse/split_rows.h"
#include "core/sparse/triangles.h"
#include "rounding/products.h"
#include "storage/diagonal_inverse.h"

namespace zelk::ZELK_WIDTH {

// ---- values ----

// Fills the diagonal and its reciprocals from row begin to end - 1. Of several entries in a place the first one counts.
// Says whether solves can use them: every row has one, and none is so small that its reciprocal overflows.
template <class T> static bool fill_diagonal(const sparse_matrix_data &m, int64_t begin, int64_t end) {
  const unaligned<T> *values = anywhere(static_cast<const T *>(m.values));
  bool usable = true;
  for (int64_t i = begin; i < end; ++i) {
    const int64_t p = diagonal_entry(m, i);
    // p counts from zero but rows_end from the base: with base 1 and rows_end 4, a p of 3 is
    // already past the row, so no diagonal is stored.
    const bool is_stored = p < int64_t(m.rows_end[i]) - m.base;
    const T value = is_stored ? T(values[p]) : T{};
    usable &= is_stored && !lacks_reciprocal(value);
    static_cast<T *>(m.side->diag->diagonal)[i] = value;
    static_cast<T *>(m.side->diag->inverse)[i] = is_stored ? diagonal_inverse(value) : T{};
  }
  return usable;
}

// The whole matrix by columns.
template <class T> static void fill_block(const sparse_matrix_data &m) {
  const unaligned<T> *values = anywhere(static_cast<const T *>(m.values));
  const int64_t n = m.rows;
  T *const block = static_cast<T *>(m.opt->solve->dense_diag);
  std::fill_n(block, n * n, T{});
  for (int64_t i = 0; i < n; ++i) {
    each_entry(m, i, [&](int64_t column, int64_t p) {
      T &place = block[column * n + i];
      // Repeated entries add up. In a matrix of order 8, row 2 of column 5 is place 5 * 8 + 2 =
      // 42.
      place = plus(place, T(values[p]));
    });
    // The first diagonal entry replaces the sum, so that the block agrees with the reciprocals,
    // which come from that entry too.
    block[i * n + i] = static_cast<const T *>(m.side->diag->diagonal)[i];
  }
}

// All, or what changes with a row.
static void fill_solve_data(int32_t data_type, const sparse_matrix_data &m, int64_t row = -1) {
  sparse_solve_data &solve = *m.opt->solve;
  if (!solve.has_diagonal) row = -1; // this row may have been the only reason
  run_with_type(data_type, [&]<class T>(T) {
    // One row may answer for the whole matrix here: a row is only kept if the flag was true
    // before, so the others are known to be usable.
    solve.has_diagonal = row < 0 ? fill_diagonal<T>(m, 0, m.rows) : fill_diagonal<T>(m, row, row + 1);
    if (solve.dense_diag) fill_block<T>(m);
  });
  if (solve.lower.start) fill_triangle(data_type, m, true, solve.lower, row);
  if (solve.upper.start) fill_triangle(data_type, m, false, solve.upper, row);
}

const sparse_solve_data *prepared_diagonal(int32_t data_type, const sparse_matrix_data &m, bool unit) {
  // New values may have come with a new side record.
  if (!m.opt || !m.opt->solve || !m.side || !m.side->diag || !m.side->diag->inverse) return nullptr;
  sparse_solve_data &solve = *m.opt->solve;
  refresh(solve, [&](int64_t row) { fill_solve_data(data_type, m, row); });
  // Unit solves never look at the diagonal, so they get the record even if a row lacks one.
  return unit || solve.has_diagonal ? &solve : nullptr;
}

const sparse_solve_data *prepared_solves(int32_t data_type, const sparse_matrix_data &m, bool lower, bool unit) {
  const sparse_solve_data *const solve = m.opt ? m.opt->solve : nullptr;
  if (!solve || (!solve->dense_diag && !(lower ? solve->lower : solve->upper).start)) return nullptr;
  return prepared_diagonal(data_type, m, unit);
}

// ---- the optimizer ----

bool add_diagonal(int32_t data_type, sparse_matrix_data &m) {
  // From the record of solves on, new values of the diagonal go into both of its arrays: they come first.
  if (!m.side->diag) return false;
  const size_t size = element_size(data_type), n = m.rows;
  for (void **array : {&m.side->diag->diagonal, &m.side->diag->inverse}) {
    // An array that an earlier call got before it ran out of memory stays in place and is used
    // again.
    if (!*array) *array = allocate_zeroed(n * size);
    if (!*array) return false;
  }
  if (m.opt->solve) return true;
  m.opt->solve = allocate_record<sparse_solve_data>();
  if (!m.opt->solve) return false;
  m.opt->solve->dense_block = n == 8 || n == 64 ? 0 : m.rows;
  fill_solve_data(data_type, m);
  return true;
}

static bool add_copies(int32_t data_type, sparse_matrix_data &m, bool lower) {
  if (!add_diagonal(data_type, m)) return false;
  const size_t size = element_size(data_type), n = m.rows;
  sparse_solve_data &solve = *m.opt->solve;
  sparse_triangle &triangle = lower ? solve.lower : solve.upper;
  // The dense block holds the whole matrix, so one made for the lower triangle serves the upper
  // one as well.
  if (solve.dense_diag || triangle.start) return true;
  const bool small = n == 8 || n == 64;
  if (small) solve.dense_diag = allocate(n * n * size);
  // Slices are also the way out when there is no memory for the block.
  if (!solve.dense_diag && !add_triangle(data_type, m, lower, triangle)) return false;
  solve.dense_block = small && !solve.dense_diag ? 0 : m.rows;
  fill_solve_data(data_type, m);
  // The fill has just read all values, so no earlier change is left to catch up with.
  solve.values_changed = 0;
  return true;
}

static bool add_positions(sparse_matrix_data &m) {
  sparse_index_buffers *const indices = m.side->indices;
  if (!indices) return false;
  if (indices->rows) return true;
  index_t *diagonal = allocate_array<index_t>(m.rows), *rows = allocate_array<index_t>(m.rows);
  if (!diagonal || !rows || !find_diagonal(m, diagonal)) {
    release(diagonal);
    release(rows);
    return false;
  }
  std::iota(rows, rows + m.rows, 0);
  indices->diagonal = diagonal;
  // This pointer is what others test to see whether the positions are there, so it is set only
  // once both arrays are complete.
  indices->rows = rows;
  return true;
}

sparse_status prepare_solve(sparse_handle &handle, sparse_hint_node &hint) {
  const bool triangular = hint.descr.type == sparse_triangular;
  if (handle.format != sparse_csr || (!triangular && hint.descr.type != sparse_diagonal)) return sparse_success;
  const bool transposed = triangular && hint.operation != sparse_as_is;
  // Transposing swaps the triangles: the upper one of A is solved as the lower one of the
  // transposed matrix in data_t.
  const bool lower = (hint.descr.fill == sparse_lower) != transposed;
  sparse_matrix_data *const m = transposed ? handle.data_t : handle.data;
  if (!m || !m->opt || !m->side || m->rows == 0 || !m->rows_start || !m->col_indx || !m->values) return sparse_success;

  const bool may_copy =
      triangular && handle.memory_hint == sparse_copy_arrays && hint.expected_calls >= calls_worth_a_copy;
  if (may_copy && add_copies(handle.data_type, *m, lower))
    hint.result = m->opt->solve;
  else if (add_positions(*m))
    hint.result = m->side->indices;
  // Failing to prepare isn't an error, as solves can do without; the hint then just has no result.
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH
