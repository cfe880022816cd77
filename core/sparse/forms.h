// How drivers and optimizers read a handle's matrix, and what products make of it.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// Calls visit(column, position) for the entries of row i, all counted from 0.
template <class Visit> void each_entry(const sparse_matrix_data &m, int64_t i, const Visit &visit) {
  const int64_t end = int64_t(m.rows_end[i]) - m.base;
  for (int64_t p = int64_t(m.rows_start[i]) - m.base; p < end; ++p) visit(int64_t(m.col_indx[p]) - m.base, p);
}

// A matrix as the drivers get it, in five arguments.
template <class T> struct csr_arrays {
  index_t base;
  const T *values;
  const index_t *col_indx, *rows_start, *rows_end;
};
#define ZELK_CORE_MATRIX(T, x)                                                                                         \
  zelk::ZELK_WIDTH::csr_arrays<T> {                                                                                    \
    x##_base, static_cast<const T *>(x##_values), x##_col_indx, x##_rows_start, x##_rows_end                           \
  }

#define ZELK_CORE_ARGUMENTS(x) (x).base, (x).values, (x).col_indx, (x).rows_start, (x).rows_end
template <class T> csr_arrays<T> view(const sparse_matrix_data &m, const void *values) {
  return {m.base, static_cast<const T *>(values), m.col_indx, m.rows_start, m.rows_end};
}

// The blocks of a BSR matrix's entries, and how those of both operands are stored. CSR entries are blocks of one
// element.
struct block_form {
  index_t size = 1;
  bool a_by_columns = false, b_by_columns = false;

  int64_t area() const { return int64_t(size) * size; }
};

// An array whose element `base` is the first one. Null stays null.
template <class P> P *from_base(P *array, int64_t base) { return array ? array - base : nullptr; }

// Gives a matrix with `nnz` entries in n lines arrays of its own, in the form where rows_end is rows_start + 1, with
// the row pointers zeroed. False, with none, when memory is short.
bool allocate_arrays(sparse_matrix_data &m, index_t n, bool with_values, size_t value_bytes);

// The transposed matrix in new arrays, with the indices of every line sorted. When it fails, nothing is allocated.
// Everything but the arrays and the dimensions is left to the caller.
sparse_status transpose_arrays(int32_t format, int32_t data_type, const sparse_matrix_data &from,
                               sparse_matrix_data &to);

// Turns the counts of n lines, from counts[1] on, into positions that start at `base`. False when they don't fit into
// the index type.
inline bool counts_to_pointers(index_t n, index_t base, index_t *counts) {
  counts[0] = base;
  for (index_t i = 0; i < n; ++i) {
    if (__builtin_add_overflow(counts[i], counts[i + 1], &counts[i + 1])) return false;
  }
  return true;
}

} // namespace zelk::ZELK_WIDTH
