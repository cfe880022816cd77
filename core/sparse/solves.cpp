// Solves with a handle's CSR matrix: slice by slice if it was prepared for that, else row by row as it is stored.
#include <numeric>

#include "core/sparse/block_solves.h"
#include "core/sparse/triangles.h"
#include "frame/work.h"
#include "rounding/products.h"
#include "sparse/kernels.h"

namespace zelk::ZELK_WIDTH {

// A matrix whose entries left of the diagonal lie in front of diagonal[i] in every row, those right of it behind it.
template <class T> struct split_matrix {
  index_t n, base;
  const index_t *rows_start, *rows_end, *col_indx;
  const T *values;
  work<index_t> diagonal;

  // Row i has its diagonal entry.
  bool has_diagonal(index_t i) const { return diagonal[i] < rows_end[i] - base && col_indx[diagonal[i]] - base == i; }
  // Finds the first entry in each row that isn't left of the diagonal. False if any behind it is out of place.
  bool find_diagonal() {
    bool in_place = true;
    for (index_t i = 0; i < n; ++i) {
      const index_t end = rows_end[i] - base, own = i + base;
      index_t p = rows_start[i] - base;
      while (p < end && col_indx[p] < own) ++p;
      diagonal[i] = p;
      for (p += has_diagonal(i); p < end; ++p) in_place &= col_indx[p] > own;
    }
    return in_place;
  }
};

// The entries of a matrix in rows that can be split.
template <class T> struct sorted_copy {
  work<index_t> indices;
  work<T> values;

  sparse_status make(split_matrix<T> &m) {
    const int64_t entries = stored_entries(m.n, m.rows_start, m.rows_end);
    if (entries < 0) return sparse_not_supported;
    indices = obtain<index_t>(entries + 1 + m.n);
    values = obtain<T>(entries);
    if (!indices || !values) return sparse_alloc_failed;
    index_t *const starts = indices.get(), *const columns = starts + m.n + 1, at = 0;
    for (index_t i = 0; i < m.n; ++i) {
      starts[i] = at;
      for (int side : {-1, 0, 1}) {
        for (index_t p = m.rows_start[i] - m.base; p < m.rows_end[i] - m.base; ++p) {
          const index_t column = m.col_indx[p] - m.base;
          if ((column > i) - (column < i) != side) continue;
          columns[at] = column;
          values[at++] = anywhere(m.values)[p];
          if (side == 0) break;
        }
      }
    }
    starts[m.n] = at;
    m = {m.n, 0, starts, starts + 1, columns, values.get(), std::move(m.diagonal)};
    return sparse_success;
  }
};

template <class T>
static sparse_status solve_triangle(split_matrix<T> m, bool lower, bool unit, T alpha, const T *x, T *y) {
  const work<index_t> order = obtain<index_t>(m.n);
  m.diagonal = obtain<index_t>(m.n);
  if (!order || !m.diagonal) return sparse_alloc_failed;
  sorted_copy<T> sorted;
  if (!m.find_diagonal()) {
    if (const sparse_status status = sorted.make(m)) return status;
    m.find_diagonal();
  }
  for (index_t i = 0; i < m.n && !unit; ++i) {
    if (!m.has_diagonal(i)) return sparse_invalid_value;
  }
  std::iota(order.get(), order.get() + m.n, 0);
  const auto kernel = lower ? solve_kernels<T>::lower_row : solve_kernels<T>::upper_row;
  const index_t *const bounds = lower ? m.rows_start : m.rows_end;
  for (index_t i = 0; i < m.n; ++i)
    kernel(unit, lower ? i : m.n - 1 - i, alpha, m.values, m.col_indx, bounds, order.get(), m.diagonal.get(), x, y,
           m.base);
  return sparse_success;
}

// Solves with a triangle that was prepared. One set of transposed values serves conjugated ones, too: the vectors are
// conjugated instead.
template <class T> static sparse_status solve_prepared(const sparse_triangle &triangle, const sparse_matrix_data &m,
                                                       bool lower, bool unit, bool conjugated, T alpha, const T *x,
                                                       T *y) {
  const work<T> solution = obtain<T>(size_t(m.rows) + 1);
  if (!solution) return sparse_alloc_failed;
  for (index_t i = 0; i < m.rows; ++i) {
    const T scaled = times(alpha, T(anywhere(x)[i]));
    solution[i] = conjugated ? conjugate(scaled) : scaled;
  }
  solution[m.rows] = {};
  sweep_triangle<T>(triangle, m.rows, lower, unit ? nullptr : static_cast<const T *>(m.side->diag->inverse),
                    solution.get());
  for (index_t i = 0; i < m.rows; ++i) anywhere(y)[i] = conjugated ? conjugate(solution[i]) : solution[i];
  return sparse_success;
}

template <class T>
static sparse_status solve_diagonal(split_matrix<T> m, bool conjugated, bool unit, T alpha, const T *x, T *y) {
  m.diagonal = obtain<index_t>(m.n);
  if (!m.diagonal) return sparse_alloc_failed;
  for (index_t i = 0; i < m.n; ++i) {
    index_t &p = m.diagonal[i] = m.rows_start[i] - m.base;
    while (p < m.rows_end[i] - m.base && m.col_indx[p] - m.base != i) ++p;
    if (!unit && !m.has_diagonal(i)) return sparse_invalid_value;
  }
  const auto kernel = conjugated ? solve_kernels<T>::conjugated_diagonal : solve_kernels<T>::diagonal;
  for (index_t i = 0; i < m.n; ++i) kernel(unit, i, alpha, m.values, nullptr, nullptr, m.diagonal.get(), x, y);
  return sparse_success;
}

template <class T>
static sparse_status solve(int32_t operation, T alpha, sparse_handle &a, const sparse_descr &descr, const T *x, T *y) {
  const bool conjugated = is_complex<T> && operation == sparse_conjugate_transposed, unit = descr.diag == sparse_unit;
  const bool transposed = descr.type == sparse_triangular && operation != sparse_as_is;
  if (transposed) {
    if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, operation)) return status;
  }
  const sparse_matrix_data &m = transposed ? *a.data_t : *a.data;
  const void *values = transposed && conjugated ? m.conj_values : m.values;
  if (lacks(sparse_csr, m, values)) return sparse_internal_error;
  split_matrix<T> rows = {a.rows, m.base, m.rows_start, m.rows_end, m.col_indx, static_cast<const T *>(values), {}};
  if (descr.type == sparse_diagonal) return solve_diagonal<T>(std::move(rows), conjugated, unit, alpha, x, y);
  const bool lower = (descr.fill == sparse_lower) != transposed;
  if (const sparse_triangle *triangle = prepared_triangle(a.data_type, m, lower, unit))
    return solve_prepared<T>(*triangle, m, lower, unit, transposed && conjugated, alpha, x, y);
  return solve_triangle<T>(std::move(rows), lower, unit, alpha, x, y);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE_TRSV(int32_t operation, const void *alpha, sparse_handle *matrix, sparse_descr descr,
                                    const void *x, void *y) {
  if (!matrix || !alpha || !x || !y) return sparse_not_initialized;
  if (const sparse_status status = check_solve(operation, *matrix, descr)) return status;
  if (matrix->rows == 0) return sparse_success; // an empty matrix has no arrays
  if (matrix->format == sparse_bsr) {
    const index_t n = matrix->rows * matrix->data->block_size;
    return ZELK_CORE_SPARSE_TRSM(operation, alpha, matrix, descr, sparse_column_major, x, 1, n, y, n);
  }
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return solve<T>(operation, *zelk::anywhere(static_cast<const T *>(alpha)), *matrix, descr,
                    static_cast<const T *>(x), static_cast<T *>(y));
  });
}
