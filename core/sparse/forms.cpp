// Other forms of a handle's matrix: transposed, and with arrays of its own.
#include <cstring>

#include "core/sparse/forms.h"
#include "simd/element.h"

namespace zelk::ZELK_WIDTH {

// The stored entries of all lines.
static index_t stored_entries(int32_t format, const sparse_matrix_data &m) {
  index_t count = 0;
  for (index_t i = 0; i < lines(format, m); ++i) {
    if (m.rows_start[i] < m.rows_end[i]) count += m.rows_end[i] - m.rows_start[i];
  }
  return count;
}

// Arrays in the form where rows_end is rows_start + 1, with the row pointers zeroed. What is missing stays null.
static bool allocate_arrays(sparse_matrix_data &m, index_t n, bool with_values, size_t value_bytes) {
  m.owned = 1;
  m.shared = 0;
  m.three_array = 1;
  m.rows_start = static_cast<index_t *>(allocate_zeroed((n + 1) * sizeof(index_t)));
  m.rows_end = m.rows_start ? m.rows_start + 1 : nullptr;
  m.col_indx = static_cast<index_t *>(allocate(m.nnz * sizeof(index_t)));
  m.values = with_values ? allocate(m.nnz * value_bytes) : nullptr;
  if (m.rows_start && m.col_indx && (m.values || !with_values)) return true;
  free_arrays(m);
  return false;
}

static void use_arrays(sparse_matrix_data &m, const sparse_matrix_data &arrays) {
  if (m.owned && !m.shared) free_arrays(m);
  release(m.conj_values);
  sparse_matrix_data filled = arrays;
  filled.side = m.side;
  filled.opt = m.opt;
  m = filled;
}

// ---- transposition ----

// Sends every entry to its line of the transposed matrix, whose starts are given. Lines are taken in their order, so
// the new ones come out sorted. Blocks are transposed, too; the order of elements within them stays what it was.
template <class T> static void scatter_entries(index_t n, const sparse_matrix_data &from, sparse_matrix_data &to) {
  const auto *values = anywhere(static_cast<const T *>(from.values));
  T *new_values = static_cast<T *>(to.values);
  const index_t size = from.block_size;
  for (index_t i = 0; i < n; ++i) {
    for (index_t p = from.rows_start[i] - from.base; p < from.rows_end[i] - from.base; ++p) {
      const size_t at = to.rows_start[from.col_indx[p] - from.base]++;
      to.col_indx[at] = i + from.base;
      if (!new_values) continue;
      for (index_t j = 0; j < size; ++j) {
        for (index_t k = 0; k < size; ++k)
          new_values[(at * size + k) * size + j] = values[(size_t(p) * size + j) * size + k];
      }
    }
  }
}

template <class T> static bool add_conjugated(sparse_matrix_data &m) {
  const size_t count = m.nnz * entry_values(m);
  T *conj = static_cast<T *>(m.conj_values = allocate(count * sizeof(T)));
  const T *values = static_cast<const T *>(m.values);
  for (size_t i = 0; conj && i < count; ++i) conj[i] = {values[i].re, -values[i].im};
  return conj;
}

bool transpose_arrays(int32_t format, int32_t data_type, bool conjugated, const sparse_matrix_data &from,
                      sparse_matrix_data &to) {
  const index_t n = lines(format, from), crossing = format == sparse_csc ? from.rows : from.cols;
  to.rows = from.cols;
  to.cols = from.rows;
  to.nnz = stored_entries(format, from);
  to.base = from.base;
  to.block_size = from.block_size;
  to.block_col_major = from.block_col_major;
  to.copyable = 1;
  if (!allocate_arrays(to, crossing, from.values, entry_values(from) * element_size(data_type))) return false;

  index_t *start = to.rows_start;
  for (index_t i = 0; i < n; ++i) {
    for (index_t p = from.rows_start[i] - from.base; p < from.rows_end[i] - from.base; ++p)
      ++start[from.col_indx[p] - from.base + 1];
  }
  for (index_t i = 0; i < crossing; ++i) start[i + 1] += start[i];

  bool complete = true;
  switch (data_type) {
  case sparse_double:
    scatter_entries<double>(n, from, to);
    break;
  case sparse_single:
    scatter_entries<float>(n, from, to);
    break;
  case sparse_double_complex:
    scatter_entries<zelk_complex_double>(n, from, to);
    complete = !conjugated || add_conjugated<zelk_complex_double>(to);
    break;
  default:
    scatter_entries<zelk_complex_float>(n, from, to);
    complete = !conjugated || add_conjugated<zelk_complex_float>(to);
  }
  // Every start has moved on to the next one's place.
  std::memmove(start + 1, start, crossing * sizeof(index_t));
  start[0] = 0;
  for (index_t i = 0; i <= crossing; ++i) start[i] += to.base;
  if (!complete) free_arrays(to);
  return complete;
}

// What the optimizers built for the old arrays: new values only ask for a refill.
static void keep_prepared(int32_t format, sparse_matrix_data &m, const sparse_matrix_data &next) {
  if (!m.opt || !m.rows_start) return;
  const size_t n = lines(format, next);
  const bool same_structure = !std::memcmp(m.rows_start, next.rows_start, (n + 1) * sizeof(index_t)) &&
                              !std::memcmp(m.col_indx, next.col_indx, next.nnz * sizeof(index_t));
  if (same_structure)
    mark_changed(&m);
  else
    clear_opt_data(*m.opt);
}

static sparse_status transpose_matrix(sparse_handle *handle, int32_t operation) {
  if (!handle || !handle->data) return sparse_internal_error;
  if (handle->format == sparse_coo) return sparse_not_supported;
  const sparse_matrix_data &from = *handle->data;
  if (lacks(handle->format, from, from.col_indx)) return sparse_internal_error;
  // A caller may hold both the transposed and the conjugate transposed values of one matrix.
  const bool conjugated = is_complex_type(handle->data_type) && from.values &&
                          (operation == sparse_conjugate_transposed || (handle->data_t && handle->data_t->conj_values));
  if (!handle->data_t) handle->data_t = alloc_matrix_data(is_complex_type(handle->data_type));
  sparse_matrix_data to = {};
  if (!handle->data_t || !transpose_arrays(handle->format, handle->data_type, conjugated, from, to)) {
    free_matrix_data(handle->data_t);
    return sparse_alloc_failed;
  }
  keep_prepared(handle->format, *handle->data_t, to);
  use_arrays(*handle->data_t, to);
  return sparse_success;
}

// ---- arrays of its own ----

static sparse_status copy_sparse_matrix(sparse_handle *handle) {
  if (!handle || !handle->data) return sparse_internal_error;
  if (handle->format == sparse_coo ? handle->coo->owned : handle->data->owned) return sparse_success;
  const bool copied = handle->format == sparse_coo ? own_arrays(handle->data_type, *handle->coo)
                                                   : own_arrays(handle->format, handle->data_type, *handle->data);
  return copied ? sparse_success : sparse_alloc_failed;
}

static sparse_status convert_to_3_arrays(sparse_handle *handle) {
  if (!handle || !handle->data) return sparse_internal_error;
  if (handle->format == sparse_coo) return sparse_not_supported;
  sparse_matrix_data &m = *handle->data;
  if (m.three_array) return sparse_success;
  const index_t n = lines(handle->format, m);
  const size_t value_bytes = entry_values(m) * element_size(handle->data_type);
  sparse_matrix_data to = m;
  to.nnz = stored_entries(handle->format, m);
  to.conj_values = nullptr;
  if (!allocate_arrays(to, n, m.values, value_bytes)) return sparse_alloc_failed;
  size_t at = 0;
  for (index_t i = 0; i < n; ++i) {
    const index_t count = m.rows_end[i] - m.rows_start[i];
    to.rows_start[i] = index_t(at) + m.base;
    if (count <= 0) continue;
    const size_t from = m.rows_start[i] - m.base;
    std::memcpy(to.col_indx + at, m.col_indx + from, count * sizeof(index_t));
    if (m.values) {
      std::memcpy(static_cast<char *>(to.values) + at * value_bytes,
                  static_cast<const char *>(m.values) + from * value_bytes, count * value_bytes);
    }
    at += count;
  }
  to.rows_start[n] = index_t(at) + m.base;
  use_arrays(m, to);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE(transposeMatrix)(sparse_handle *handle, int32_t operation) {
  return transpose_matrix(handle, operation);
}

sparse_status ZELK_CORE_SPARSE(copy_sparse_matrix)(sparse_handle *handle) { return copy_sparse_matrix(handle); }

#define CONVERT(letter)                                                                                                \
  sparse_status ZELK_CORE_SPARSE(letter##_convert_to_3_arrays_in_place)(sparse_handle * handle, int32_t, index_t,      \
                                                                        index_t) {                                     \
    return convert_to_3_arrays(handle);                                                                                \
  }
CONVERT(d)
CONVERT(s)
CONVERT(c)
CONVERT(z)
