// What the drivers of products and solves with a handle's matrix begin with.
#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>

#include "core/team.h"
#include "core/zelk_core_settings.h"
#include "core/zelk_core_sparse.h"
#include "simd/element.h"

namespace zelk::ZELK_WIDTH {

// What is wrong with op(matrix) of a CSR or CSC handle, or of a BSR one where the driver takes blocks, read as `descr`
// says. Others aren't supported.
inline sparse_status check_matrix(int32_t operation, const sparse_handle &a, const sparse_descr &descr,
                                  bool takes_blocks = false) {
  if (!known_operation(operation) || !valid_descr(descr)) return sparse_invalid_value;
  const bool has_blocks = takes_blocks && a.format == sparse_bsr;
  if (a.format != sparse_csr && a.format != sparse_csc && !has_blocks) return sparse_not_supported;
  if (!known_type(a.data_type) || !a.data || (a.rows > 0 && (!a.data->rows_start || !a.data->rows_end)))
    return sparse_internal_error;
  if (descr.type != sparse_general && a.rows != a.cols) return sparse_invalid_value;
  // Elements are counted like indices.
  if (index_t elements; __builtin_mul_overflow(std::max(a.rows, a.cols), a.data->block_size, &elements))
    return sparse_not_supported;
  if (lacks(a.format, *a.data, a.data->values) || lacks(a.format, *a.data, a.data->col_indx))
    return sparse_internal_error;
  return sparse_success;
}

// Threads for one pass over so many bytes, or for several: what the setting says, or as many as are worth it.
inline int threads_for_bytes(int64_t bytes, int64_t passes = 1) {
  constexpr int64_t bytes_per_thread = 1 << 19; // below this a thread costs more than it saves
  if (const int wanted = zelk_core_threads(); wanted > 0) return wanted;
  return int(std::clamp<int64_t>(bytes / bytes_per_thread * passes, 1, zelk_core_processors()));
}

// The same for passes over a matrix.
inline int threads_for(const sparse_handle &a, const sparse_matrix_data &m, int64_t passes = 1) {
  const int64_t n = lines(a.format, m), entries = n == 0 ? 0 : std::max<int64_t>(m.rows_end[n - 1] - m.base, n);
  return threads_for_bytes(entries * int64_t(sizeof(index_t) + entry_values(m) * element_size(a.data_type)), passes);
}

// What a caller's pointer to a scalar says.
template <class T> T scalar(const void *at) { return *anywhere(static_cast<const T *>(at)); }

// run(T{}) for an element type that is known.
template <class Run> auto run_with_type(int32_t data_type, const Run &run) {
  switch (data_type) {
  case sparse_double:
    return run(double{});
  case sparse_single:
    return run(float{});
  case sparse_double_complex:
    return run(zelk_complex_double{});
  default:
    return run(zelk_complex_float{});
  }
}

// Calls fill(line) for a record whose matrix got new values: the only line that has them, or -1. Operations with one
// handle may start at the same time: one of them does it, the others wait.
template <class Record, class Fill> void refresh(Record &record, const Fill &fill) {
  const std::atomic_ref changed(record.values_changed);
  if (!changed.load(std::memory_order_acquire)) return;
  static std::mutex turn;
  const std::lock_guard lock(turn);
  const index_t lines = changed.load(std::memory_order_relaxed);
  if (!lines) return;
  fill(lines > 0 ? lines - 1 : -1);
  changed.store(0, std::memory_order_release);
}

} // namespace zelk::ZELK_WIDTH
