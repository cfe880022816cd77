// The core library's other forms of a matrix.
#include <algorithm>

#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Checks the two operations that give a handle another form of its matrix: transposeMatrix, which
// hangs a transposed record on it, and copy_sparse_matrix, which replaces the caller's arrays by
// its own. Values are changed behind the handle's back to see which arrays it reads, and the
// results are compared with dense matrices. A transposed record is kept and filled again on a
// later call, so callers may hold on to its address. Coordinate matrices are refused by the
// transposition and leave that test early.
TEST(sparse_forms, transposed) {
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(12, 18, 13);
    stored_matrix<T> matrix(a, how);
    sparse_handle *handle = matrix.handle;
    EXPECT_EQ(ZELK_CORE_SPARSE(transposeMatrix)(handle, sparse_transposed), how.format == sparse_coo ? 6 : 0);
    if (how.format == sparse_coo) return;
    EXPECT_TRUE(dense_of_transposed<T>(handle) == apply(sparse_transposed, a));
    EXPECT_FALSE(handle->data_t->conj_values);
    const sparse_matrix_data *record = handle->data_t;
    // Threads may read it while others ask for it.
    const sparse_matrix_data before = *record;
    EXPECT_EQ(ZELK_CORE_SPARSE(transposeMatrix)(handle, sparse_transposed), sparse_success);
    EXPECT_EQ(std::memcmp(record, &before, sizeof before), 0);
    // The form keeps the format of its matrix, so its lines are columns for a compressed sparse
    // column matrix and rows otherwise.
    const index_t lines = how.format == sparse_csc ? record->cols : record->rows;
    for (index_t i = 0; i < lines; ++i) {
      // Row pointers count from the base, so the array is shifted by it: with base 1, a first
      // pointer of 1 leads to element 0.
      const index_t *indices = record->col_indx - record->base;
      EXPECT_TRUE(std::is_sorted(indices + record->rows_start[i], indices + record->rows_end[i]));
    }

    // Filled again, the same record has the new values; the conjugated ones stay once somebody has asked for them.
    for (T &x : matrix.values) x = sum_of(x, x);
    // The conjugated request comes first, so the plain one after it has to leave the conjugated
    // values in place.
    for (int32_t operation : {sparse_conjugate_transposed, sparse_transposed}) {
      EXPECT_EQ(ZELK_CORE_SPARSE(transposeMatrix)(handle, operation), sparse_success);
      EXPECT_EQ(handle->data_t, record);
      EXPECT_TRUE(dense_of_transposed<T>(handle) == apply(sparse_transposed, dense_of<T>(handle)));
      EXPECT_EQ(record->conj_values != nullptr, is_complex<T>);
      if (!is_complex<T>) continue;
      // nnz counts blocks: 5 blocks of size 2 have 5 · 2 · 2 = 20 elements.
      const size_t count = record->nnz * how.block_size * how.block_size;
      for (size_t i = 0; i < count; ++i) {
        const T *values = static_cast<const T *>(record->values), *conj = static_cast<const T *>(record->conj_values);
        EXPECT_TRUE(same_bits(conj[i], conjugate(values[i])));
      }
    }
  });
}

TEST(sparse_forms, arrays_of_its_own) {
  const int64_t blocks = zelk_core_live_blocks();
  for_all_matrices([](auto element, const storage &how) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(12, 18, 14);
    stored_matrix<T> matrix(a, how);
    ASSERT_EQ(ZELK_CORE_SPARSE(copy_sparse_matrix)(matrix.handle), sparse_success);
    // Wipes the caller's array; a handle that still read it would now give zeros.
    std::fill(matrix.values.begin(), matrix.values.end(), T{});
    EXPECT_TRUE(dense_of<T>(matrix.handle) == a);
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// Whatever is refused, the matrix stays as it was, and so does a transposed form that can't be brought up to date.
TEST(sparse_forms, survive_refused_allocations) {
  using T = zelk_complex_double;
  const auto a = sparse_numbers<T>(12, 18, 15);
  for (const bool changed : {false, true}) {
    int refused = 0;
    // Each round refuses one allocation, the next one every time. Transposing takes 2 and copying
    // 4, which makes 6 failures, or 9 with the 3 for new values. Rounds beyond that refuse
    // nothing.
    for (int successes = 0; successes < 12; ++successes) {
      const int64_t blocks = zelk_core_live_blocks();
      {
        stored_matrix<T> matrix(a, {.three_array = false});
        sparse_handle *handle = matrix.handle;
        // Made before anything is refused, so there is a form to keep when bringing it up to date
        // fails.
        ASSERT_EQ(ZELK_CORE_SPARSE(transposeMatrix)(handle, sparse_transposed), sparse_success);
        if (changed) {
          for (T &x : matrix.values) x = sum_of(x, x);
        }
        const auto now = dense_of<T>(handle);
        zelk_core_fail_allocation(successes);
        const sparse_status transposed = ZELK_CORE_SPARSE(transposeMatrix)(handle, sparse_conjugate_transposed);
        const sparse_status copied = ZELK_CORE_SPARSE(copy_sparse_matrix)(handle);
        zelk_core_fail_allocation(-1);
        for (sparse_status status : {transposed, copied}) {
          EXPECT_TRUE(status == sparse_success || status == sparse_alloc_failed);
          refused += status != sparse_success;
        }
        EXPECT_TRUE(dense_of<T>(handle) == now);
        const auto form = dense_of_transposed<T>(handle);
        // After a failure, the form may still be that of the old values, but never a mixture of
        // old and new ones.
        EXPECT_TRUE(form == apply(sparse_transposed, now) || (transposed && form == apply(sparse_transposed, a)));
        EXPECT_EQ(handle->data_t->conj_values != nullptr, transposed == sparse_success);
      }
      EXPECT_EQ(zelk_core_live_blocks(), blocks);
    }
    // Row pointers to compare with and conjugated values; three new arrays for new values; four to copy.
    EXPECT_EQ(refused, changed ? 9 : 6);
  }
}

} // namespace zelk::test::ZELK_WIDTH
