// Other forms of a handle's matrix: transposed, and with arrays of its own.
#include <cstring>

#include "core/sparse/drivers.h"
#include "core/sparse/forms.h"
#include "simd/reg.h"

namespace zelk::ZELK_WIDTH {

bool allocate_arrays(sparse_matrix_data &m, index_t n, bool with_values, size_t value_bytes) {
  m.owned = 1;
  m.shared = 0;
  m.three_array = 1;
  m.rows_start = allocate_zeros<index_t>(n + 1);
  m.rows_end = m.rows_start ? m.rows_start + 1 : nullptr;
  m.col_indx = allocate_array<index_t>(m.nnz);
  m.values = with_values ? allocate(m.nnz * value_bytes) : nullptr;
  if (m.rows_start && m.col_indx && (m.values || !with_values)) return true;
  free_arrays(m);
  return false;
}

// ---- transposition ----

// Calls visit(p, at, i) for the entries: p goes to place `at` of the transposed matrix, with index i there. `next` has
// the place that comes next in every line. Lines are taken in their order, so the new ones are sorted. Ends with the
// first answer that is false.
template <class Visit>
static bool each_place(index_t n, const sparse_matrix_data &from, index_t *next, const Visit &visit) {
  const index_t base = from.base, *const starts = from.rows_start, *const ends = from.rows_end,
                *const crossing = from.col_indx;
  for (index_t i = 0; i < n; ++i) {
    for (index_t p = starts[i] - base, end = ends[i] - base; p < end; ++p) {
      if (!visit(size_t(p), size_t(next[crossing[p] - base]++), i + base)) return false;
    }
  }
  return true;
}

// Blocks are transposed, too: place(element, x) writes x or compares it, and says whether to go on. The order of
// elements within them stays what it was.
template <class T, class Place> static bool place_entry(const T *from, T *to, size_t size, const Place &place) {
  if (size == 1) return place(*to, load<T>(from));
  for (size_t j = 0; j < size; ++j) {
    for (size_t k = 0; k < size; ++k) {
      if (!place(to[k * size + j], load<T>(from + j * size + k))) return false;
    }
  }
  return true;
}

// The same for all entries, whose indices are placed first.
template <class T, class Place> static bool place_entries(index_t n, const sparse_matrix_data &from, index_t *next,
                                                          const sparse_matrix_data &to, const Place &place) {
  const T *const values = static_cast<const T *>(from.values);
  T *const new_values = static_cast<T *>(to.values);
  const size_t size = from.block_size, area = size * size;
  return each_place(n, from, next,
                    [=, indices = to.col_indx, entries = size_t(to.nnz)](size_t p, size_t at, index_t i) {
                      return at < entries && place(indices[at], i) &&
                             (!new_values || place_entry(values + p * area, new_values + at * area, size, place));
                    });
}

sparse_status transpose_arrays(int32_t format, int32_t data_type, const sparse_matrix_data &from,
                               sparse_matrix_data &to) {
  const index_t n = lines(format, from), crossing = format == sparse_csc ? from.rows : from.cols;
  to.rows = from.cols;
  to.cols = from.rows;
  to.nnz = stored_entries(n, from.rows_start, from.rows_end);
  to.base = from.base;
  to.block_size = from.block_size;
  to.block_col_major = from.block_col_major;
  to.copyable = 1;
  if (index_t end; to.nnz < 0 || __builtin_add_overflow(to.nnz, to.base, &end)) return sparse_not_supported;
  if (!allocate_arrays(to, crossing, from.values, entry_values(from) * element_size(data_type)))
    return sparse_alloc_failed;

  index_t *const start = to.rows_start;
  each_place(n, from, start + 1, [](size_t, size_t, index_t) { return true; }); // counts them
  for (index_t i = 0; i < crossing; ++i) start[i + 1] += start[i];
  run_with_type(data_type, [&]<class T>(T) {
    place_entries<T>(n, from, start, to, [](auto &element, auto x) {
      element = x;
      return true;
    });
  });
  // Every start has moved on to the next one's place.
  std::memmove(start + 1, start, crossing * sizeof(index_t));
  start[0] = 0;
  for (index_t i = 0; i <= crossing; ++i) start[i] += to.base;
  return sparse_success;
}

// Whether `to` is what transpose_arrays would make of `from`, to the bit. `next` is room for an index of each line.
static bool is_transposed(int32_t format, int32_t data_type, const sparse_matrix_data &from,
                          const sparse_matrix_data &to, index_t *next) {
  const index_t n = lines(format, from), crossing = lines(format, to);
  if (!from.values != !to.values || stored_entries(n, from.rows_start, from.rows_end) != to.nnz) return false;
  for (index_t i = 0; i < crossing; ++i) next[i] = to.rows_start[i] - to.base;
  const bool same = run_with_type(data_type, [&]<class T>(T) {
    return place_entries<T>(n, from, next, to,
                            [](const auto &element, auto x) { return !std::memcmp(&element, &x, sizeof x); });
  });
  // Nothing may have gone from one line into the next.
  for (index_t i = 0; i < crossing && same; ++i) {
    if (next[i] + to.base != to.rows_end[i]) return false;
  }
  return same;
}

// Gives a transposed form its new arrays. What was prepared for the old ones goes, but new values only ask for a
// refill.
static void use_arrays(int32_t format, sparse_matrix_data &m, const sparse_matrix_data &arrays) {
  const size_t n = lines(format, arrays);
  const bool same_structure = m.rows_start &&
                              !std::memcmp(m.rows_start, arrays.rows_start, (n + 1) * sizeof(index_t)) &&
                              !std::memcmp(m.col_indx, arrays.col_indx, arrays.nnz * sizeof(index_t));
  if (same_structure)
    mark_changed(&m);
  else
    clear_prepared(m);
  free_arrays(m);
  release(m.conj_values);
  sparse_matrix_data filled = arrays;
  filled.side = m.side;
  filled.opt = m.opt;
  m = filled;
}

// Makes the transposed form, or makes it anew if the caller has changed the matrix.
static sparse_status update_transposed(sparse_handle &handle) {
  const sparse_matrix_data &from = *handle.data;
  if (const sparse_matrix_data *t = handle.data_t) {
    auto *next = allocate_array<index_t>(lines(handle.format, *t));
    if (!next) return sparse_alloc_failed;
    const bool done = is_transposed(handle.format, handle.data_type, from, *t, next);
    release(next);
    if (done) return sparse_success;
  }
  sparse_matrix_data to = {};
  if (sparse_status status = transpose_arrays(handle.format, handle.data_type, from, to)) return status;
  // Whoever asked for conjugated values before may have prepared something with them.
  const bool conjugated = handle.data_t && handle.data_t->conj_values && to.values;
  if (!handle.data_t) handle.data_t = alloc_matrix_data(is_complex_type(handle.data_type));
  if (!handle.data_t || (conjugated && !conjugate_values(handle.format, handle.data_type, to))) {
    free_arrays(to);
    return sparse_alloc_failed;
  }
  use_arrays(handle.format, *handle.data_t, to);
  return sparse_success;
}

static sparse_status transpose_matrix(sparse_handle *handle, int32_t operation) {
  if (!handle || !handle->data) return sparse_internal_error;
  if (handle->format == sparse_coo) return sparse_not_supported;
  if (lacks(handle->format, *handle->data, handle->data->col_indx)) return sparse_internal_error;
  const handle_lock lock(*handle);
  if (!handle->has_prepared_data_t) {
    if (sparse_status status = update_transposed(*handle)) return status;
  }
  sparse_matrix_data &t = *handle->data_t;
  const bool conjugated = is_complex_type(handle->data_type) && operation == sparse_conjugate_transposed;
  if (!conjugated || t.conj_values || !t.values) return sparse_success;
  return conjugate_values(handle->format, handle->data_type, t) ? sparse_success : sparse_alloc_failed;
}

// ---- arrays of its own ----

static sparse_status copy_sparse_matrix(sparse_handle *handle) {
  if (!handle || !handle->data) return sparse_internal_error;
  if (handle->format == sparse_coo ? handle->coo->owned : handle->data->owned) return sparse_success;
  const bool copied = handle->format == sparse_coo ? own_arrays(handle->data_type, *handle->coo)
                                                   : own_arrays(handle->format, handle->data_type, *handle->data);
  return copied ? sparse_success : sparse_alloc_failed;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE(transposeMatrix)(sparse_handle *handle, int32_t operation) {
  return transpose_matrix(handle, operation);
}

sparse_status ZELK_CORE_SPARSE(copy_sparse_matrix)(sparse_handle *handle) { return copy_sparse_matrix(handle); }
