// The outer factors of a product of a sparse matrix with its own transpose, with or without another matrix between
// them.
#pragma once

#include <algorithm>

#include "core/sparse/forms.h"
#include "rounding/products.h"
#include "sparse/kernels.h"

namespace zelk::ZELK_WIDTH {

template <class T> void conjugate_all(size_t count, T *values) {
  for (size_t i = 0; i < count; ++i) values[i] = conjugate(values[i]);
}

// `left` is an n x k matrix, and `right` its conjugate transpose, with sorted rows. Entries are numbers, or square
// blocks: of these n and k count rows and columns, too.
template <class T> struct outer_factors {
  index_t block_size = 1, block_col_major = 0;
  index_t n = 0, k = 0;
  csr_arrays<T> left = {}, right = {};
  bool conjugated = false; // the product of the conjugated matrices is formed, and conjugated at the end
  sparse_matrix_data own_left = {}, own_right = {};

  // `t` is the conjugate transpose of `a`, which has so many rows and columns.
  sparse_status prepare(int32_t operation, index_t rows, index_t cols, const csr_arrays<T> &a, const csr_arrays<T> &t) {
    conjugated = is_complex<T> && operation == sparse_transposed;
    if (operation == sparse_as_is) {
      n = rows, k = cols, left = a, right = t;
      return sparse_success;
    }
    n = cols, k = rows, left = t, right = a;
    return for_rows_of_right([](const index_t *begin, const index_t *end) { return std::is_sorted(begin, end); })
               ? sparse_success
               : copy_right();
  }

  // Makes one entry of those that stand in one place. Kernels that follow the diagonal through `right` count on it.
  sparse_status add_up_repeated() {
    if (for_rows_of_right(
            [](const index_t *begin, const index_t *end) { return std::adjacent_find(begin, end) == end; }))
      return sparse_success;
    if (!own_right.rows_start) {
      if (sparse_status status = copy_right()) return status;
    }
    merge_neighbours(own_right);
    if (sparse_status status = transpose_arrays(sparse_csr, data_type, own_right, own_left)) return status;
    left = view<T>(own_left, own_left.values);
    if (own_left.values) conjugate_all(own_left.nnz * entry_values(own_left), static_cast<T *>(own_left.values));
    return sparse_success;
  }

  ~outer_factors() {
    free_arrays(own_left);
    free_arrays(own_right);
  }

private:
  static constexpr int32_t data_type = row_kernels<T>::data_type;

  // Whether test(begin, end) is true for the columns of every row.
  template <class Test> bool for_rows_of_right(const Test &test) const {
    for (index_t i = 0; i < k; ++i) {
      const index_t start = right.rows_start[i], end = std::max(start, right.rows_end[i]);
      if (!test(right.col_indx + (start - right.base), right.col_indx + (end - right.base))) return false;
    }
    return true;
  }

  // Transposing twice sorts.
  sparse_status copy_right() {
    sparse_matrix_data from = {}, turned = {};
    from.rows = k;
    from.cols = n;
    from.base = right.base;
    from.block_size = block_size;
    from.block_col_major = block_col_major;
    from.rows_start = const_cast<index_t *>(right.rows_start);
    from.rows_end = const_cast<index_t *>(right.rows_end);
    from.col_indx = const_cast<index_t *>(right.col_indx);
    from.values = const_cast<T *>(right.values);
    if (sparse_status status = transpose_arrays(sparse_csr, data_type, from, turned)) return status;
    const sparse_status status = transpose_arrays(sparse_csr, data_type, turned, own_right);
    free_arrays(turned);
    if (!status) right = view<T>(own_right, own_right.values);
    return status;
  }

  static void merge_neighbours(sparse_matrix_data &m) {
    const size_t size = entry_values(m);
    T *const values = static_cast<T *>(m.values);
    index_t from = 0, to = 0;
    for (index_t i = 0; i < m.rows; ++i) {
      const index_t first = to, end = m.rows_end[i] - m.base;
      for (; from < end; ++from) {
        const bool joins = to > first && m.col_indx[to - 1] == m.col_indx[from];
        if (!joins) m.col_indx[to++] = m.col_indx[from];
        for (size_t e = 0; e < size && values; ++e) {
          T &sum = values[(to - 1) * size + e];
          const T x = values[from * size + e];
          sum = joins ? plus(sum, x) : x;
        }
      }
      m.rows_end[i] = to + m.base;
    }
    m.nnz = to;
  }
};

} // namespace zelk::ZELK_WIDTH
