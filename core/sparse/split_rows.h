// Rows that are split at the diagonal, as solves row by row need them: what lies left of it comes first, then what is
// on it, if anything, then the rest. Entries are numbers or blocks.
#pragma once

#include <algorithm>
#include <memory>

#include "core/sparse/forms.h"
#include "rounding/vector_sum.h"
#include "simd/element.h"
#include "simd/reg.h"

namespace zelk::ZELK_WIDTH {

// A matrix with nothing but its arrays, which it doesn't own. Other threads may be adding the rest right now.
inline sparse_matrix_data arrays_of(const sparse_matrix_data &m, void *values) {
  sparse_matrix_data arrays = {};
  arrays.rows = m.rows;
  arrays.cols = m.cols;
  arrays.nnz = m.nnz;
  arrays.base = m.base;
  arrays.block_size = m.block_size;
  arrays.block_col_major = m.block_col_major;
  arrays.rows_start = m.rows_start;
  arrays.rows_end = m.rows_end;
  arrays.col_indx = m.col_indx;
  arrays.values = values;
  return arrays;
}

// The first entry of row i on the diagonal, or the row's end if it has none. Counted from 0, as are all positions here.
inline int64_t diagonal_entry(const sparse_matrix_data &m, int64_t i) {
  int64_t p = int64_t(m.rows_start[i]) - m.base;
  const int64_t end = int64_t(m.rows_end[i]) - m.base;
  while (p < end && int64_t(m.col_indx[p]) - m.base != i) ++p;
  return p;
}

// How often the rows of a matrix store their diagonal, at least and at most.
struct diagonal_counts {
  int64_t least, most;
  bool are_one() const { return least == 1 && most == 1; }
};
inline diagonal_counts count_diagonals(const sparse_matrix_data &m) {
  using V = reg<index_t>;
  diagonal_counts all{2, 0};
  for (index_t i = 0; i < m.rows; ++i) {
    const index_t own = i + m.base;
    const int64_t end = int64_t(m.rows_end[i]) - m.base;
    int64_t p = int64_t(m.rows_start[i]) - m.base;
    V found{}; // true is -1
    for (; p + lanes<V> <= end; p += lanes<V>) found -= load<V>(m.col_indx + p) == own;
    if (p < end) found -= (load_part<V>(m.col_indx + p, end - p) == own) & V(lane_mask<index_t>(end - p));
    const int64_t count = fold_neighbours(fold(found));
    all = {std::min(all.least, count), std::max(all.most, count)};
  }
  return all;
}

// Finds the first entry in each row that isn't left of the diagonal. False if any behind it is out of place.
inline bool find_diagonal(const sparse_matrix_data &m, index_t *diagonal) {
  bool in_place = true;
  for (index_t i = 0; i < m.rows; ++i) {
    const index_t end = m.rows_end[i] - m.base, own = i + m.base;
    index_t p = m.rows_start[i] - m.base;
    while (p < end && m.col_indx[p] < own) ++p;
    diagonal[i] = p;
    for (p += p < end && m.col_indx[p] == own; p < end; ++p) in_place &= m.col_indx[p] > own;
  }
  return in_place;
}

// Whether row i has an entry on the diagonal, and whether all rows do.
inline bool has_diagonal(const sparse_matrix_data &m, const index_t *diagonal, index_t i) {
  return diagonal[i] < m.rows_end[i] - m.base && m.col_indx[diagonal[i]] - m.base == i;
}
inline bool has_diagonal(const sparse_matrix_data &m, const index_t *diagonal) {
  index_t i = 0;
  while (i < m.rows && has_diagonal(m, diagonal, i)) ++i;
  return i == m.rows;
}

struct free_matrix {
  void operator()(sparse_matrix_data *m) const { free_matrix_data(m); }
};
using matrix_pointer = std::unique_ptr<sparse_matrix_data, free_matrix>;

// Takes the entries of a matrix into the arrays of another, whose rows can then be split. Of several on the diagonal
// the first one stays, or the last one.
template <class T> void sort_entries(const sparse_matrix_data &from, bool last_counts, sparse_matrix_data &to) {
  const int64_t size = entry_values(from);
  index_t at = 0;
  const auto add = [&, old = anywhere(static_cast<const T *>(from.values)),
                    values = static_cast<T *>(to.values)](int64_t p) {
    to.col_indx[at] = from.col_indx[p] - from.base;
    for (int64_t k = 0; k < size; ++k) values[at * size + k] = old[p * size + k];
    ++at;
  };
  for (index_t i = 0; i < from.rows; ++i) {
    const index_t begin = from.rows_start[i] - from.base, end = from.rows_end[i] - from.base, own = i + from.base;
    index_t diagonal = -1;
    to.rows_start[i] = at;
    for (index_t p = begin; p < end; ++p) {
      if (from.col_indx[p] < own) add(p);
      if (from.col_indx[p] == own && (diagonal < 0 || last_counts)) diagonal = p;
    }
    if (diagonal >= 0) add(diagonal);
    for (index_t p = begin; p < end; ++p) {
      if (from.col_indx[p] > own) add(p);
    }
  }
  to.rows_start[from.rows] = at;
}

// The same for a new matrix, which has nothing but its arrays.
template <class T> sparse_status copy_sorted(const sparse_matrix_data &from, bool last_counts, matrix_pointer &copy) {
  const index_t entries = stored_entries(from.rows, from.rows_start, from.rows_end);
  if (entries < 0) return sparse_not_supported;
  copy.reset(allocate_record<sparse_matrix_data>());
  if (!copy) return sparse_alloc_failed;
  *copy = arrays_of(from, nullptr);
  copy->nnz = entries;
  copy->base = 0;
  if (!allocate_arrays(*copy, from.rows, true, entry_values(from) * sizeof(T))) return sparse_alloc_failed;
  sort_entries<T>(from, last_counts, *copy);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH
