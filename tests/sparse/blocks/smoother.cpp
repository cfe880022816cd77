// The LU smoother with block matrices by handle, as they are and prepared.
#include "core/zelk_core_sparse.h"
#include "tests/sparse/blocks/system.h"

namespace zelk::test::ZELK_WIDTH {

// Runs single steps of the LU smoother through a matrix handle and compares x with a model that
// keeps the matrix and the inverses of its diagonal blocks. The main test takes a step on the
// fresh handle, prepares it, and repeats the step after every change of values, so stale prepared
// data would show up as a wrong x. Each change therefore has to reach both the handle and the
// model, inverses included. Two further tests cover rows with repeated or absent diagonal blocks
// and steps that run out of memory.
constexpr sparse_descr general = {sparse_general, 0, 0};

template <class T> static void check_step(sparse_handle *handle, const block_system<T> &system) {
  const guarded<T> b(whole_numbers<T>(system.a.rows, 3, 2));
  guarded<T> x(whole_numbers<T>(system.a.rows, 4, 1));
  // Has to come before the step, which overwrites x.
  const auto want = system.smoothed(b.values(), x.values());
  ASSERT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(sparse_as_is, handle, general, b, x), sparse_success);
  // Complex blocks have pivots whose reciprocals are rounded.
  double largest = 1;
  for (const T &element : want) largest = std::max(largest, size_of(element));
  for (index_t i = 0; i < system.a.rows; ++i)
    ASSERT_LE(distance(x.data()[i], want[i]), is_complex<T> ? largest * (is_single<T> ? 1e-5 : 1e-14) : 0)
        << "element " << i;
}

template <class T> static void optimize(sparse_handle *handle) {
  ZELK_SPARSE(set_lu_smoother_hint)(handle, sparse_as_is, general, 10);
  ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
}

template <class T> static void check_smoother(const storage &how, int32_t memory_hint) {
  block_system<T> system(how.block_size);
  const stored_matrix<T> stored(system.a, how);
  check_step(stored.handle, system);
  ZELK_SPARSE(set_memory_hint)(stored.handle, memory_hint);
  optimize<T>(stored.handle);
  const bool readable = how.three_array && how.block_layout == sparse_row_major && !how.before;
  // Real matrices are prepared if the arrays may be copied, or else if they can be read in place:
  // three arrays, blocks by rows, no window. Of the storages below, only the first is prepared
  // under both hints. Complex matrices keep working unprepared.
  EXPECT_EQ(stored.handle->applied.lu_smoother != nullptr,
            !is_complex<T> && (memory_hint == sparse_copy_arrays || readable));
  check_step(stored.handle, system);

  // New values beside the diagonal and on it reach what was prepared.
  const index_t size = how.block_size;
  // Taken before any change, so that the doubling further down starts from the first values even
  // if the handle writes into the arrays of stored.
  std::vector<T> values = stored.values;
  const auto set = [&](index_t i, index_t j, T value) {
    system.a(i, j) = value;
    ASSERT_EQ(sparse_api<T>::set_value(stored.handle, i + how.base, j + how.base, value), sparse_success);
  };
  bool changed_beside = false;
  for (index_t j = 0; j < system.a.cols && !changed_beside; ++j) {
    // Looks in the first row of block row 2 for an element outside the diagonal block; for size 3
    // that is row 6 without columns 6 to 8. A nonzero element is sure to be stored, so it can be
    // set.
    if (j / size == 2 || zelk::is_zero(system.a(2 * size, j))) continue;
    set(2 * size, j, number<T>(2));
    changed_beside = true;
  }
  check_step(stored.handle, system);
  for (index_t c = 1; c < size; ++c) {
    if (zelk::is_zero(system.a(3 * size, 3 * size + c))) continue;
    set(3 * size, 3 * size + c, number<T>(3));
    // Keeps the model's inverse in step by hand: the inverse of the rows (1, 3) and (0, 1) is (1,
    // -3) and (0, 1). For size 2 this is element 3 * 4 + 1 = 13.
    system.inverses[3 * size * size + c] = number<T>(-3);
  }
  check_step(stored.handle, system);

  // All of them: the matrix as it was, doubled.
  system = block_system<T>(size);
  for (T &value : values) value = sum_of(value, value);
  for (T &element : system.a.elements) element = sum_of(element, element);
  // Doubling a block halves its inverse. Halving is exact in binary, so real types can still be
  // compared without tolerance.
  for (T &element : system.inverses) element = product_of(element, number<T>(0.5));
  ASSERT_EQ(sparse_api<T>::update_values(stored.handle, 0, nullptr, nullptr, values.data()), sparse_success);
  // This step comes before optimize is called again, so the new values must arrive without it.
  check_step(stored.handle, system);
  optimize<T>(stored.handle);
  check_step(stored.handle, system);
}

TEST(block_smoother, takes_steps_on_matrices_of_every_storage) {
  const int64_t live = zelk_core_live_blocks();
  for (const index_t size : {2, 3, 4, 9}) {
    for (const storage &how : {storage{.format = sparse_bsr, .block_size = size},
                               {.format = sparse_bsr, .block_size = size, .before = 1},
                               {.format = sparse_bsr, .base = 1, .block_size = size, .three_array = false},
                               {.format = sparse_bsr,
                               .base = 1,
                               .block_size = size,
                               .block_layout = sparse_column_major,
                               .reversed = true}}) {
      for (const int32_t memory_hint : {sparse_keep_arrays, sparse_copy_arrays}) {
        SCOPED_TRACE(testing::Message() << "size " << size << " layout " << how.block_layout << " hint " << memory_hint
                                        << (how.three_array ? "" : " with gaps") << (how.before ? " in a window" : ""));
        for_each_type([&]<class T>(T) { check_smoother<T>(how, memory_hint); });
      }
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Of several diagonal blocks in a row the last one counts. Without one there is no step.
TEST(block_smoother, takes_the_last_diagonal_block) {
  std::vector<index_t> starts = {0, 2, 4}, columns = {0, 0, 0, 1};
  std::vector<double> values = {7, 7, 7, 7, 1, 0, 0, 1, 1, 2, 0, 1, 1, 0, 0, 1};
  const std::vector<double> b = {1, 2, 3, 4}, old(4, 5);
  for (const bool complete : {true, false}) {
    // Turns the last block into a second one of column 0 when complete is false, which leaves
    // block row 1 without a diagonal block.
    columns[3] = complete;
    sparse_handle *handle = nullptr;
    ASSERT_EQ(sparse_api<double>::create_bsr(&handle, 0, sparse_row_major, 2, 2, 2, starts.data(), starts.data() + 1,
                                             columns.data(), values.data()),
              sparse_success);
    for (int optimized = 0; optimized < 2; ++optimized) {
      std::vector<double> x = old;
      EXPECT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(sparse_as_is, handle, general, b.data(), x.data()),
                complete ? sparse_success : sparse_invalid_value);
      // Block row 0 uses the identity and ignores the block of sevens, so x begins with 1, 2.
      // Block row 1 subtracts (1, 2; 0, 1) times these new values, 1 + 4 = 5 and 2, from 3 and 4.
      // A refused step leaves x untouched.
      EXPECT_EQ(x, complete ? (std::vector<double>{1, 2, 3 - 5, 4 - 2}) : old);
      // Has to succeed even without the diagonal block; only the step reports that.
      optimize<double>(handle);
    }
    ZELK_SPARSE(destroy)(handle);
  }
}

TEST(block_smoother, leaves_x_alone_when_memory_is_short) {
  const block_system<double> system(4);
  const std::vector<double> b(rows * 4, 2), old(rows * 4, 1);
  for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
    const stored_matrix<double> stored(system.a, {.format = sparse_bsr, .block_size = 4, .block_layout = layout});
    for (const bool prepared : {false, true}) {
      std::vector<double> x = old;
      if (prepared) optimize<double>(stored.handle);
      with_refused_allocations(
          [&] {
            if (prepared) sparse_api<double>::set_value(stored.handle, 0, 0, 1); // the first step must refill
            const sparse_status status =
                ZELK_CORE_OF_HANDLE(lu_smoother)(sparse_as_is, stored.handle, general, b.data(), x.data());
            // A step may succeed or fail here, but after a failure x must hold its old values, not
            // a half-finished step.
            EXPECT_TRUE(!status || x == old);
            return status;
          },
          [&] { x = old; });
    }
  }
}

} // namespace zelk::test::ZELK_WIDTH
