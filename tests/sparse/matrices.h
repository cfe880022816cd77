// Sparse matrices for tests: made from a dense one in any storage, read back into a dense one.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "core/zelk_core_settings.h"
#include "sparse/handle.h"
#include "tests/support/dense_matrix.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// The functions of an element type.
template <class T> struct sparse_api;
#define SPARSE_API(T, letter, type)                                                                                    \
  template <> struct sparse_api<T> {                                                                                   \
    static constexpr int32_t data_type = type;                                                                         \
    static constexpr auto *create_coo = ZELK_SPARSE(letter##_create_coo);                                              \
    static constexpr auto *create_csr = ZELK_SPARSE(letter##_create_csr);                                              \
    static constexpr auto *create_csc = ZELK_SPARSE(letter##_create_csc);                                              \
    static constexpr auto *create_bsr = ZELK_SPARSE(letter##_create_bsr);                                              \
    static constexpr auto *export_coo = ZELK_SPARSE(letter##_export_coo);                                              \
    static constexpr auto *export_csr = ZELK_SPARSE(letter##_export_csr);                                              \
    static constexpr auto *export_csc = ZELK_SPARSE(letter##_export_csc);                                              \
    static constexpr auto *export_bsr = ZELK_SPARSE(letter##_export_bsr);                                              \
    static constexpr auto *set_value = ZELK_SPARSE(letter##_set_value);                                                \
    static constexpr auto *update_values = ZELK_SPARSE(letter##_update_values);                                        \
    static constexpr auto *spmmd = ZELK_SPARSE(letter##_spmmd);                                                        \
  };
SPARSE_API(double, d, sparse_double)
SPARSE_API(float, s, sparse_single)
SPARSE_API(zelk_complex_float, c, sparse_single_complex)
SPARSE_API(zelk_complex_double, z, sparse_double_complex)

template <class T> double size_of(const T &x) {
  if constexpr (is_complex<T>)
    return std::hypot(x.re, x.im);
  else
    return std::abs(x);
}

template <class T> double distance(const T &a, const T &b) { return size_of(sum_of(a, negated(b))); }

// Whole numbers, about one in `every` of them stored; the others are zero. Some rows and columns stay empty.
template <class T> dense_matrix<T> sparse_numbers(index_t rows, index_t cols, uint64_t seed, int every = 3) {
  random_source random(seed);
  dense_matrix<T> a(rows, cols);
  const std::vector<T> values = whole_numbers<T>(a.elements.size(), seed + 1);
  for (index_t i = 0; i < rows; ++i) {
    for (index_t j = 0; j < cols; ++j) {
      if (random.below(every) == 0 && i % 7 != 5) a(i, j) = values[size_t(i) * cols + j];
    }
  }
  return a;
}

struct storage {
  int32_t format = sparse_csr;
  int32_t base = 0;
  index_t block_size = 1;
  int32_t block_layout = sparse_row_major;
  bool three_array = true; // else separate ends, and gaps between the lines
  bool reversed = false;   // the entries of a line from the last to the first
  index_t before = 0;      // entries that lie before the first line, as in a window of a larger matrix
};

// The arrays of a matrix and a handle over them. The dimensions must be multiples of the block size. Elements that are
// zero aren't stored.
template <class T> struct stored_matrix {
  storage how;
  index_t lines = 0;
  std::vector<index_t> starts, ends, rows, indices;
  std::vector<T> values;
  sparse_handle *handle = nullptr;

  stored_matrix(const dense_matrix<T> &a, storage how = {}) : how(how) {
    const index_t size = how.block_size;
    const bool by_columns = how.format == sparse_csc;
    lines = (by_columns ? a.cols : a.rows) / size;
    const index_t across = (by_columns ? a.rows : a.cols) / size;
    indices.assign(how.before, -1);
    values.assign(how.before * size * size, make<T>([] { return -99; }));
    starts.push_back(how.before + how.base);
    for (index_t line = 0; line < lines; ++line) {
      for (index_t k = 0; k < across; ++k) {
        const index_t other = how.reversed ? across - 1 - k : k;
        add_entry(a, by_columns ? other : line, by_columns ? line : other, other);
      }
      ends.push_back(index_t(indices.size()) + how.base);
      if (!how.three_array) {
        indices.push_back(-1);
        values.resize(values.size() + size * size, make<T>([] { return -99; }));
      }
      starts.push_back(index_t(indices.size()) + how.base);
    }
    create(a.rows / size, a.cols / size);
  }
  stored_matrix(const stored_matrix &) = delete;
  ~stored_matrix() { ZELK_SPARSE(destroy)(handle); }

private:
  void add_entry(const dense_matrix<T> &a, index_t i, index_t j, index_t other) {
    const index_t size = how.block_size;
    std::vector<T> block;
    bool any = false;
    for (index_t k = 0; k < size * size; ++k) {
      const bool by_rows = how.block_layout == sparse_row_major;
      const T x = a(i * size + (by_rows ? k / size : k % size), j * size + (by_rows ? k % size : k / size));
      any |= !same_bits(x, T{});
      block.push_back(x);
    }
    if (!any) return;
    rows.push_back(i + how.base);
    indices.push_back(other + how.base);
    values.insert(values.end(), block.begin(), block.end());
  }

  void create(index_t m, index_t n) {
    using api = sparse_api<T>;
    index_t *end = how.three_array ? starts.data() + 1 : ends.data();
    switch (how.format) {
    case sparse_coo:
      api::create_coo(&handle, how.base, m, n, indices.size(), rows.data(), indices.data(), values.data());
      break;
    case sparse_csr:
      api::create_csr(&handle, how.base, m, n, starts.data(), end, indices.data(), values.data());
      break;
    case sparse_csc:
      api::create_csc(&handle, how.base, m, n, starts.data(), end, indices.data(), values.data());
      break;
    default:
      api::create_bsr(&handle, how.base, how.block_layout, m, n, how.block_size, starts.data(), end, indices.data(),
                      values.data());
    }
  }
};

// A handle's matrix, read through the exports; entries of one place add up. Empty when an export fails.
template <class T> dense_matrix<T> dense_of(const sparse_handle *handle) {
  using api = sparse_api<T>;
  int32_t base, layout = sparse_row_major;
  index_t m, n, nnz, size = 1, *starts, *ends, *indices;
  void *data;
  sparse_status status;
  if (handle->format == sparse_coo) {
    status = api::export_coo(handle, &base, &m, &n, &nnz, &starts, &indices, &data);
  } else if (handle->format == sparse_csc) {
    status = api::export_csc(handle, &base, &m, &n, &starts, &ends, &indices, &data);
  } else {
    status = api::export_bsr(handle, &base, &layout, &m, &n, &size, &starts, &ends, &indices, &data);
  }
  if (status != sparse_success) return {0, 0};
  const T *values = static_cast<const T *>(data);
  dense_matrix<T> a(m * size, n * size);
  if (handle->format == sparse_coo) {
    for (index_t p = 0; p < nnz; ++p) {
      T &x = a(starts[p] - base, indices[p] - base);
      x = sum_of(x, values[p]);
    }
    return a;
  }
  const bool by_columns = handle->format == sparse_csc;
  for (index_t line = 0; line < (by_columns ? n : m); ++line) {
    for (index_t p = starts[line] - base; p < ends[line] - base; ++p) {
      const index_t i = by_columns ? indices[p] - base : line, j = by_columns ? line : indices[p] - base;
      for (index_t k = 0; k < size * size; ++k) {
        const bool by_rows = layout == sparse_row_major;
        T &x = a(i * size + (by_rows ? k / size : k % size), j * size + (by_rows ? k % size : k / size));
        x = sum_of(x, values[p * size * size + k]);
      }
    }
  }
  return a;
}

// The transposed form of a handle as a handle of its own, to be read like one.
template <class T> dense_matrix<T> dense_of_transposed(const sparse_handle *handle) {
  sparse_handle transposed = *handle;
  transposed.data = handle->data_t;
  return dense_of<T>(&transposed);
}

// The storages that a test goes through.
inline const storage all_storages[] = {
    {.format = sparse_coo},
    {.format = sparse_coo, .base = 1},
    {.format = sparse_csr},
    {.format = sparse_csr, .base = 1, .reversed = true},
    {.format = sparse_csr, .base = 1, .three_array = false},
    {.format = sparse_csr, .before = 3},
    {.format = sparse_csc},
    {.format = sparse_csc, .base = 1, .three_array = false},
    {.format = sparse_bsr, .block_size = 2},
    {.format = sparse_bsr, .block_size = 2, .before = 1},
    {.format = sparse_bsr, .base = 1, .block_size = 3, .block_layout = sparse_column_major, .three_array = false},
};

// Calls test(T{}, storage) for every element type and storage.
template <class Test> void for_all_matrices(const Test &test) {
  for (const storage &how : all_storages) {
    SCOPED_TRACE(testing::Message() << "format " << how.format << " base " << how.base << " block " << how.block_size
                                    << (how.three_array ? "" : " with gaps") << (how.before ? " in a window" : ""));
    test(double{}, how);
    test(float{}, how);
    test(zelk_complex_float{}, how);
    test(zelk_complex_double{}, how);
  }
}

// Runs `call`, which answers with a status, with its first allocation refused, then its second, and so on until it
// gets all it asks for. Whatever is refused, the status says so, and `undo` leaves nothing behind.
template <class Call, class Undo> void with_refused_allocations(const Call &call, const Undo &undo) {
  for (int64_t successes = 0; successes < 1000; ++successes) {
    const int64_t blocks = zelk_core_live_blocks(), allocations = zelk_core_allocations();
    zelk_core_fail_allocation(successes);
    const sparse_status status = call();
    zelk_core_fail_allocation(-1);
    const bool complete = zelk_core_allocations() - allocations < successes;
    if (status != sparse_success) {
      EXPECT_EQ(status, sparse_alloc_failed) << "after " << successes;
    }
    undo();
    EXPECT_EQ(zelk_core_live_blocks(), blocks) << "after " << successes;
    if (complete) {
      EXPECT_EQ(status, sparse_success);
    }
    if (complete) return;
  }
}

} // namespace zelk::test::ZELK_WIDTH
