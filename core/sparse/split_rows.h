// Rows that are split at the diagonal, as solves row by row need them: what lies left of it comes first, then what is
// on it, if anything, then the rest. Entries are numbers or blocks.
#pragma once

#include <cstring>

#include "frame/work.h"
#include "simd/element.h"
#include "sparse/handle.h"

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

// Finds the first entry in each row that isn't left of the diagonal, counted from 0. False if any behind it is out of
// place.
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

// The entries of a matrix in rows that can be split.
template <class T> struct sorted_copy {
  work<index_t> indices;
  work<T> values;

  // Gives m the new arrays. Of several entries on the diagonal the first one stays, or the last one.
  sparse_status make(sparse_matrix_data &m, bool last_counts) {
    const int64_t entries = stored_entries(m.rows, m.rows_start, m.rows_end), size = entry_values(m);
    if (entries < 0) return sparse_not_supported;
    indices = obtain<index_t>(entries + 1 + m.rows);
    values = obtain<T>(entries * size);
    if (!indices || !values) return sparse_alloc_failed;
    index_t *const starts = indices.get(), *const columns = starts + m.rows + 1, at = 0;
    const auto add = [&, from = anywhere(static_cast<const T *>(m.values))](int64_t p) {
      columns[at] = m.col_indx[p] - m.base;
      for (int64_t k = 0; k < size; ++k) values[at * size + k] = from[p * size + k];
      ++at;
    };
    for (index_t i = 0; i < m.rows; ++i) {
      const index_t begin = m.rows_start[i] - m.base, end = m.rows_end[i] - m.base, own = i + m.base;
      index_t diagonal = -1;
      starts[i] = at;
      for (index_t p = begin; p < end; ++p) {
        if (m.col_indx[p] < own) add(p);
        if (m.col_indx[p] == own && (diagonal < 0 || last_counts)) diagonal = p;
      }
      if (diagonal >= 0) add(diagonal);
      for (index_t p = begin; p < end; ++p) {
        if (m.col_indx[p] > own) add(p);
      }
    }
    starts[m.rows] = at;
    m.base = 0;
    m.rows_start = starts;
    m.rows_end = starts + 1;
    m.col_indx = columns;
    m.values = values.get();
    return sparse_success;
  }
};

} // namespace zelk::ZELK_WIDTH
