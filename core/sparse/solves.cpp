// Solves with a handle's CSR matrix: slice by slice or in a dense block if it was prepared for that, else row by row
// as it is stored.
#include "core/sparse/solves.h"

#include <cmath>
#include <numeric>

#include "core/sparse/levels.h"
#include "core/sparse/solve_data.h"
#include "core/sparse/split_rows.h"
#include "core/sparse/triangles.h"
#include "frame/work.h"
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "storage/solved_rows.h"

namespace zelk::ZELK_WIDTH {

// A system to solve, and who may help.
template <class T> struct linear_system {
  const sparse_matrix_data &m;
  // With `conjugated`, m still holds the plain transposed values, and whoever solves must
  // conjugate the vectors. solve_by_rows doesn't read the flag, since its split matrix already has
  // conjugated values.
  bool lower, unit, conjugated;
  T alpha;
  const T *x;
  T *y;
  int threads;
};

// A matrix whose rows are split at the diagonal, and what the kernels want to know about them.
struct split_matrix {
  sparse_matrix_data m;
  const index_t *diagonal, *rows;
  // Owns what `diagonal` and `rows` point to, unless they belong to the optimizer's record, just
  // as `sorted` owns the arrays of a reordered m. The struct must therefore outlive the solve.
  work<index_t> found;
  matrix_pointer sorted;
};

// Splits a matrix, unless the optimizer has found out all about its rows.
template <class T> static sparse_status split(const sparse_matrix_data &m, const sparse_index_buffers *known, bool unit,
                                              split_matrix &to) {
  to.m = m;
  if (known && known->rows) {
    to.diagonal = known->diagonal;
    to.rows = known->rows;
  } else {
    const int64_t n = m.rows;
    to.found = obtain<index_t>(2 * n);
    if (!to.found) return sparse_alloc_failed;
    index_t *const diagonal = to.found.get(), *const rows = diagonal + n;
    // This fails for rows whose entries can't be split at the diagonal as they lie. Then a sorted
    // copy takes the matrix's place, and the caller's arrays stay as they are.
    if (!find_diagonal(m, diagonal)) {
      if (const sparse_status status = copy_sorted<T>(m, false, to.sorted)) return status;
      to.m = *to.sorted;
      // Positions in the old order mean nothing in the sorted copy, so they are looked up again.
      find_diagonal(to.m, diagonal);
    }
    std::iota(rows, rows + n, 0);
    to.diagonal = diagonal;
    to.rows = rows;
  }
  // A missing diagonal entry is reported here, before anything is written to y. Unit solves don't
  // need one.
  return unit || has_diagonal(to.m, to.diagonal) ? sparse_success : sparse_invalid_value;
}

// The same for the diagonal alone, which may stand anywhere in its rows.
static sparse_status find_diagonal(const sparse_matrix_data &m, const sparse_index_buffers *known, bool unit,
                                   int threads, split_matrix &to) {
  // Only the positions are set in this variant. `m` and `rows` of the result stay unset, and
  // solve_diagonal takes its matrix from the system instead.
  if (known && known->rows) {
    to.diagonal = known->diagonal;
  } else {
    to.found = obtain<index_t>(m.rows);
    if (!to.found) return sparse_alloc_failed;
    to.diagonal = to.found.get();
    share_rows(m.rows, threads, [&](int64_t begin, int64_t end) {
      for (int64_t i = begin; i < end; ++i) to.found[i] = diagonal_entry(m, i);
    });
  }
  std::atomic<bool> complete = true;
  // Unit diagonals share out zero rows, so nothing is checked and the answer stays true. Otherwise
  // each share stops at its first row without an entry; the flag is atomic because several shares
  // may clear it.
  share_rows(unit ? 0 : m.rows, threads, [&](index_t i, index_t end) {
    while (i < end && has_diagonal(m, to.diagonal, i)) ++i;
    if (i < end) complete = false;
  });
  return complete ? sparse_success : sparse_invalid_value;
}

template <class T> static sparse_status solve_by_rows(const linear_system<T> &s, const split_matrix &a) {
  const sparse_matrix_data &m = a.m;
  const auto kernel = s.lower ? solve_kernels<T>::lower_row : solve_kernels<T>::upper_row;
  // The kernels get the outer end of a row from here and the inner one from the diagonal's
  // position: a lower row runs from its start to the diagonal, an upper one from there to its end.
  const index_t *const bounds = s.lower ? m.rows_start : m.rows_end;
  // Each row needs the solutions of those before it in this order, so the loop can't be shared
  // among threads. With 5 rows, an upper triangle goes 4, 3, 2, 1, 0.
  for (index_t k = 0; k < m.rows; ++k)
    kernel(s.unit, s.lower ? k : m.rows - 1 - k, s.alpha, static_cast<const T *>(m.values), m.col_indx, bounds, a.rows,
           a.diagonal, s.x, s.y, m.base);
  return sparse_success;
}

// Sides that lie by rows meet in the lanes: every entry is read once for all of them.
template <class T>
static void solve_abreast(const split_matrix &a, bool lower, bool unit, T alpha, const right_sides<T> &sides) {
  const sparse_matrix_data &m = a.m;
  const T *const values = static_cast<const T *>(m.values);
  // Column indices are used as stored, so y is moved back by the base instead. With base 1 and ld
  // 4, index 3 leads to y - 4 + 3 * 4 = y + 8, the start of row 2.
  const dense_columns<const T, layout::row_major> solved = {sides.y - int64_t(m.base) * sides.ld, sides.ld};
  for (int64_t k = 0; k < m.rows; ++k) {
    const int64_t i = lower ? k : m.rows - 1 - k, diagonal = a.diagonal[i];
    const T *const x = sides.x + i * sides.ld;
    T *const y = sides.y + i * sides.ld;
    fetch_row(sides, lower ? i + rows_ahead : i - rows_ahead);
    // An upper row begins behind its diagonal. If a unit solve meets a row without one, the
    // position is already that of the first entry to the right, and adding 0 instead of 1 keeps
    // that entry in.
    const csr_row<T> row = {lower ? m.rows_start[i] - m.base : diagonal + has_diagonal(m, a.diagonal, i),
                            lower ? diagonal : m.rows_end[i] - m.base, values, anywhere(m.col_indx)};
    const pivot<T> by = diagonal_pivot(unit, values + diagonal);
    each_register<T>(
        0, sides.count, [=]<class V>(V, int64_t c) __attribute__((always_inline)) {
          // x and y may be the same array: these elements of x are read before the store below
          // replaces them, and the row subtracts only rows that are already solved.
          const V right_side = times<T>(broadcast_element<V>(alpha), load<V>(x + c));
          store(y + c, by.apply(subtract_row(right_side, row, solved.from(c))));
        });
  }
}

// One set of transposed values serves conjugated ones, too: the vectors are conjugated instead.
template <class T> static T right_side(const linear_system<T> &s, int64_t i) {
  // Solving conj(A) * y = b is the same as solving A * conj(y) = conj(b), so the right side is
  // conjugated after scaling and store_solution turns the result back. For A = i and b = 1+2i,
  // (1-2i) / i = -2-i is stored as -2+i, which is b / -i.
  const T scaled = times(s.alpha, T(anywhere(s.x)[i]));
  return s.conjugated ? conjugate(scaled) : scaled;
}
template <class T> static void store_solution(const linear_system<T> &s, int64_t i, T x) {
  anywhere(s.y)[i] = s.conjugated ? conjugate(x) : x;
}

// Of the diagonal, as a triangle's sweeps want them: none for ones.
template <class T> static const T *reciprocals(const sparse_matrix_data &m, const sparse_triangle &t, bool unit) {
  // A triangle with a level order has its own reciprocals, arranged in that order. Without one,
  // rows keep their places and the matrix's own array fits.
  return unit ? nullptr : static_cast<const T *>(t.order ? t.inverse : m.side->diag->inverse);
}

template <class T> static sparse_status solve_in_slices(const linear_system<T> &s, const sparse_triangle &triangle) {
  const int64_t n = s.m.rows;
  const work<T> solution = obtain<T>(n + 1);
  if (!solution) return sparse_alloc_failed;
  // Right sides fill only 0 to n - 1, so the extra last element stays zero during the sweeps.
  solution[n] = {};
  const T *const inverse = reciprocals<T>(s.m, triangle, s.unit);
  const auto solve_rows = [&](const index_t *rows, int64_t slice, int64_t begin, int64_t end) {
    // The solution is kept in the order of the sweeps, not of the matrix: if rows[0] is 3,
    // solution[0] starts from x[3] and ends up in y[3]. Without an order, both are the same.
    for (int64_t k = begin; k < end; ++k) solution[k] = right_side(s, rows ? rows[k] : k);
    sweep_triangle<T>(triangle, s.lower, slice, begin, end, inverse, solution.get());
    for (int64_t k = begin; k < end; ++k) store_solution(s, rows ? rows[k] : k, solution[k]);
  };
  if (triangle.order) {
    const level_order order(triangle.order);
    // All threads work on the one solution array, each call on its own range, and later levels
    // read there what earlier ones have solved.
    on_levels(order, s.threads,
              [&](int64_t slice, int64_t begin, int64_t end) { solve_rows(order.rows, slice, begin, end); });
  } else {
    solve_rows(nullptr, 0, 0, n);
  }
  return sparse_success;
}

// False, with y unchanged, when the solution isn't finite: the block's zeros would spread that to rows that don't
// depend on it.
template <class T> static bool solve_in_block(const linear_system<T> &s, const T *block) {
  using kernels = solve_kernels<T>;
  // add_copies makes blocks of order 8 or 64 only, so these arrays on the stack are large enough,
  // and any order but 64 can take the kernels for 8.
  constexpr int most = 64;
  const int n = s.m.rows;
  T solution[most], ones[most];
  for (int i = 0; i < n; ++i) {
    solution[i] = right_side<T>(s, i);
    ones[i] = number<T>(1);
  }
  const auto kernel = n == most ? (s.lower ? kernels::dense_lower_64 : kernels::dense_upper_64)
                                : (s.lower ? kernels::dense_lower_8 : kernels::dense_upper_8);
  // The kernels multiply by a reciprocal in any case, so a unit diagonal is given as ones. The
  // right side is overwritten by the solution.
  kernel(block, solution, solution, s.unit ? ones : static_cast<const T *>(s.m.side->diag->inverse));
  const auto *numbers = reinterpret_cast<const real_of<T> *>(solution);
  // Complex numbers are checked part by part, 16 of them for order 8. Returning before the first
  // store matters when x and y are the same array: the solve by rows that follows still needs the
  // right side.
  if (!std::all_of(numbers, numbers + n * parts<T>, [](auto number) { return std::isfinite(number); })) return false;
  for (int i = 0; i < n; ++i) store_solution<T>(s, i, solution[i]);
  return true;
}

template <class T> static sparse_status solve_diagonal(const linear_system<T> &s, const index_t *diagonal) {
  const auto kernel = s.conjugated ? solve_kernels<T>::conjugated_diagonal : solve_kernels<T>::diagonal;
  share_rows(s.m.rows, s.threads, [&](index_t begin, index_t end) {
    // No row depends on another here, so shares may run in any order. The kernel finds its value
    // through `diagonal` alone and needs neither columns nor row bounds.
    for (index_t i = begin; i < end; ++i)
      kernel(s.unit, i, s.alpha, static_cast<const T *>(s.m.values), nullptr, nullptr, diagonal, s.x, s.y);
  });
  return sparse_success;
}

bool takes_sides_by_rows(int32_t operation, const sparse_handle &a, const sparse_descr &descr, index_t count) {
  if (a.format != sparse_csr || descr.type != sparse_triangular || count < 2) return false;
  const bool transposed = operation != sparse_as_is, lower = (descr.fill == sparse_lower) != transposed;
  const sparse_matrix_data *const m = transposed ? a.data_t : a.data;
  const sparse_solve_data *const known = m && m->opt ? m->opt->solve : nullptr;
  // Without a record the rows are solved as stored, which gains from two sides on.
  if (!known) return true;
  // Sweeps solve a few sides sooner one by one: they have rows in the lanes, and by level on all threads.
  const sparse_triangle &triangle = lower ? known->lower : known->upper;
  // A dense block solves single columns only. For slices it depends on the order: 5 sides are
  // taken by rows without levels, but not with them.
  return !known->dense_diag && (!triangle.start || count >= (triangle.order ? 8 : 4));
}

template <class T> sparse_status solve_numbers(int32_t operation, T alpha, sparse_handle &a, const sparse_descr &descr,
                                               const right_sides<T> &sides) {
  // A diagonal is its own transpose, so only triangles need the transposed matrix. It must be
  // there before data_t is read below.
  const bool transposed = descr.type == sparse_triangular && operation != sparse_as_is;
  if (transposed) {
    if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, operation)) return status;
  }
  const sparse_matrix_data &m = transposed ? *a.data_t : *a.data;
  const bool conjugated = is_complex<T> && operation == sparse_conjugate_transposed;
  // Two ways to conjugate meet here: solves by rows read the conjugated values through `rows`,
  // while prepared data comes from m's plain values and gets `conjugated` passed along. Mixing
  // them would conjugate twice or not at all.
  const sparse_matrix_data rows = arrays_of(m, transposed && conjugated ? m.conj_values : m.values);
  if (lacks(sparse_csr, m, rows.values)) return sparse_internal_error;
  const sparse_index_buffers *const known = m.side ? m.side->indices : nullptr;
  const int threads = threads_for(a, m, sides.count);
  const bool lower = (descr.fill == sparse_lower) != transposed, unit = descr.diag == sparse_unit;
  const bool triangular = descr.type == sparse_triangular;
  const sparse_solve_data *const prepared = triangular ? prepared_solves(a.data_type, m, lower, unit) : nullptr;
  split_matrix by_rows;
  // This is also where a solve lands whose record is there but has no usable diagonal. If an entry
  // is really missing, the split says so before y is touched.
  if (!prepared) {
    const sparse_status status =
        triangular ? split<T>(rows, known, unit, by_rows) : find_diagonal(m, known, unit, threads, by_rows);
    if (status) return status;
  }
  // Only triangles may come by rows, as takes_sides_by_rows sees to: solve_abreast needs the whole
  // split matrix, which isn't filled for a diagonal.
  if (sides.layout == sparse_row_major) {
    if (prepared) {
      const sparse_triangle &triangle = lower ? prepared->lower : prepared->upper;
      sweep_abreast<T>(m, lower, triangle, reciprocals<T>(m, triangle, unit), alpha, conjugated, sides);
    } else {
      solve_abreast<T>(by_rows, lower, unit, alpha, sides);
    }
    return sparse_success;
  }

  // Columns are dealt out in turn: with 5 columns and 2 threads, one solves 0, 2 and 4, the other
  // 1 and 3.
  return each_column(sides.count, threads, [&](int64_t c) -> sparse_status {
    const linear_system<T> system = {.m = m,
                                     .lower = lower,
                                     .unit = unit,
                                     .conjugated = conjugated,
                                     .alpha = alpha,
                                     .x = sides.x + c * sides.ld,
                                     .y = sides.y + c * sides.ld,
                                     .threads = threads};
    if (!triangular) return solve_diagonal(system, by_rows.diagonal);
    if (!prepared) return solve_by_rows(system, by_rows);
    if (!prepared->dense_diag) return solve_in_slices(system, lower ? prepared->lower : prepared->upper);
    if (solve_in_block(system, static_cast<const T *>(prepared->dense_diag))) return sparse_success;
    // by_rows was left empty because there was prepared data, and columns may be solved at the
    // same time, so each one that falls back splits the matrix for itself.
    split_matrix own;
    const sparse_status status = split<T>(rows, known, unit, own);
    return status ? status : solve_by_rows(system, own);
  });
}
#define SOLVE(T)                                                                                                       \
  template sparse_status solve_numbers(int32_t, T, sparse_handle &, const sparse_descr &, const right_sides<T> &);
// The template's body is known only in this file, so a type that callers elsewhere use must be
// listed here.
SOLVE(float)
SOLVE(double)
SOLVE(zelk_complex_float)
SOLVE(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE_TRSV(int32_t operation, const void *alpha, sparse_handle *matrix, sparse_descr descr,
                                    const void *x, void *y) {
  if (!matrix || !alpha || !x || !y) return sparse_not_initialized;
  if (const sparse_status status = check_solve(operation, *matrix, descr)) return status;
  if (matrix->rows == 0) return sparse_success; // an empty matrix has no arrays
  if (matrix->format == sparse_bsr) {
    // A BSR matrix counts rows in blocks: 10 rows of blocks of order 3 make vectors of 30
    // elements. They are passed on as a single column.
    const index_t n = matrix->rows * matrix->data->block_size;
    return ZELK_CORE_SPARSE_TRSM(operation, alpha, matrix, descr, sparse_column_major, x, 1, n, y, n);
  }
  // alpha, x and y come without a type and are read as the matrix's own, so they must match it. A
  // single column leaves all threads to the solve itself.
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return solve_numbers<T>(operation, scalar<T>(alpha), *matrix, descr,
                            {sparse_column_major, 1, matrix->rows, static_cast<const T *>(x), static_cast<T *>(y)});
  });
}
