// Solves with a handle's matrix of square blocks: a block row a call, or whole where it isn't prepared.
#include "core/sparse/solves.h"

#include <utility>

#include "core/sparse/drivers.h"
#include "core/sparse/levels.h"
#include "core/sparse/split_rows.h"
#include "sparse/solve/blocks.h"
#include "storage/diagonal_inverse.h"

namespace zelk::ZELK_WIDTH {

// ---- what solves need besides the matrix ----

// What they need to know of its diagonal: where the blocks lie; for triangles also the reciprocals of the elements,
// unless these are ones; for blocks that are taken whole their factors.
//
// It stands in the side record, the positions among the indices. The record of solves says whether the values are the
// latest. For triangles that several threads can share it has an order of their rows. All that belongs to a sorted copy
// of the matrix where blocks are out of place.
enum class diagonal_data { positions, reciprocals, factors };

static bool is_ready(const sparse_matrix_data &m, diagonal_data needed) {
  if (!m.opt || !m.opt->solve || !m.side || !m.side->diag || !m.side->indices) return false;
  return needed == diagonal_data::positions ||
         (needed == diagonal_data::factors ? m.side->diag->factors : m.side->diag->inverse);
}

// Takes the values of diagonal block i anew. One that isn't stored has the identity's factors.
template <class T> static void fill_diagonal(const sparse_matrix_data &m, int64_t i) {
  const sparse_diag_data &diag = *m.side->diag;
  const index_t *const diagonal = m.side->indices->diagonal;
  const int64_t size = m.block_size, area = size * size;
  const unaligned<T> *const block =
      has_diagonal(m, diagonal, i) ? anywhere(static_cast<const T *>(m.values)) + diagonal[i] * area : nullptr;
  if (T *inverse = static_cast<T *>(diag.inverse); inverse && block) {
    for (int64_t r = 0; r < size; ++r) inverse[i * size + r] = diagonal_inverse(T(block[r * (size + 1)]));
  }
  if (!diag.factors) return;
  T *const factors = static_cast<T *>(diag.factors) + i * area;
  for (int64_t r = 0; r < size; ++r) {
    for (int64_t c = 0; c < size; ++c)
      factors[c * size + r] = block ? T(block[m.block_col_major ? c * size + r : r * size + c]) : number<T>(r == c);
  }
  int64_t info = 0;
  block_solve_kernels<T>::factor(&size, &size, factors, &size, diag.pivots + i * size, &info);
}

// The same for all blocks, on as many threads as are worth it.
template <class T> static void fill_diagonal(const sparse_matrix_data &m) {
  const int64_t steps = m.rows * int64_t(entry_values(m)) * (m.side->diag->factors ? m.block_size : 1);
  const int parts = std::clamp<int64_t>(steps >> 18, 1, zelk_core_processors());
  share_rows(m.rows, parts, [&](int64_t begin, int64_t end) {
    for (int64_t i = begin; i < end; ++i) fill_diagonal<T>(m, i);
  });
}

static void fill_diagonal(int32_t data_type, const sparse_matrix_data &m) {
  run_with_type(data_type, [&]<class T>(T) { fill_diagonal<T>(m); });
}

static bool provide(void *&array, size_t bytes) { return array || (array = allocate(bytes)); }

// Makes a matrix ready. If the positions are known already, they come along. Blocks out of place aren't supported.
static sparse_status make_ready(int32_t data_type, sparse_matrix_data &m, diagonal_data needed,
                                const index_t *known = nullptr) {
  if (!complete_records(m, false) || !m.side->diag || !m.side->indices) return sparse_alloc_failed;
  sparse_diag_data &diag = *m.side->diag;
  void *&positions = m.side->indices->buffers[0], *&pivots = diag.buffers[3];
  const size_t n = m.rows, size = m.block_size, row_bytes = n * size * element_size(data_type);
  if (!provide(positions, n * sizeof(index_t))) return sparse_alloc_failed;
  index_t *const diagonal = m.side->indices->diagonal;
  if (known)
    std::copy_n(known, n, diagonal);
  else if (!find_diagonal(m, diagonal))
    return sparse_not_supported;
  if (!m.opt->solve && !(m.opt->solve = allocate_record<sparse_solve_data>())) return sparse_alloc_failed;
  m.opt->solve->has_diagonal = has_diagonal(m, diagonal);
  if (needed == diagonal_data::positions) return sparse_success;
  // The values come last: with them it is ready.
  const bool provided = needed == diagonal_data::factors
                            ? provide(pivots, n * size * sizeof(int64_t)) && provide(diag.factors, row_bytes * size)
                            : provide(diag.inverse, row_bytes);
  if (!provided) return sparse_alloc_failed;
  fill_diagonal(data_type, m);
  return sparse_success;
}

// The same for a copy with the blocks in place, which may be there already. Of several on the diagonal the last one
// counts.
static sparse_status make_sorted_ready(int32_t data_type, const sparse_matrix_data &m, diagonal_data needed,
                                       matrix_pointer &sorted) {
  const sparse_status status =
      sorted ? sparse_success : run_with_type(data_type, [&]<class T>(T) { return copy_sorted<T>(m, true, sorted); });
  return status ? status : make_ready(data_type, *sorted, needed);
}

sparse_status prepare_blocks(sparse_handle &handle, sparse_hint_node &hint) {
  sparse_matrix_data *m = hint.operation == sparse_as_is ? handle.data : handle.data_t;
  // Where copies aren't welcome, triangles still gain from what is known of their rows.
  const bool may_copy = handle.memory_hint == sparse_copy_arrays, whole_blocks = hint.descr.type != sparse_triangular;
  if (!solves_with_blocks(hint.descr.type) || (!may_copy && whole_blocks) || !m || m->rows == 0 ||
      lacks(sparse_bsr, *m, m->col_indx) || lacks(sparse_bsr, *m, m->values))
    return sparse_success;
  const diagonal_data needed = whole_blocks ? diagonal_data::factors
                               : may_copy   ? diagonal_data::reciprocals
                                            : diagonal_data::positions;
  sparse_status status = make_ready(handle.data_type, *m, needed);
  if (status == sparse_not_supported && may_copy && m == handle.data) {
    matrix_pointer sorted(std::exchange(handle.data_aux[0], nullptr));
    status = make_sorted_ready(handle.data_type, *m, needed, sorted);
    if (status == sparse_success) m = handle.data_aux[0] = sorted.release();
  }
  if (status != sparse_success) return status == sparse_not_supported ? sparse_success : status;
  hint.result = m->opt->solve;
  if (hint.descr.type == sparse_block_diagonal) return sparse_success;
  const bool lower = (hint.descr.fill == sparse_lower) == (hint.operation == sparse_as_is);
  index_t *&order = (lower ? m->opt->solve->lower : m->opt->solve->upper).order;
  if (!order) order = order_by_level(*m, lower);
  constexpr int64_t rows_to_share = 8 * rows_of_piece;
  if (order && level_order(order).rows_of_a_level() < rows_to_share) release(order);
  return sparse_success;
}

// ---- a matrix that isn't prepared ----

// Makes the matrix ready for one call, with records of its own. Its arrays are copied only if blocks are out of place.
static sparse_status make_ready_copy(int32_t data_type, const sparse_matrix_data &m, diagonal_data needed,
                                     matrix_pointer &copy) {
  copy.reset(allocate_record<sparse_matrix_data>());
  if (!copy) return sparse_alloc_failed;
  *copy = arrays_of(m, m.values);
  const index_t *const known = is_ready(m, diagonal_data::positions) ? m.side->indices->diagonal : nullptr;
  const sparse_status status = make_ready(data_type, *copy, needed, known);
  if (status != sparse_not_supported) return status;
  copy.reset();
  return make_sorted_ready(data_type, m, needed, copy);
}

// ---- solves ----

// Solves with a triangle of a matrix that is ready. With its rows by level, `levels`, several threads can help.
template <class T> static void solve_triangle(const sparse_matrix_data &m, int32_t type, bool lower, bool unit, T alpha,
                                              const T *x, T *y, const index_t *levels, int threads) {
  using kernels = block_solve_kernels<T>;
  const auto kernel = lower ? kernels::lower_row : kernels::upper_row;
  const index_t *const bounds = lower ? m.rows_start : m.rows_end, *const diagonal = m.side->indices->diagonal;
  const auto solve_row = [&](const index_t *rows, index_t k) {
    // A triangle that isn't stored is the identity.
    const bool identity = unit && !has_diagonal(m, diagonal, rows[k]);
    kernel(unit, k, m.block_size, m.block_col_major, alpha, static_cast<const T *>(m.values), m.col_indx, bounds, rows,
           diagonal, x, y, m.base, m.side, identity ? sparse_block_triangular : type, !m.block_col_major);
  };
  // Hardware doesn't foresee halves of rows, least of all backwards: what a row needs is asked for some 4 KB before its
  // turn, but of long rows only the beginning, or it would push out what is in use. Small blocks come soon enough.
  const bool shares = levels && threads > 1;
  const int64_t area = int64_t(m.block_size) * m.block_size, stored = m.rows_end[m.rows - 1] - m.base;
  const int64_t ahead =
      m.block_size < 3 ? m.rows : 1 + 8192 * int64_t(m.rows) / ((stored + m.rows) * area * int64_t(sizeof(T)));
  const T *const factors = type == sparse_triangular ? nullptr : static_cast<const T *>(m.side->diag->factors);
  // Whole rows do come by themselves going forward, unless large factors come in between.
  const bool foresees_rows = lower && !shares && (!factors || area * sizeof(T) < 512);
  const auto fetch = [&](index_t i) __attribute__((always_inline)) {
    const int64_t begin = lower ? m.rows_start[i] - m.base : diagonal[i], row_end = m.rows_end[i] - m.base;
    const int64_t end = lower ? diagonal[i] + 1 : row_end;
    if (!foresees_rows || end < row_end)
      prefetch_behind(static_cast<const T *>(m.values) + begin * area,
                      std::min<int64_t>((end - begin) * area, 16384 / sizeof(T)), 0);
    if (factors) prefetch_behind(factors + i * area, area, 0);
  };
  if (shares) {
    const level_order order(levels);
    return on_levels(order, threads, [&](int64_t, int64_t begin, int64_t end) {
      for (int64_t k = begin; k < end; ++k) {
        if (k + ahead < end) fetch(order.rows[k + ahead]);
        solve_row(order.rows, k);
      }
    });
  }
  for (index_t k = 0; k < m.rows; ++k) {
    const index_t i = lower ? k : m.rows - 1 - k;
    if (k + ahead < m.rows) fetch(lower ? i + ahead : i - ahead);
    solve_row(&i, 0);
  }
}

template <class T> sparse_status solve_blocks(bool transposed, T alpha, sparse_handle &a, const sparse_descr &descr,
                                              const right_sides<T> &sides) {
  using kernels = block_solve_kernels<T>;
  const bool lower = (descr.fill == sparse_lower) != transposed, unit = descr.diag == sparse_unit;
  const bool block_diagonal = descr.type == sparse_block_diagonal, whole_blocks = descr.type != sparse_triangular;
  if (transposed) {
    if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, sparse_transposed)) return status;
  }
  const sparse_matrix_data *m = transposed ? a.data_t : a.data;
  const int threads = threads_for(a, *m, sides.count);
  const auto on_columns = [&](const auto &solve) {
    return each_column(sides.count, threads,
                       [&](int64_t c) { return solve(sides.x + c * sides.ld, sides.y + c * sides.ld); });
  };

  sparse_matrix_data *const sorted = transposed ? nullptr : a.data_aux[0];
  const diagonal_data needed = whole_blocks ? diagonal_data::factors
                               : unit       ? diagonal_data::positions
                                            : diagonal_data::reciprocals;
  const bool is_sorted = sorted && is_ready(*sorted, needed), ready = is_sorted || is_ready(*m, needed);
  if (whole_blocks && (ready ? block_diagonal && unit : unit || sides.count == 1)) {
    // Factors aren't needed, or only once.
    const char triangle = block_diagonal ? 'D' : lower ? 'L' : 'U';
    return on_columns([&](const T *x, T *y) {
      return kernels::whole(m->rows, m->block_size, m->block_col_major, alpha, static_cast<const T *>(m->values),
                            m->col_indx, m->rows_start, m->rows_end, x, y, descr.diag, m->base, triangle);
    });
  }

  if (is_sorted) m = sorted;
  const sparse_solve_data *const known = m->opt ? m->opt->solve : nullptr;
  const index_t *const levels = !known ? nullptr : lower ? known->lower.order : known->upper.order;
  matrix_pointer copy;
  if (ready) {
    refresh(*m->opt->solve, [&](int64_t) {
      if (is_sorted) sort_entries<T>(*a.data, true, *sorted);
      fill_diagonal<T>(*m);
    });
  } else {
    if (const sparse_status status = make_ready_copy(a.data_type, *m, needed, copy)) return status;
    m = copy.get();
  }
  if (!whole_blocks && !unit && !m->opt->solve->has_diagonal) return sparse_invalid_value;
  if (!block_diagonal) {
    return on_columns([&](const T *x, T *y) {
      solve_triangle<T>(*m, descr.type, lower, unit, alpha, x, y, levels, sides.count == 1 ? threads : 1);
      return sparse_success;
    });
  }
  share_rows(m->rows, threads, [&](index_t begin, index_t end) {
    for (index_t i = begin; i < end; ++i) {
      if (sides.count == 1)
        kernels::diagonal('N', i, m->block_size, alpha, nullptr, sides.x, sides.y, m->side);
      else
        kernels::diagonal_columns(i, sides.ld / m->block_size, m->block_size, sides.layout, sides.count, alpha, sides.x,
                                  sides.y, m->side);
    }
  });
  return sparse_success;
}
#define SOLVE(T)                                                                                                       \
  template sparse_status solve_blocks(bool, T, sparse_handle &, const sparse_descr &, const right_sides<T> &);
SOLVE(float)
SOLVE(double)
SOLVE(zelk_complex_float)
SOLVE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
