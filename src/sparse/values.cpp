// New values for a matrix whose structure stays.
#include <immintrin.h>

#include <cstring>

#include "sparse/handle.h"
#include "storage/diagonal_inverse.h"

namespace zelk::ZELK_WIDTH {

// The first of n indices that equals `wanted`, or -1.
static index_t find_index(const index_t *indices, index_t n, index_t wanted) {
  using V = reg<index_t>;
  constexpr index_t w = lanes<V>;
  index_t i = 0;
  for (; n - i >= w; i += w) {
    // Equal lanes are all ones, so the lowest set bit belongs to the first match. With indices of
    // 4 bytes and a match in lane 2, bits 8 to 11 are set, and 8 / 4 gives 2.
    if (const int bytes = _mm256_movemask_epi8(__m256i(load<V>(indices + i) == wanted)))
      return i + __builtin_ctz(bytes) / index_t(sizeof(index_t));
  }
  // The last indices, fewer than w, are taken singly, so that no load reads past the array.
  for (; i < n; ++i) {
    if (indices[i] == wanted) return i;
  }
  return -1;
}

// The position of the entry (line, indx) of a compressed matrix, or -1. `line` counts from 0, `indx` from the base.
static index_t find_entry(int32_t format, const sparse_matrix_data &m, index_t line, index_t indx) {
  if (line < 0 || line >= lines(format, m) || !m.col_indx) return -1;
  const index_t start = m.rows_start[line] - m.base;
  // Only the line's own entries are searched: with base 1, a start of 4 and an end of 7, these are
  // three from position 3 on.
  const index_t found = find_index(m.col_indx + start, m.rows_end[line] - m.base - start, indx);
  return found < 0 ? -1 : start + found;
}

// Compares the numbers as they are stored, base included. Of duplicates only the first is found.
static index_t find_entry(const sparse_coo_data &coo, index_t row, index_t col) {
  for (index_t i = 0; i < coo.nnz; ++i) {
    if (coo.row_indx[i] == row && coo.col_indx[i] == col) return i;
  }
  return -1;
}

// Gives an element of a compressed matrix a new value. False when it isn't stored.
template <class T> static bool store_value(int32_t format, sparse_matrix_data &m, index_t row, index_t col, T value) {
  const index_t size = m.block_size, i = row - m.base, j = col - m.base;
  // Negative numbers must be caught before the division, which rounds towards zero: -1 / 2 is 0
  // and would pass for the first block.
  if (i < 0 || j < 0 || size == 0) return false; // an empty matrix may have blocks of no size
  const bool by_columns = format == sparse_csc;
  const index_t line = (by_columns ? j : i) / size, other = (by_columns ? i : j) / size;
  const index_t entry = find_entry(format, m, line, other + m.base);
  if (entry < 0) return false;
  const index_t inner = m.block_col_major ? j % size * size + i % size : i % size * size + j % size;
  // Widened before multiplying, because the number of values can exceed index_t where the number
  // of blocks doesn't. Entry 3 with size 2 and inner 2 gives 14.
  const size_t at = size_t(entry) * size * size + inner;
  anywhere(static_cast<T *>(m.values))[at] = value;
  // The conjugated copy has the same layout, so the same position serves both.
  if (m.conj_values) static_cast<T *>(m.conj_values)[at] = conjugate(value);
  return true;
}

// The copies of the diagonal that solves with an optimized matrix read. Lines count from 0.
template <class T> static void set_diagonal(sparse_matrix_data &m, index_t line, T value) {
  static_cast<T *>(m.side->diag->diagonal)[line] = value;
  static_cast<T *>(m.side->diag->inverse)[line] = diagonal_inverse(value);
  const index_t size = m.opt->solve->dense_block;
  if (size == 8 || size == 64) static_cast<T *>(m.opt->solve->dense_diag)[line * (size + 1)] = value;
}

template <class T>
static sparse_status set_value(int32_t data_type, sparse_handle *handle, index_t row, index_t col, T value) {
  if (!handle) return sparse_not_initialized;
  if (row < 0 || col < 0 || handle->format < sparse_coo || handle->format > sparse_bsr) return sparse_invalid_value;
  // The arrays are cast to T from here on, so the types must agree first.
  if (handle->data_type != data_type) return sparse_invalid_value;
  if (handle->format == sparse_coo) {
    if (!handle->coo || !handle->coo->values) return sparse_internal_error;
    const index_t entry = find_entry(*handle->coo, row, col);
    if (entry < 0) return sparse_invalid_value;
    anywhere(static_cast<T *>(handle->coo->values))[entry] = value;
    return sparse_success;
  }

  if (!handle->data || !handle->data->values) return sparse_internal_error;
  sparse_matrix_data &m = *handle->data;
  const index_t line = row - m.base;
  // Only a diagonal element of a CSR matrix with solve data has further copies to keep in step.
  // `line` can be -1, when row is 0 and the base 1.
  const bool in_solves = handle->format == sparse_csr && row == col && line >= 0 && line < m.rows && m.opt &&
                         m.opt->solve && m.side && m.side->diag;
  // Checked before anything is written, so that a refusal leaves the matrix as it was.
  if (in_solves && (!m.side->diag->diagonal || !m.side->diag->inverse)) return sparse_invalid_value;
  if (!store_value(handle->format, m, row, col, value)) return sparse_invalid_value;
  if (in_solves) set_diagonal(m, line, value);
  // The transposed copy holds the element with row and column exchanged. Whether it was found
  // there doesn't affect the status.
  if (handle->data_t && handle->data_t->values) store_value(handle->format, *handle->data_t, col, row, value);
  const bool by_rows = handle->format == sparse_csr;
  // Only in CSR is a row a line of storage that can be named; the other formats pass -1. In the
  // transposed copy the line is the column.
  mark_changed(handle->data, by_rows ? line : -1);
  mark_changed(handle->data_t, by_rows ? col - m.base : -1);
  mark_changed(handle->data_aux[0]);
  return sparse_success;
}

// One body serves all types: values come as void, and the size of an element from the handle's
// data_type.
static sparse_status update_values ZELK_SPARSE_UPDATE_VALUES(index_t, sparse_handle, void) {
  if (!handle) return sparse_not_initialized;
  if (nvalues < 0) return sparse_invalid_value;
  // Only a full replacement in stored order is supported, so lists of positions are refused.
  if (indx || indy || (handle->format != sparse_csr && handle->format != sparse_bsr)) return sparse_not_supported;
  if (!values) return sparse_not_initialized;
  if (!handle->data) return sparse_internal_error;
  sparse_matrix_data &m = *handle->data;
  const size_t count = m.nnz < 0 ? 0 : size_t(m.nnz) * entry_values(m);
  // Arrays of the handle's own count the gaps between lines, too.
  const auto without_gaps = [&] { return size_t(stored_entries(m.rows, m.rows_start, m.rows_end)) * entry_values(m); };
  // nvalues = 0 skips the check. The sum over the lines is worked out only when nvalues differs
  // from the plain count.
  if (nvalues != 0 && size_t(nvalues) != count && size_t(nvalues) != without_gaps()) return sparse_invalid_value;

  // A matrix that doesn't own its arrays takes over the caller's pointer without copying, so that
  // array must live as long as the matrix uses it.
  if (!m.owned) {
    m.values = values;
  } else {
    const size_t bytes = count * element_size(handle->data_type);
    if (!m.values) m.values = allocate(bytes);
    if (!m.values) return sparse_alloc_failed;
    std::memcpy(m.values, values, bytes);
  }
  // Reached only once the new values are in place. What was derived from the old ones, such as the
  // conjugated copy, is dropped here, where set_value patches single elements.
  free_forms(*handle);
  free_matrix_side(m.side);
  release(m.conj_values);
  free_hints(*handle);
  if (m.opt) drop_value_dependent(*m.opt);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// data_type must be the constant that belongs to T, since set_value relies on it for its casts.
#define VALUES(letter, T, data_type)                                                                                   \
  sparse_status ZELK_SPARSE(letter##_set_value) ZELK_SPARSE_SET_VALUE(index_t, sparse_handle, T) {                     \
    return set_value<T>(data_type, handle, row, col, value);                                                           \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_update_values) ZELK_SPARSE_UPDATE_VALUES(index_t, sparse_handle, T) {             \
    return update_values(handle, nvalues, indx, indy, values);                                                         \
  }

VALUES(d, double, sparse_double)
VALUES(s, float, sparse_single)
VALUES(c, zelk_complex_float, sparse_single_complex)
VALUES(z, zelk_complex_double, sparse_double_complex)
