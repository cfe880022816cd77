/*
 * Performs one smoothing step on a matrix of square blocks: the residual of x goes through a lower
 * sweep into d, and d through an upper sweep into x, both given the inverted diagonal blocks.
 * Preparation keeps those inverses in the matrix's kernel record, with lists of the blocks on
 * either side of the diagonal if arrays may be copied. A step uses the record when the handle's
 * smoother hint is applied, and otherwise inverts the blocks for that call alone. First
 * preparation and later refresh share one fill, which relies on the pattern counted when the
 * record was made.
 */
#include "core/sparse/block_smoother.h"

#include <algorithm>
#include <cstring>

#include "core/sparse/drivers.h"
#include "core/sparse/split_rows.h"
#include "frame/work.h"
#include "rounding/products.h"
#include "sparse/blocks/kernels.h"
#include "sparse/solve/blocks.h"

namespace zelk::ZELK_WIDTH {

// ---- diagonal blocks ----

// Whether the sweeps can read the matrix itself.
static bool suits_sweeps(const sparse_matrix_data &m) {
  // The plain sweeps are passed neither rows_end, nor the base, nor the layout flag, so a matrix
  // has to meet all three conditions before its arrays can go to them directly.
  return m.three_array && !m.block_col_major && m.rows_start[0] == m.base;
}

// Room for the factors of one block.
template <class T> struct factor_room {
  // One room serves all blocks in turn. Its factors also act as scratch space when smooth_blocks
  // transposes a block.
  work<T> factors;
  work<int64_t> pivots;
  explicit factor_room(int64_t size) : factors(obtain<T>(size * size)), pivots(obtain<int64_t>(size)) {}
  explicit operator bool() const { return factors && pivots; }
};

// The inverse of a block, row-major.
template <class T>
static void invert(const T *block, int64_t size, bool column_major, const factor_room<T> &room, T *inverse) {
  using kernels = block_solve_kernels<T>;
  // Factoring overwrites its input, so it gets a copy. The identity set up in inverse is the
  // right-hand side, and the solution replaces it.
  std::memcpy(static_cast<void *>(room.factors.get()), block, size * size * sizeof(T));
  std::memset(static_cast<void *>(inverse), 0, size * size * sizeof(T));
  for (int64_t k = 0; k < size; ++k) inverse[k * size + k] = number<T>(1);
  int64_t info = 0;
  kernels::factor(&size, &size, room.factors.get(), &size, room.pivots.get(), &info);
  // Columns are read there, so that a row-major block is its transpose, and so is the result.
  kernels::solve_factored(column_major ? "T" : "N", &size, &size, room.factors.get(), &size, room.pivots.get(), inverse,
                          &size, &info);
}

// Each row needs a diagonal block here. Both ways in check that with count_diagonals first.
// Positions count blocks, so they are multiplied by the n values of one block.
template <class T> static void invert_diagonal(const sparse_matrix_data &m, const factor_room<T> &room, T *inverses) {
  const int64_t size = m.block_size, n = size * size;
  for (int64_t i = 0; i < m.rows; ++i)
    invert(static_cast<const T *>(m.values) + diagonal_entry(m, i) * n, size, m.block_col_major, room,
           inverses + i * n);
}

// ---- what the optimizer keeps ----

// The buffers of a sparse_kernel_data. Columns count from 0. Without lists the sweeps read the matrix itself.
enum block_buffer { lower_values, lower_columns, lower_counts, upper_values, upper_columns, upper_counts, inverses };

template <class P> static P *buffer(const sparse_kernel_data &data, block_buffer which) {
  return static_cast<P *>(data.buffers[which]);
}

// Writes row-major whatever the source: column-major 1 2 3 4 of size 2 becomes 1 3 2 4. The two
// blocks must not overlap, or values would be overwritten before they are read.
template <class T> static void copy_block(const T *from, int64_t size, bool column_major, T *to) {
  for (int64_t r = 0; r < size; ++r) {
    for (int64_t c = 0; c < size; ++c) to[r * size + c] = anywhere(from)[column_major ? c * size + r : r * size + c];
  }
}

template <class T> static void fill(const sparse_matrix_data &m, const factor_room<T> &room, sparse_kernel_data &data) {
  invert_diagonal(m, room, buffer<T>(data, inverses));
  if (!data.buffers[lower_values]) return;
  const int64_t size = m.block_size, n = size * size;
  int64_t lower = 0, upper = 0;
  const auto list_row = [&](int64_t i, bool is_upper, int64_t &at) {
    T *const values = buffer<T>(data, is_upper ? upper_values : lower_values);
    index_t *const columns = buffer<index_t>(data, is_upper ? upper_columns : lower_columns);
    const int64_t first = at;
    each_entry(m, i, [&](int64_t column, int64_t p) {
      // The diagonal block enters neither list, as its inverse is kept apart.
      if (is_upper ? column <= i : column >= i) return;
      copy_block(static_cast<const T *>(m.values) + p * n, size, m.block_col_major, values + at * n);
      columns[at++] = index_t(column);
    });
    buffer<index_t>(data, is_upper ? upper_counts : lower_counts)[i] = index_t(at - first);
  };
  for (int64_t i = 0; i < m.rows; ++i) list_row(i, false, lower);
  // Rows go in from the last to the first, while counts stay indexed by row. For three rows with
  // neighbours on both sides, the upper columns are 2, 1 and the upper counts 1, 1, 0.
  for (int64_t i = m.rows; i-- > 0;) list_row(i, true, upper);
}

// Only the pattern decides the sizes, so new values can be filled in later without allocating
// again.
template <class T> static bool add_record(const sparse_matrix_data &m, bool with_lists) {
  const int64_t n = int64_t(m.block_size) * m.block_size * sizeof(T);
  int64_t lower = 0, upper = 0;
  for (int64_t i = 0; i < m.rows; ++i) {
    each_entry(m, i, [&](int64_t column, int64_t) {
      lower += column < i;
      upper += column > i;
    });
  }
  // A reference, so the new record is at once the one that the matrix holds.
  sparse_kernel_data *&data = m.opt->kernel;
  data = allocate_record<sparse_kernel_data>();
  if (!data) return false;
  // The order must match block_buffer, since the loop below uses one index for both. With blocks
  // of 2 by 2 doubles n is 32 bytes, so 10 lower blocks take 320.
  const int64_t indices = sizeof(index_t), bytes[] = {lower * n,       lower * indices,  m.rows * indices, upper * n,
                                                      upper * indices, m.rows * indices, m.rows * n};
  bool complete = true;
  // Without lists only the inverses are allocated. At least one byte is asked for because a matrix
  // may have no block on one side, while a null buffer means failure here and missing lists in
  // fill and smooth_blocks.
  for (int k = with_lists ? 0 : inverses; k <= inverses && complete; ++k)
    complete = (data->buffers[k] = allocate(std::max<int64_t>(1, bytes[k])));
  if (!complete) free_record(data);
  return complete;
}

template <class T> static bool prepare(const sparse_handle &handle) {
  const sparse_matrix_data &m = *handle.data;
  const factor_room<T> room(m.block_size);
  // A record that exists already is filled again and keeps its buffers; the memory hint counts
  // only when one is made.
  if (!room || (!m.opt->kernel && !add_record<T>(m, handle.memory_hint == sparse_copy_arrays))) return false;
  fill(m, room, *m.opt->kernel);
  m.opt->kernel->values_changed = 0;
  return true;
}

// Preparation is optional: unsuitable input or short memory also returns success, only without
// setting hint.result. Complex matrices are turned away here, yet smooth_blocks handles them by
// inverting the blocks in each call.
sparse_status prepare_block_smoother(sparse_handle &handle, sparse_hint_node &hint) {
  const sparse_matrix_data &m = *handle.data;
  if (is_complex_type(handle.data_type) || handle.rows != handle.cols || m.rows == 0 || !m.opt || !m.rows_start ||
      !m.rows_end || !m.col_indx || !m.values || (handle.memory_hint != sparse_copy_arrays && !suits_sweeps(m)))
    return sparse_success;
  // Of several diagonal blocks only one counts.
  if (!count_diagonals(m).are_one()) return sparse_success;
  if (handle.data_type == sparse_double ? prepare<double>(handle) : prepare<float>(handle)) hint.result = m.opt->kernel;
  return sparse_success;
}

// ---- a step ----

// r := b - A·x
template <class T> static sparse_status find_residual(sparse_handle &a, int64_t n, const T *b, const T *x, T *r) {
  const T one = number<T>(1), minus_one = number<T>(-1);
  // The product is added to what r holds, so r has to start as b: the call then forms -1·A·x +
  // 1·r.
  std::memcpy(static_cast<void *>(r), b, n * sizeof(T));
  return ZELK_CORE_SPARSE_MV(sparse_as_is, &minus_one, &a, {sparse_general, sparse_lower, sparse_non_unit}, x, &one, r);
}

template <class T> sparse_status smooth_blocks(sparse_handle &a, const T *b, T *x) {
  using kernels = block_kernels<T>;
  const index_t rows = a.rows, size = a.data->block_size;
  const int64_t n = int64_t(rows) * size;
  const work<T> r = obtain<T>(n), d = obtain<T>(n), sums = obtain<T>(size);
  const factor_room<T> room(size);
  if (!r || !d || !sums || !room) return sparse_alloc_failed;

  // Without its hint a record is left over from earlier values.
  sparse_kernel_data *const prepared = a.applied.lu_smoother ? a.data->opt->kernel : nullptr;
  if (prepared) refresh(*prepared, [&](int64_t) { fill(*a.data, room, *prepared); });
  if (prepared && prepared->buffers[lower_values]) {
    if (const sparse_status status = find_residual(a, n, b, x, r.get())) return status;
    std::memset(static_cast<void *>(sums.get()), 0, size * sizeof(T));
    const T *const inverse = buffer<T>(*prepared, inverses);
    kernels::fused_lower(0, rows, inverse, size, 0, 0, buffer<T>(*prepared, lower_values),
                         buffer<index_t>(*prepared, lower_counts), buffer<index_t>(*prepared, lower_columns), r.get(),
                         d.get(), nullptr);
    return kernels::fused_upper(0, rows, inverse, size, 0, 0, buffer<T>(*prepared, upper_values),
                                buffer<index_t>(*prepared, upper_counts), buffer<index_t>(*prepared, upper_columns),
                                d.get(), x, sums.get(), nullptr);
  }

  sparse_handle *source = &a, of_copy = {};
  // Owns the arrays that of_copy merely points to, so it has to live until the last sweep has
  // returned.
  matrix_pointer copy;
  work<T> own;
  if (!prepared) {
    const diagonal_counts counts = count_diagonals(*a.data);
    // A row without a diagonal block leaves nothing to invert.
    if (counts.least == 0) return sparse_invalid_value;
    if (counts.most > 1 || !suits_sweeps(*a.data)) {
      if (const sparse_status status = copy_sorted<T>(*a.data, true, copy)) return status;
      T *const values = static_cast<T *>(copy->values);
      for (int64_t p = 0; p < copy->nnz && copy->block_col_major; ++p) {
        T *const block = values + p * size * size;
        // The block is moved aside first, because copy_block cannot transpose in place.
        std::memcpy(static_cast<void *>(room.factors.get()), block, size * size * sizeof(T));
        copy_block(room.factors.get(), size, true, block);
      }
      // Cleared only after the loop, whose condition reads it, and before the inversion and the
      // product, which must see the blocks as row-major.
      copy->block_col_major = 0;
      of_copy.data_type = a.data_type;
      of_copy.format = a.format;
      of_copy.rows = of_copy.cols = rows;
      of_copy.data = copy.get();
      source = &of_copy;
    }
    // One inverse for each block row: 100 rows of 3 by 3 blocks make n 300 and take 900 values.
    own = obtain<T>(n * size);
    if (!own) return sparse_alloc_failed;
    invert_diagonal(*source->data, room, own.get());
  }
  // A record without lists arrives here as well, with source still the caller's matrix:
  // preparation made such a record only if the sweeps could read that matrix.
  if (const sparse_status status = find_residual(*source, n, b, x, r.get())) return status;
  const sparse_matrix_data &m = *source->data;
  const T *const inverse = prepared ? buffer<T>(*prepared, inverses) : own.get(), *const values =
                                                                                      static_cast<const T *>(m.values);
  // The lower sweep must finish first, as the upper one reads the d it wrote.
  kernels::lower(0, rows, inverse, size, 0, values, m.rows_start, m.col_indx, r.get(), d.get());
  return kernels::upper(0, rows, rows, inverse, size, 0, values, m.rows_start, m.col_indx, d.get(), x);
}

template sparse_status smooth_blocks(sparse_handle &, const float *, float *);
template sparse_status smooth_blocks(sparse_handle &, const double *, double *);
template sparse_status smooth_blocks(sparse_handle &, const zelk_complex_float *, zelk_complex_float *);
template sparse_status smooth_blocks(sparse_handle &, const zelk_complex_double *, zelk_complex_double *);

} // namespace zelk::ZELK_WIDTH
