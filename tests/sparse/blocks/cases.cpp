// Every kind of block matrix, against the dense matrix that it stands for, and what the kernels answer.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"
#include "tests/sparse/blocks/kinds.h"

namespace zelk::test::ZELK_WIDTH {

// op(A)·x through the core. Sums of whole numbers have one right answer.
template <class T> static void check_product(const stored_matrix<T> &stored, const sparse_descr &descr,
                                             const dense_matrix<T> &meant, int32_t operation) {
  const T alpha = number<T>(2, 3);
  const auto op_a = apply(operation, meant);
  const guarded<T> x(whole_numbers<T>(op_a.cols, 5));
  // Negative zero must count as zero. With it y starts as NaN, so a kernel that multiplies the old
  // y by beta instead of dropping it leaves NaN in the result.
  for (const T beta : {number<T>(-0.0, 0), alpha}) {
    const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
    guarded<T> y(old);
    // A failed ASSERT leaves this function alone, and check_kind goes on with its next operation.
    ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, stored.handle, descr, x, &beta, y), sparse_success);
    const std::vector<T> got = y.values();
    // The plain definition, row by row: the sum over j first, then alpha, then beta times the old
    // element. The kernels may group the factors otherwise, which makes no difference as long as
    // the whole numbers stay exact.
    for (index_t i = 0; i < op_a.rows; ++i) {
      T sum{};
      for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), x.data()[j]));
      sum = product_of(alpha, sum);
      if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
      // Compared by difference and not by bits, so a zero of either sign passes.
      ASSERT_TRUE(is_zero(sum_of(sum, negated(got[i])))) << "element " << i << " operation " << operation;
    }
  }
}

// Through a handle as it is made, or after it was optimized for each operation.
template <class T> static void check_kind(const matrix_kind &me, const storage &how, int32_t memory_hint) {
  // General matrices get three more block columns than rows, the other types are square. Size 3
  // and general means 19 by 22 blocks, or 57 by 66 elements.
  const index_t rows = me.size < 4 ? 19 : 7, columns = rows + (me.descr.type == sparse_general ? 3 : 0);
  // One number for each element of each block that could exist: 19·22·3·3 = 3762 for size 3 and
  // general. The cast stands first so that the whole product is computed in size_t.
  const auto numbers = whole_numbers<T>(size_t(rows) * columns * me.size * me.size, me.size);
  const auto a = fill_blocks(me, rows, columns, numbers, has_block);
  dense_matrix<T> meant(a.rows, a.cols);
  for (index_t i = 0; i < a.rows; ++i) {
    // me.meant decides which stored numbers count for this kind, so check_product needs to know
    // nothing of types or triangles.
    for (index_t j = 0; j < a.cols; ++j) meant(i, j) = me.meant(a, i, j);
  }
  const stored_matrix<T> stored(a, how);
  // The hint is also the switch: 0 leaves the handle as it was made.
  if (memory_hint) {
    ZELK_SPARSE(set_memory_hint)(stored.handle, memory_hint);
    // The operations of the loop below are all hinted first, since a single optimize call has to
    // serve them.
    for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation)
      ZELK_SPARSE(set_mv_hint)(stored.handle, operation, me.descr, 100);
    ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
  }
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    constexpr int threads[] = {1, 3, 8};
    // Three operations in a row take three different thread counts, and fill and size shift which
    // comes first. A sum of 7 gives index 1, so 3 threads.
    zelk_core_set_threads(threads[(operation + me.descr.fill + me.size) % 3]);
    check_product(stored, me.descr, meant, operation);
  }
}

static void check_all_kinds(std::initializer_list<index_t> sizes, int32_t memory_hint) {
  const int64_t live = zelk_core_live_blocks();
  for (const index_t size : sizes) {
    for_each_kind(size, [&](const matrix_kind &me) {
      // The second storage changes base, layout and order together. It has three arrays only when
      // the hint is sparse_copy_arrays.
      for (const storage &how : {storage{.format = sparse_bsr, .block_size = size},
                                 {.format = sparse_bsr,
                                 .base = 1,
                                 .block_size = size,
                                 .block_layout = sparse_column_major,
                                 .three_array = memory_hint == sparse_copy_arrays,
                                 .reversed = true}})
        for_each_type([&]<class T>(T) { check_kind<T>(me, how, memory_hint); });
    });
  }
  // check_kind leaves its last thread count in force, which would otherwise carry over into later
  // tests.
  zelk_core_set_threads(0);
  // Each stored matrix has ended with its check_kind, so the count must be back where it was
  // before the first one.
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(sparse_blocks, multiply_by_what_the_matrix_stands_for) {
  check_all_kinds({1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17, 33}, 0);
}
TEST(sparse_blocks, multiply_by_the_same_matrix_when_it_is_optimized) {
  check_all_kinds({2, 3, 4, 9}, sparse_copy_arrays);
  check_all_kinds({2, 5}, sparse_keep_arrays);
}

// The kernels for optimized matrices need no memory, the others do.
TEST(sparse_blocks, take_kernels_without_memory_when_they_are_optimized) {
  const stored_matrix<double> a(sparse_numbers<double>(24, 24, 5), {.format = sparse_bsr, .block_size = 4});
  const std::vector<double> x(24, 1);
  const double one = 1;
  std::vector<double> y(24);
  const sparse_descr kinds[] = {{sparse_general, sparse_lower, sparse_non_unit},
                                {sparse_triangular, sparse_upper, sparse_non_unit},
                                {sparse_block_triangular, sparse_lower, sparse_non_unit}};
  // The order matters. The first pass multiplies through the handle as it was made and leaves a
  // hint after each product; the optimize call at its end takes them up, and the second pass
  // repeats the same six products.
  for (const bool optimized : {false, true}) {
    for (const sparse_descr &descr : kinds) {
      for (const int32_t operation : {sparse_as_is, sparse_transposed}) {
        // In the second pass four of the six products must do without memory: both of the general
        // type, and the transposed ones of the two triangular types.
        const bool tuned = optimized && (descr.type == sparse_general || operation == sparse_transposed);
        zelk_core_fail_allocation(0);
        // y isn't reset between the calls, as just the status counts here.
        EXPECT_EQ(ZELK_CORE_SPARSE_MV(operation, &one, a.handle, descr, x.data(), &one, y.data()),
                  tuned ? sparse_success : sparse_alloc_failed)
            << "type " << descr.type << " operation " << operation;
        // The refusal ends before the hint and the optimize call, which may need memory
        // themselves.
        zelk_core_fail_allocation(-1);
        ZELK_SPARSE(set_mv_hint)(a.handle, operation, descr, 100);
      }
    }
    EXPECT_EQ(ZELK_SPARSE(optimize)(a.handle), sparse_success);
  }
}

// Calls test(T{}, kind, operation) for all element types, kinds and operations.
template <class Test> static void for_each_case(std::initializer_list<index_t> sizes, const Test &test) {
  for (const index_t size : sizes) {
    // The element is passed for its type alone: the template lambdas of the tests deduce T from
    // it.
    for_each_kind(size, [&](const matrix_kind &me) {
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation)
        for_each_type([&](auto element) { test(element, me, operation); });
    });
  }
}

// Ones that replace whole diagonal blocks count once a row. Where the diagonal alone is ones, each diagonal block
// brings its own.
TEST(sparse_blocks, add_ones_with_diagonal_blocks_of_one_place) {
  // One block row with two blocks, both in block column 0 and so both on the diagonal.
  const index_t starts[] = {0, 2}, columns[] = {0, 0};
  const auto test = [&]<class T>(T, const matrix_kind &me, int32_t operation) {
    // With blocks of zeros, alpha 1 and beta 0, y shows nothing but the ones.
    const std::vector<T> zeros(2 * me.size * me.size), x = whole_numbers<T>(me.size, 3);
    std::vector<T> y(me.size), want = y;
    // For x[i] = 3, kinds by elements expect 6, as both blocks bring a one, and other kinds with
    // ones expect 3. Kinds without ones never enter the loop, and want stays zero.
    const bool twice = me.by_elements() && me.descr.type != sparse_diagonal;
    for (index_t i = 0; i < me.size && me.unit(); ++i) want[i] = twice ? sum_of(x[i], x[i]) : x[i];
    mv_kernels<T>::by_blocks(0, 1, 0, starts, starts + 1, columns, zeros.data(), number<T>(1), T{}, x.data(), y.data(),
                             operation, me.descr, 0, me.size);
    for (index_t i = 0; i < me.size; ++i)
      EXPECT_TRUE(is_zero(sum_of(y[i], negated(want[i])))) << "operation " << operation << " element " << i;
  };
  for_each_case({1, 2, 3, 4, 9}, test);
}

// ---- memory ----

// One call for row `row`, whose only block is the diagonal one at position `position`. The arrays begin that far ahead
// of what they hold.
template <class T> static sparse_status multiply_row(const matrix_kind &me, int32_t operation, index_t rows,
                                                     index_t row, index_t position, std::vector<T> &y) {
  // The address is moved as an integer, since pointer arithmetic that leaves its array is
  // undefined. Indices from `count` on reach the real data: begins[row] is starts[0].
  const auto ahead = []<class P>(P *p, int64_t count) {
    return reinterpret_cast<P *>(reinterpret_cast<uintptr_t>(p) - count * sizeof(P));
  };
  // 64 bits, because the products below pass 2^31: size 2 and position 2^29 + 1 give 2^31 + 4.
  const int64_t size = me.size;
  const guarded<index_t> starts(std::vector<index_t>{position, index_t(position + 1)}),
      column(std::vector<index_t>{row});
  const guarded<T> block(whole_numbers<T>(size * size, 3)), x(whole_numbers<T>(size, 4));
  const index_t *const begins = ahead(starts.data(), row);
  // y is shifted like the inputs, so element row·size + k of the kernel is y[k] of the caller.
  // With rows = 0 the range is empty.
  return mv_kernels<T>::by_blocks(row, row + rows, 0, begins, begins + 1, ahead(column.data(), position),
                                  ahead(block.data(), position * size * size), number<T>(2), number<T>(3),
                                  ahead(x.data(), row * size), ahead(y.data(), row * size), operation, me.descr, 0,
                                  me.size);
}

// Rows that finish their own elements ask for memory, whatever their size and number.
TEST(sparse_blocks, answer_for_refused_memory) {
  const auto test = []<class T>(T, const matrix_kind &me, int32_t operation) {
    const std::vector<T> old = whole_numbers<T>(me.size, 5);
    for (const index_t rows : {0, 1}) {
      std::vector<T> y = old;
      zelk_core_fail_allocation(0);
      const sparse_status status = multiply_row(me, operation, rows, 0, 0, y);
      zelk_core_fail_allocation(-1);
      // The form alone decides who asks, so a gathering kernel has to fail for the empty range
      // too.
      const bool asks = find_mv_case(false, operation, me.descr).form == mv_form::gather;
      EXPECT_EQ(status, asks ? sparse_alloc_failed : sparse_success) << "operation " << operation;
      if (asks || rows == 0) {
        EXPECT_TRUE(same_bits(y, old));
      }
    }
  };
  for_each_case({1, 2, 3, 4, 9}, test);
}

// Elements are counted in 64 bits, though indices may have 32.
TEST(sparse_blocks, reach_elements_behind_the_first_2_to_the_31) {
  const auto test = []<class T>(T, const matrix_kind &me, int32_t operation) {
    // The division rounds down, so the + 1 puts both starts past 2^31 elements: size 9 gives row
    // 238609295, which begins at element 2147483655. Size 1 would need row 2^31 + 1, too much for
    // 32-bit indices, so the sizes below begin at 2.
    const index_t row = (int64_t(1) << 31) / me.size + 1, position = (int64_t(1) << 31) / (me.size * me.size) + 1;
    std::vector<T> near = whole_numbers<T>(me.size, 5), far = near;
    // multiply_row makes the same numbers for both calls. Only the indices differ, so the bits
    // have to agree.
    EXPECT_EQ(multiply_row(me, operation, 1, 0, 0, near), sparse_success);
    EXPECT_EQ(multiply_row(me, operation, 1, row, position, far), sparse_success);
    EXPECT_TRUE(same_bits(far, near)) << "operation " << operation;
  };
  for_each_case({2, 3, 4, 9}, test);
}

// One thread may get no memory when others have finished their rows.
TEST(sparse_blocks, change_all_of_y_or_nothing_when_memory_is_short) {
  const stored_matrix<double> stored(sparse_numbers<double>(24, 24, 5), {.format = sparse_bsr, .block_size = 4});
  const std::vector<double> x(24, 1), old(24, 7);
  const double one = 1;
  const auto test = [&](int32_t type, int32_t operation) {
    std::vector<double> whole;
    // The round with -1 refuses nothing and has to come first, because it gives `whole`, the
    // result that later successes are held against. The others let 0 to 5 allocations succeed
    // before one fails.
    for (int successes = -1; successes < 6; ++successes) {
      std::vector<double> y = old;
      const int64_t allocations = zelk_core_allocations();
      zelk_core_fail_allocation(successes);
      const sparse_status status = ZELK_CORE_SPARSE_MV(operation, &one, stored.handle,
                                                       {type, sparse_lower, sparse_non_unit}, x.data(), &one, y.data());
      zelk_core_fail_allocation(-1);
      // The comparison serves as a number: one allocation at most, and none for block-diagonal
      // matrices.
      EXPECT_LE(zelk_core_allocations() - allocations, type != sparse_block_diagonal); // none once y has changed
      if (successes < 0) whole = y;
      EXPECT_EQ(y, status == sparse_success ? whole : old) << "after " << successes;
      // Without this, a product that never touches y would pass the check above.
      EXPECT_NE(whole, old);
    }
  };
  for (int threads : {1, 4}) {
    zelk_core_set_threads(threads);
    for (int32_t type : {sparse_general, sparse_symmetric, sparse_block_diagonal}) {
      for (int32_t operation : {sparse_as_is, sparse_transposed}) test(type, operation);
    }
  }
  zelk_core_set_threads(0);
}

TEST(sparse_blocks, leave_y_alone_for_unknown_types_and_sizes) {
  const std::vector<double> old(4, 7);
  for (const matrix_kind &me : {matrix_kind{{19, 0, 0}, 2},
                                {{27, 0, 0}, 2},
                                {{sparse_diagonal, 0, sparse_unit}, 0},
                                {{sparse_general, 0, 0}, 0},
                                {{sparse_general, 0, 0}, -2}}) {
    std::vector<double> y = old;
    const index_t starts[] = {0, 1}, column = 0;
    // Beta is 0, with which a known kind would overwrite y, so an unchanged y shows that nothing
    // was computed. `old` is both block and x; its four elements are enough for a block of size 2.
    EXPECT_EQ(mv_kernels<double>::by_blocks(0, 1, 0, starts, starts + 1, &column, old.data(), 1, 0, old.data(),
                                            y.data(), sparse_as_is, me.descr, 0, me.size),
              sparse_success);
    EXPECT_EQ(y, old) << "type " << me.descr.type << " size " << me.size;
  }
}

} // namespace zelk::test::ZELK_WIDTH
