// Products of handles: sparse, in stages, dense, and with the own transpose.
#include <atomic>
#include <thread>

#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Multiplies small sparse matrices through the library's handles and compares the result, read
// back as a dense matrix, with the same product of plain dense matrices. The usual path is a dense
// model stored behind a handle, a product call that fills a result handle, a comparison and a
// destroy. A product can run in one request or in stages that share one result handle, where
// counting has to come before the columns and the values. Other tests cover refused arguments,
// matrices without entries, concurrent use and failing allocations, and two of them compare the
// library's count of live blocks before and after.
constexpr sparse_descr general = {sparse_general, 0, 0};

// The two row formats come first because the tests with the own transpose pick entries 0 and 1,
// and the library refuses column storage there.
static const storage line_storages[] = {
    {.format = sparse_csr},
    {.format = sparse_csr, .base = 1, .three_array = false, .reversed = true},
    {.format = sparse_csc, .base = 1},
    {.format = sparse_csc, .reversed = true},
};

// Works on its own copy, so the caller's matrix stays whole. It expects a square matrix: for 3 by
// 3 it clears (1, 0), (2, 0) and (2, 1) and keeps the diagonal.
template <class T> static dense_matrix<T> upper(dense_matrix<T> a) {
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < i; ++j) a(i, j) = T{};
  }
  return a;
}

TEST(sparse_products, of_all_storages_and_operations) {
  for_each_type([](auto element) {
    using T = decltype(element);
    for (int32_t op_a : {10, 11, 12}) {
      for (int32_t op_b : {10, 11, 12}) {
        // The operation is applied once here and once more in the reference, which undoes it. The
        // operands therefore enter the product as 9 by 14 and 14 by 11, and the result is 9 by 11
        // for every pair of operations.
        const auto a = apply(op_a, sparse_numbers<T>(9, 14, 20)), b = apply(op_b, sparse_numbers<T>(14, 11, 21));
        const auto want = apply(op_a, a) * apply(op_b, b);
        for (const storage &how_a : line_storages) {
          for (const storage &how_b : line_storages) {
            SCOPED_TRACE(testing::Message() << op_a << " " << op_b << " formats " << how_a.format << " " << how_b.format
                                            << " bases " << how_a.base << " " << how_b.base);
            const stored_matrix<T> left(a, how_a), right(b, how_b);
            sparse_handle *c = nullptr;
            // Request 90 runs the whole product in one call, so the result handle comes back with
            // its values.
            ASSERT_EQ(ZELK_SPARSE(sp2m)(op_a, general, left.handle, op_b, general, right.handle, 90, &c), 0);
            EXPECT_TRUE(dense_of<T>(c) == want);
            // The result takes its format from the left operand, also when the right one is stored
            // the other way.
            EXPECT_EQ(c->format, how_a.format);
            // The result counts from one only if both operands do: bases 1 and 1 give 1, while 1
            // and 0 give 0.
            EXPECT_EQ(c->data->base, how_a.base & how_b.base);
            ZELK_SPARSE(destroy)(c);
            // The simpler calls below take one operation, for the left operand, and use the right
            // one as it is. Their results can be compared with the same reference only in that
            // case.
            if (op_b != sparse_as_is) continue;
            ASSERT_EQ(ZELK_SPARSE(spmm)(op_a, left.handle, right.handle, &c), 0);
            EXPECT_TRUE(dense_of<T>(c) == want);
            ZELK_SPARSE(destroy)(c);

            for (int32_t layout : {sparse_row_major, sparse_column_major}) {
              // The stride of 17 is larger than both 9 rows and 11 columns, so each line ends in
              // padding in either layout. The array has 17 * 9 = 153 elements by rows and 17 * 11
              // = 187 by columns.
              const index_t ldc = 17, lines = layout == sparse_row_major ? want.rows : want.cols;
              // The filler shows two things: padding must still hold it afterwards, and the
              // entries of the result must replace it rather than add to it.
              const T untouched = make<T>([] { return 77; });
              guarded<T> dense(std::vector<T>(ldc * lines, untouched));
              ASSERT_EQ(sparse_api<T>::spmmd(op_a, left.handle, right.handle, layout, dense, ldc), 0);
              for (index_t i = 0; i < lines; ++i) {
                for (index_t j = 0; j < ldc; ++j) {
                  const bool by_rows = layout == sparse_row_major;
                  // By rows, 11 of the 17 places in a line belong to the result, by columns 9. The
                  // rest is padding.
                  const bool inside = j < (by_rows ? want.cols : want.rows);
                  // The comparison is by bits, so an entry that no product reaches has to be
                  // written as the same zero that the reference holds.
                  EXPECT_TRUE(same_bits(dense[i * ldc + j], !inside ? untouched : by_rows ? want(i, j) : want(j, i)));
                }
              }
            }
          }
        }
      }
    }
  });
}

// One handle as both operands, each under an operation of its own.
TEST(sparse_products, of_a_matrix_with_itself) {
  using T = zelk_complex_double;
  // A square matrix lets all nine pairs of operations fit, so one handle may be asked for two
  // different forms of itself in a single call.
  const auto a = sparse_numbers<T>(12, 12, 22);
  const stored_matrix<T> matrix(a);
  for (int32_t op_a : {10, 11, 12}) {
    for (int32_t op_b : {10, 11, 12}) {
      sparse_handle *c = nullptr;
      ASSERT_EQ(ZELK_SPARSE(sp2m)(op_a, general, matrix.handle, op_b, general, matrix.handle, 90, &c), 0);
      EXPECT_TRUE(dense_of<T>(c) == apply(op_a, a) * apply(op_b, a)) << op_a << " " << op_b;
      ZELK_SPARSE(destroy)(c);
    }
  }
}

// New values reach the transposed and the conjugated forms that an earlier product left behind.
TEST(sparse_products, see_new_values) {
  using T = zelk_complex_float;
  auto a = sparse_numbers<T>(10, 10, 23), b = sparse_numbers<T>(10, 10, 24);
  // The entry has to be nonzero before the matrix is stored, or there would be no place in the
  // pattern for the new value to go.
  b(4, 7) = {1, 2};
  const stored_matrix<T> left(a), right(b, {.format = sparse_csc});
  // The second value is the one that matters: by then the three products of the first pass have
  // run, and any form they left behind holds the first value.
  for (T x : {T{3, -5}, T{-2, 9}}) {
    EXPECT_EQ(ZELK_SPARSE(c_set_value)(right.handle, 4, 7, x), sparse_success);
    // The dense model follows the handle, so that the references below use the new value too.
    b(4, 7) = x;
    for (int32_t op_b : {10, 11, 12}) {
      sparse_handle *c = nullptr;
      ASSERT_EQ(ZELK_SPARSE(sp2m)(11, general, left.handle, op_b, general, right.handle, 90, &c), 0);
      EXPECT_TRUE(dense_of<T>(c) == apply(11, a) * apply(op_b, b)) << op_b;
      ZELK_SPARSE(destroy)(c);
    }
  }
}

// Neither a matrix nor its transposed form is anything that a caller would have to bring up to date after a product.
TEST(sparse_products, see_what_the_caller_writes) {
  using T = zelk_complex_float;
  const sparse_descr symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit};
  stored_matrix<T> left(sparse_numbers<T>(10, 10, 38)), middle(sparse_numbers<T>(10, 10, 39), {.three_array = false});
  stored_matrix<T> by_columns(sparse_numbers<T>(10, 10, 40), {.format = sparse_csc});
  // One list for each pass, in the same order, so that results with equal indices differ only by
  // the values the operands had.
  std::vector<dense_matrix<T>> results[2];
  for (auto &result : results) {
    for (int32_t op : {10, 11, 12}) {
      sparse_handle *c = nullptr;
      // The left operand enters this product twice and the middle one once. Doubling all values
      // therefore multiplies the result by 2 * 2 * 2 = 8.
      ASSERT_EQ(ZELK_SPARSE(sypr)(op, left.handle, middle.handle, symmetric, &c, 90), sparse_success);
      result.push_back(dense_of<T>(c));
      ZELK_SPARSE(destroy)(c);
      // Here each operand enters once, so doubling gives a factor of 2 * 2 = 4.
      ASSERT_EQ(ZELK_SPARSE(sp2m)(op, general, left.handle, op, general, by_columns.handle, 90, &c), sparse_success);
      result.push_back(dense_of<T>(c));
      ZELK_SPARSE(destroy)(c);
    }
    for (auto *matrix : {&left, &middle, &by_columns}) {
      // The values are doubled directly in the arrays, without any call that would tell the
      // library. A product that reused old transposed values would miss the change in the second
      // pass.
      for (T &x : matrix->values) x = sum_of(x, x);
    }
  }
  for (size_t i = 0; i < results[0].size(); ++i) {
    // Each operation pushed the triple product first and the plain one second, so even indices
    // expect 8 and odd ones 4.
    const float factor = i % 2 ? 4 : 8;
    // Scaling by a power of two doesn't round here, which is why the two passes can be compared
    // exactly.
    for (T &x : results[0][i].elements) x = {factor * x.re, factor * x.im};
    EXPECT_TRUE(results[0][i] == results[1][i]) << i;
  }
}

// A row that ends before it begins is an empty one.
TEST(sparse_products, of_rows_that_end_before_they_begin) {
  // Rows 0 and 2 hold two entries each. Row 1 runs from 4 to 0 and row 3 from 9,000,000 to 4, so
  // both are empty, and a kernel that followed the last start would read far outside the arrays.
  index_t starts[] = {0, 4, 2, 9'000'000}, ends[] = {2, 0, 4, 4}, columns[] = {3, 0, 2, 1};
  double values[] = {1, 2, 3, 4};
  sparse_handle *handle = nullptr, *copy = nullptr, *c = nullptr;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&handle, 0, 4, 4, starts, ends, columns, values), sparse_success);
  // The lengths that would be negative, such as 0 - 4 for row 1, must not be taken off the count:
  // 2 + 0 + 2 + 0 = 4.
  EXPECT_EQ(handle->data->nnz, 4);
  const auto a = dense_of<double>(handle);
  dense_matrix<double> one(4, 4);
  for (index_t i = 0; i < 4; ++i) one(i, i) = 1;
  const stored_matrix<double> unit(one);
  // The copy has to treat the odd rows like the original, so both handles go through the same
  // checks.
  ASSERT_EQ(ZELK_SPARSE(copy)(handle, general, &copy), sparse_success);
  for (sparse_handle *matrix : {handle, copy}) {
    EXPECT_TRUE(dense_of<double>(matrix) == a);
    for (int32_t op : {10, 11, 12}) {
      // The values are real, so the plain transpose also serves as the conjugate one. Only the
      // upper triangle is expected.
      const auto left = apply(op, a), square = upper(left * apply(11, left));
      ASSERT_EQ(ZELK_SPARSE(syrk)(op, matrix, &c), sparse_success);
      EXPECT_TRUE(dense_of<double>(c) == square) << op;
      ZELK_SPARSE(destroy)(c);
      // With a stored unit matrix in the middle, the triple product has to agree with the product
      // by the own transpose above.
      ASSERT_EQ(ZELK_SPARSE(sypr)(op, matrix, unit.handle, {21, 40, 50}, &c, 90), sparse_success);
      EXPECT_TRUE(dense_of<double>(c) == square) << op;
      ZELK_SPARSE(destroy)(c);
      ASSERT_EQ(ZELK_SPARSE(spmm)(op, matrix, matrix, &c), sparse_success);
      EXPECT_TRUE(dense_of<double>(c) == left * a) << op;
      ZELK_SPARSE(destroy)(c);
    }
    ZELK_SPARSE(destroy)(matrix);
  }
}

// Threads may multiply with one handle at the same time, whether it was optimized or not.
TEST(sparse_products, at_the_same_time) {
  using T = zelk_complex_double;
  const auto a = sparse_numbers<T>(60, 60, 41);
  // The handles are new in each round, so the threads meet while any form that a product needs may
  // still have to be built.
  for (int round = 0; round < 30; ++round) {
    const stored_matrix<T> matrix(a), by_columns(a, {.format = sparse_csc});
    // Odd rounds optimize for a transposed multiplication beforehand, even rounds leave all
    // preparation to the threads.
    if (round % 2) {
      ZELK_SPARSE(set_mv_hint)(matrix.handle, sparse_transposed, general, 100);
      ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
    }
    std::atomic<int> ready{0};
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t) {
      // The operation is captured by value because t changes while the threads start. The rest is
      // captured by reference, which holds only because the threads are joined before the round
      // ends.
      threads.emplace_back([&, op = t % 2 ? 11 : 12] {
        // The references are worked out before the threads wait for each other, so that the
        // library calls afterwards overlap as much as possible. Both handles hold the same matrix,
        // so one reference serves for both.
        const auto left = apply(op, a), want = left * left;
        dense_matrix<T> x(60, 1), y(60, 1);
        x.elements = whole_numbers<T>(60);
        const auto want_y = left * x;
        const T one = number<T>(1), zero{};
        ++ready;
        // Each thread spins until all four have arrived, which makes their first products start
        // nearly together.
        while (ready < 4) {
        }
        for (sparse_handle *b : {matrix.handle, by_columns.handle}) {
          // The first pass may have to build a form of the operand, and the later ones can meet a
          // form that is already there.
          for (int i = 0; i < 3; ++i) {
            sparse_handle *c = nullptr;
            EXPECT_EQ(ZELK_SPARSE(sp2m)(op, general, matrix.handle, op, general, b, 90, &c), sparse_success);
            EXPECT_TRUE(dense_of<T>(c) == want);
            ZELK_SPARSE(destroy)(c);
            // Products with a vector run on the same handle in between, so both kinds of call
            // share whatever it keeps. The zero factor drops the old y.
            ZELK_CORE_SPARSE_MV(op, &one, matrix.handle, general, x.elements.data(), &zero, y.elements.data());
            EXPECT_TRUE(y == want_y);
          }
        }
      });
    }
    // The join has to come before the handles and the counter go out of scope, as the threads
    // refer to them.
    for (std::thread &thread : threads) thread.join();
  }
}

TEST(sparse_products, in_stages) {
  // Taken before the first handle is made, so that the comparison at the end covers operands and
  // results of every element type.
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([](auto element) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(9, 14, 25), b = sparse_numbers<T>(14, 11, 26);
    const auto want = a * b;
    for (int32_t format : {sparse_csr, sparse_csc}) {
      const stored_matrix<T> left(a, {.format = format, .base = 1}), right(b, {.format = format, .base = 1});
      const auto run = [&](int32_t request, sparse_handle **c) {
        return ZELK_SPARSE(sp2m)(10, general, left.handle, 10, general, right.handle, request, c);
      };
      sparse_handle *c = nullptr;
      // The last stage needs the handle of an earlier one, and a null handle is refused.
      EXPECT_EQ(run(92, &c), sparse_not_initialized);
      // Counting leaves a result with row pointers alone, so its size is known before columns or
      // values take any memory.
      ASSERT_EQ(run(91, &c), sparse_success);
      // A result by rows has 9 lines and one by columns has 11, and the pointer after the last
      // line is found accordingly.
      const index_t lines = format == sparse_csr ? 9 : 11, nnz = c->data->nnz;
      // Both operands count from one, and so does the result: with 40 entries, the closing pointer
      // would be 41.
      EXPECT_EQ(nnz, c->data->rows_start[lines] - 1);
      EXPECT_FALSE(c->data->col_indx || c->data->values);
      // This stage adds the columns but no values yet.
      ASSERT_EQ(run(94, &c), sparse_success);
      EXPECT_TRUE(c->data->col_indx && !c->data->values);
      const index_t *columns = c->data->col_indx;
      ASSERT_EQ(run(92, &c), sparse_success);
      // The last stage must fill in values for the columns that are there, not make a second
      // array.
      EXPECT_EQ(c->data->col_indx, columns);
      EXPECT_EQ(c->data->nnz, nnz);
      EXPECT_TRUE(dense_of<T>(c) == want);
      ZELK_SPARSE(destroy)(c);

      // Request 93 counts and finds the columns in one step, and 92 can follow it directly.
      ASSERT_EQ(run(93, &c), sparse_success);
      EXPECT_TRUE(c->data->col_indx && !c->data->values);
      ASSERT_EQ(run(92, &c), sparse_success);
      EXPECT_TRUE(dense_of<T>(c) == want);
      ZELK_SPARSE(destroy)(c);

      EXPECT_EQ(run(95, &c), sparse_invalid_value);
      // The refused request above still left a handle in c. Finishing it fails because nothing was
      // counted, which is a different status from that of a null handle, and the handle still has
      // to be destroyed.
      EXPECT_EQ(run(92, &c), sparse_internal_error) << "never counted";
      ZELK_SPARSE(destroy)(c);
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// The steps of a product one by one, with result arrays that the caller brings.
TEST(sparse_products, into_given_arrays) {
  const auto a = sparse_numbers<float>(9, 14, 34), b = sparse_numbers<float>(14, 11, 35);
  const stored_matrix<float> left(a, {.base = 1}), right(b, {.base = 1});
  sparse_handle *c = nullptr;
  // Makes only the handle. The arrays follow in separate steps, and the last argument of each step
  // says whether the library allocates them.
  ASSERT_EQ(ZELK_SPARSE(s_do_sp2m_allocate_C_handle)(10, general, left.handle, 10, general, right.handle, &c), 0);
  const auto run = [&](int32_t request, bool allocate_arrays) {
    return ZELK_SPARSE(s_do_sp2m)(10, general, left.handle, 10, general, right.handle, request, c, allocate_arrays);
  };
  ASSERT_EQ(run(91, true), sparse_success);
  // The rows are counted, but with allocation turned off there is nowhere to put the columns.
  EXPECT_EQ(run(92, false), sparse_internal_error) << "no columns";
  const index_t nnz = c->data->nnz;
  // The arrays have exactly as many elements as were counted.
  guarded<index_t> columns(nnz);
  guarded<float> values(nnz);
  c->data->col_indx = columns;
  c->data->values = values;
  ASSERT_EQ(run(92, false), sparse_success);
  // The values must end up in the caller's array, not in a replacement.
  EXPECT_EQ(c->data->values, values.data());
  EXPECT_TRUE(dense_of<float>(c) == a * b);
  // The whole product may run again over arrays that are already complete, and it must not add to
  // the old values.
  EXPECT_EQ(run(90, false), sparse_success);
  EXPECT_TRUE(dense_of<float>(c) == a * b);

  // The arrays go back to whoever made them.
  index_t *pointers = c->data->rows_start;
  // The row pointers were allocated by the counting step, so their address is saved before this
  // call resets the result's data.
  EXPECT_EQ(ZELK_SPARSE(s_update_C_handle_data_for_matmat)(left.handle, right.handle, c), sparse_success);
  // With nothing marked as owned, the destroy below leaves the arrays alone. The test then frees
  // the pointers itself, and the guarded arrays free theirs.
  EXPECT_EQ(c->data->owned, 0);
  EXPECT_EQ(c->data->base, 1);
  ZELK_SPARSE(destroy)(c);
  zelk_serv_free(pointers);
}

TEST(sparse_products, with_the_own_transpose) {
  for_each_type([](auto element) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(9, 14, 27);
    for (int32_t op : {10, 11, 12}) {
      const auto left = apply(op, a), right = apply(sparse_conjugate_transposed, left);
      // B has to fit between op(A) and its conjugate transpose: 14 by 14 for A as it is, and 9 by
      // 9 for the other two operations.
      const index_t k = left.cols;
      // B, whole and as one triangle with something else on the other side.
      auto b = sparse_numbers<T>(k, k, 28, 4);
      for (const storage &how : {line_storages[0], line_storages[1]}) {
        const stored_matrix<T> matrix(a, how);
        sparse_handle *c = nullptr;
        ASSERT_EQ(ZELK_SPARSE(syrk)(op, matrix.handle, &c), 0);
        EXPECT_TRUE(dense_of<T>(c) == upper(left * right)) << op;
        // Without a middle matrix the result takes its base from A.
        EXPECT_EQ(c->data->base, how.base);
        ZELK_SPARSE(destroy)(c);
        c = nullptr;
        // This descriptor stands for a unit matrix, so no handle is given for B and the result
        // equals that of the call above.
        ASSERT_EQ(ZELK_SPARSE(sypr)(op, matrix.handle, nullptr, {24, 0, 51}, &c, 90), 0) << "the unit matrix";
        EXPECT_TRUE(dense_of<T>(c) == upper(left * right)) << op;
        ZELK_SPARSE(destroy)(c);

        for (int32_t type : {sparse_symmetric, sparse_hermitian}) {
          for (int32_t fill : {sparse_lower, sparse_upper}) {
            // The reference is completed from one triangle, while the stored B keeps unrelated
            // numbers in the other. A kernel that reads the wrong side therefore gives a wrong
            // result.
            auto whole = b;
            for (index_t i = 0; i < k; ++i) {
              for (index_t j = 0; j < i; ++j) {
                // For a Hermitian B given by its lower triangle, b(2, 1) = 3 + 4i yields whole(2,
                // 1) = 3 + 4i and whole(1, 2) = 3 - 4i, whatever b(1, 2) holds.
                const T x = fill == sparse_lower ? b(i, j) : b(j, i);
                const T mirrored = type == sparse_hermitian ? conjugate(x) : x;
                whole(i, j) = fill == sparse_lower ? x : mirrored;
                whole(j, i) = fill == sparse_lower ? mirrored : x;
              }
              // Imaginary parts on a Hermitian matrix's diagonal don't count.
              if constexpr (is_complex<T>) {
                if (type == sparse_hermitian) whole(i, i).im = 0;
              }
            }
            const auto want = upper(left * whole * right);
            // B has the opposite base to A, so that a mix-up of the two would show.
            const stored_matrix<T> middle(b, {.base = 1 - how.base, .three_array = how.three_array});
            const sparse_descr descr = {type, fill, sparse_non_unit};
            const auto run = [&](int32_t request) {
              return ZELK_SPARSE(sypr)(op, matrix.handle, middle.handle, descr, &c, request);
            };
            SCOPED_TRACE(testing::Message() << op << " type " << type << " fill " << fill << " base " << how.base);
            // The same product at once, in two stages, with the columns found in the first stage,
            // and in three stages. The handle starts as null and passes from one request to the
            // next.
            for (const std::vector<int32_t> &requests : {std::vector<int32_t>{90}, {91, 92}, {93, 92}, {91, 94, 92}}) {
              c = nullptr;
              for (int32_t request : requests) ASSERT_EQ(run(request), 0) << request;
              EXPECT_TRUE(dense_of<T>(c) == want);
              // With a middle matrix the result takes its base from that matrix instead of A.
              EXPECT_EQ(c->data->base, 1 - how.base);
              EXPECT_EQ(c->data->nnz, c->data->rows_start[c->rows] - c->data->base);
              ZELK_SPARSE(destroy)(c);
            }
          }
        }
      }
    }
  });
}

// Every entry is stored in two parts, far from each other.
TEST(sparse_products, with_the_own_transpose_of_entries_in_parts) {
  for_each_type([](auto element) {
    using T = decltype(element);
    const auto a = sparse_numbers<T>(9, 14, 34);
    for (index_t base : {0, 1}) {
      std::vector<index_t> starts = {base}, columns;
      std::vector<T> values;
      for (index_t i = 0; i < a.rows; ++i) {
        // A row holds all its entries times 3 and then all of them times -2, so each column occurs
        // twice and not side by side. In a product of a row with itself, the parts give 9 - 6 - 6
        // + 4 = 1 times the plain value.
        for (int part : {3, -2}) { // 3·a - 2·a
          for (index_t j = 0; j < a.cols; ++j) {
            if (same_bits(a(i, j), T{})) continue;
            columns.push_back(j + base);
            values.push_back(product_of(number<T>(part), a(i, j)));
          }
        }
        // The end of this row is also the start of the next one, so a single array serves for
        // starts and ends below.
        starts.push_back(index_t(columns.size()) + base);
      }
      sparse_handle *matrix = nullptr, *c = nullptr;
      ASSERT_EQ(sparse_api<T>::create_csr(&matrix, base, a.rows, a.cols, starts.data(), starts.data() + 1,
                                          columns.data(), values.data()),
                0);
      for (int32_t op : {10, 11, 12}) {
        const auto left = apply(op, a), want = upper(left * apply(sparse_conjugate_transposed, left));
        ASSERT_EQ(ZELK_SPARSE(syrk)(op, matrix, &c), 0);
        EXPECT_TRUE(dense_of<T>(c) == want) << op;
        ZELK_SPARSE(destroy)(c);
        c = nullptr;
        // Counting has to recognize repeated columns just as the last stage does, or the rows
        // would get the wrong length.
        for (int32_t request : {sparse_count, sparse_finalize})
          ASSERT_EQ(ZELK_SPARSE(sypr)(op, matrix, nullptr, {24, 0, 51}, &c, request), 0);
        EXPECT_TRUE(dense_of<T>(c) == want) << op << ", in stages";
        ZELK_SPARSE(destroy)(c);
      }
      ZELK_SPARSE(destroy)(matrix);
    }
  });
}

TEST(sparse_products, refuse_bad_arguments) {
  using T = double;
  const auto a = sparse_numbers<T>(12, 18, 29), b = sparse_numbers<T>(18, 12, 30);
  const stored_matrix<T> csr(a), csc(b, {.format = sparse_csc}), coo(b, {.format = sparse_coo}),
      bsr(b, {.format = sparse_bsr, .block_size = 2}), other_blocks(a, {.format = sparse_bsr, .block_size = 3}),
      columns_first(b, {.format = sparse_bsr, .block_size = 2, .block_layout = sparse_column_major});
  const stored_matrix<float> single(sparse_numbers<float>(18, 12, 30));
  sparse_handle *left = csr.handle, *right = csc.handle, *c = nullptr;
  // Destroys the result of the call before and starts from null, so each check is independent of
  // the last one.
  const auto sp2m = [&](int32_t op_a, int32_t type, sparse_handle *x, int32_t op_b, sparse_handle *y) {
    ZELK_SPARSE(destroy)(c);
    c = nullptr;
    return ZELK_SPARSE(sp2m)(op_a, {type, 0, 0}, x, op_b, general, y, 90, &c);
  };
  EXPECT_EQ(sp2m(10, 20, nullptr, 10, right), sparse_not_initialized);
  EXPECT_EQ(sp2m(13, 20, left, 10, right), sparse_invalid_value);
  EXPECT_EQ(sp2m(10, 20, left, 9, right), sparse_invalid_value);
  EXPECT_EQ(sp2m(10, 21, left, 10, right), sparse_not_supported);
  EXPECT_EQ(sp2m(10, 20, left, 10, coo.handle), sparse_not_supported);
  EXPECT_EQ(sp2m(10, 20, left, 10, bsr.handle), sparse_not_supported);
  EXPECT_EQ(sp2m(10, 20, left, 10, single.handle), sparse_not_supported);
  // A pair of operands that is refused as unsupported leaves no result handle.
  EXPECT_EQ(c, nullptr);
  EXPECT_EQ(sp2m(10, 20, coo.handle, 10, coo.handle), sparse_not_supported);
  // The dimensions fit, as 18 by 12 meets 12 by 18, so it is the block sizes 2 and 3 that are
  // refused.
  EXPECT_EQ(sp2m(10, 20, bsr.handle, 10, other_blocks.handle), sparse_not_supported);
  // Transposing the left operand makes it 18 by 12, and its 12 columns don't meet the 18 rows of
  // the right one.
  EXPECT_EQ(sp2m(11, 20, left, 10, right), sparse_invalid_value) << "inner dimensions";
  EXPECT_EQ(sp2m(10, 20, left, 11, right), sparse_invalid_value);
  ZELK_SPARSE(destroy)(c);
  EXPECT_EQ(ZELK_SPARSE(spmm)(10, left, left, &c), sparse_invalid_value);
  ZELK_SPARSE(destroy)(c);

  std::vector<T> dense(12 * 12);
  const auto spmmd = [&](int32_t op, sparse_handle *x, sparse_handle *y, int32_t layout, index_t ldc) {
    return ZELK_SPARSE(d_spmmd)(op, x, y, layout, dense.data(), ldc);
  };
  EXPECT_EQ(ZELK_SPARSE(d_spmmd)(10, left, right, 101, nullptr, 12), sparse_not_initialized);
  EXPECT_EQ(spmmd(13, left, right, 101, 12), sparse_invalid_value);
  EXPECT_EQ(spmmd(10, left, right, 103, 12), sparse_invalid_value);
  EXPECT_EQ(spmmd(10, left, right, 101, -1), sparse_invalid_value);
  EXPECT_EQ(spmmd(10, left, right, 101, 11), sparse_invalid_value) << "rows would overlap";
  EXPECT_EQ(spmmd(11, left, right, 101, 12), sparse_invalid_value);
  EXPECT_EQ(spmmd(10, coo.handle, coo.handle, 101, 12), sparse_not_supported);
  EXPECT_EQ(spmmd(10, left, single.handle, 101, 12), sparse_not_supported);
  EXPECT_EQ(spmmd(11, single.handle, single.handle, 101, 12), sparse_not_supported) << "another function's type";
  // Here the transposed left operand does fit, 12 by 18 with 18 by 12, so the refusal is due to
  // the blocks being stored by columns.
  EXPECT_EQ(spmmd(11, columns_first.handle, columns_first.handle, 101, 12), sparse_not_supported);

  // All of these run without B. The first three hold a type or fill outside the known values, the
  // next five hold known values in a combination that isn't offered, and the last one is accepted
  // elsewhere but needs a B.
  const std::pair<sparse_descr, sparse_status> descriptors[] = {
      {{19, 40, 50}, 3}, {{27, 40, 50}, 3}, {{21, 43, 50}, 3}, {{20, 40, 50}, 6}, {{23, 40, 50}, 6},
      {{21, 42, 50}, 6}, {{22, 40, 51}, 6}, {{24, 40, 50}, 6}, {{21, 40, 50}, 1},
  };
  c = nullptr;
  for (const auto &[descr, status] : descriptors)
    EXPECT_EQ(ZELK_SPARSE(sypr)(10, left, nullptr, descr, &c, 90), status) << descr.type;
  // The unit matrix works at once or with counting and finishing, but not with a stage that stops
  // at the columns.
  EXPECT_EQ(ZELK_SPARSE(sypr)(10, left, nullptr, {24, 0, 51}, &c, 93), sparse_not_supported);
  EXPECT_EQ(ZELK_SPARSE(sypr)(10, left, left, {21, 40, 50}, &c, 90), sparse_invalid_value) << "B isn't square";
  // The storage is judged before the shape: this B isn't square either, yet the status is about
  // its format.
  EXPECT_EQ(ZELK_SPARSE(sypr)(10, left, right, {21, 40, 50}, &c, 90), sparse_not_supported);
  EXPECT_EQ(ZELK_SPARSE(sypr)(10, left, single.handle, {21, 40, 50}, &c, 90), sparse_not_supported);
  EXPECT_EQ(ZELK_SPARSE(syrk)(10, right, &c), sparse_not_supported);
  EXPECT_EQ(ZELK_SPARSE(syrk)(9, left, &c), sparse_invalid_value);
  EXPECT_EQ(ZELK_SPARSE(syrk)(10, left, nullptr), sparse_not_initialized);
  // None of the refused calls above may leave a handle behind.
  EXPECT_EQ(c, nullptr);
}

// Without entries, a matrix may come without their arrays.
TEST(sparse_products, of_a_matrix_without_entries) {
  using T = zelk_complex_double;
  const dense_matrix<T> nothing(6, 6);
  const auto a = sparse_numbers<T>(6, 6, 37);
  for (const storage &how : {storage{.format = sparse_csr, .base = 1}, storage{.format = sparse_csc}}) {
    const stored_matrix<T> zero(nothing, how), matrix(a);
    // The rest of the test depends on this: the stored matrix passes null arrays, which is what
    // the kernels have to cope with.
    ASSERT_EQ(zero.handle->data->col_indx, nullptr);
    for (int32_t op : {10, 11, 12}) {
      for (auto [x, y] : {std::pair(zero.handle, matrix.handle), std::pair(matrix.handle, zero.handle)}) {
        sparse_handle *c = nullptr;
        ASSERT_EQ(ZELK_SPARSE(sp2m)(op, general, x, op, general, y, 90, &c), sparse_success) << op;
        EXPECT_TRUE(dense_of<T>(c) == nothing);
        ZELK_SPARSE(destroy)(c);
        // Filled with sevens, so that zeros afterwards prove that the call cleared the array
        // although there was nothing to add.
        std::vector<T> dense(36, T{7, 7});
        ASSERT_EQ(ZELK_SPARSE(z_spmmd)(op, x, y, sparse_row_major, dense.data(), 6), sparse_success) << op;
        EXPECT_TRUE(same_bits(dense, nothing.elements));
      }
      // The products with the own transpose take A by rows only.
      if (how.format == sparse_csc) continue;
      sparse_handle *c = nullptr;
      ASSERT_EQ(ZELK_SPARSE(syrk)(op, zero.handle, &c), sparse_success) << op;
      EXPECT_TRUE(dense_of<T>(c) == nothing);
      ZELK_SPARSE(destroy)(c);
      ASSERT_EQ(ZELK_SPARSE(sypr)(op, matrix.handle, zero.handle, {21, 40, 50}, &c, 90), sparse_success) << op;
      EXPECT_TRUE(dense_of<T>(c) == nothing);
      ZELK_SPARSE(destroy)(c);
    }
  }
}

TEST(sparse_products, of_a_matrix_without_rows) {
  sparse_handle *empty = nullptr, *c = nullptr;
  // No rows, no columns and no arrays at all, yet the products below must succeed with an empty
  // result.
  ASSERT_EQ(ZELK_SPARSE(d_create_csr_internal)(&empty, 0, 0, 0, -1, nullptr, nullptr, nullptr, nullptr, 1), 0);
  for (int32_t op : {10, 11}) {
    EXPECT_EQ(ZELK_SPARSE(sp2m)(op, general, empty, op, general, empty, 90, &c), sparse_success);
    EXPECT_EQ(c->data->nnz, 0);
    ZELK_SPARSE(destroy)(c);
    EXPECT_EQ(ZELK_SPARSE(sypr)(op, empty, empty, {21, 40, 50}, &c, 90), sparse_success);
    EXPECT_EQ(c->data->nnz, 0);
    ZELK_SPARSE(destroy)(c);
  }
  ZELK_SPARSE(destroy)(empty);
}

// A matrix may have row pointers alone.
TEST(sparse_products, need_columns) {
  const stored_matrix<double> matrix(sparse_numbers<double>(4, 4, 36));
  // The pointers promise one entry in each row, unlike a matrix without entries, where missing
  // columns do no harm.
  index_t pointers[] = {0, 1, 2, 3, 4};
  sparse_handle *bare = nullptr, *c = nullptr;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&bare, 0, 4, 4, pointers, pointers + 1, nullptr, nullptr), sparse_success);
  for (auto [a, b] : {std::pair(matrix.handle, bare), std::pair(bare, matrix.handle)}) {
    for (int32_t op : {10, 11}) {
      // Counting already fails, as it has to read the columns, and it does so whichever operand
      // lacks them.
      EXPECT_EQ(ZELK_SPARSE(sp2m)(op, general, a, op, general, b, 91, &c), sparse_internal_error);
      ZELK_SPARSE(destroy)(c);
      c = nullptr;
      EXPECT_EQ(ZELK_SPARSE(sypr)(op, a, b, {21, 40, 50}, &c, 91), sparse_internal_error);
      // The triple product leaves the result null on failure. The plain product above may leave a
      // handle, which is why that one is destroyed first.
      EXPECT_FALSE(c);
    }
  }
  ZELK_SPARSE(destroy)(bare);
}

TEST(sparse_products, survive_refused_allocations) {
  using T = zelk_complex_double;
  const auto a = sparse_numbers<T>(9, 14, 31), b = sparse_numbers<T>(9, 14, 32), s = sparse_numbers<T>(14, 14, 33);
  const int64_t blocks = zelk_core_live_blocks();
  // Each round lets one more allocation succeed before one is refused, so the refusal moves
  // through the three products step by step.
  for (int successes = 0;; ++successes) {
    ASSERT_LT(successes, 200);
    // The operands are made anew in each round, so no transposed form from an earlier round spares
    // an allocation.
    const stored_matrix<T> left(a, {.base = 1, .reversed = true}), right(b, {.format = sparse_csc}),
        middle(s, {.three_array = false});
    sparse_handle *product = nullptr, *own = nullptr, *triple = nullptr;
    const int64_t allocations = zelk_core_allocations();
    zelk_core_fail_allocation(successes);
    // The elements of a braced list are evaluated from left to right, so the refusal reaches the
    // three products in this order.
    const sparse_status statuses[] = {
        ZELK_SPARSE(sp2m)(10, general, left.handle, 12, general, right.handle, 90, &product),
        ZELK_SPARSE(syrk)(11, left.handle, &own),
        ZELK_SPARSE(sypr)(10, left.handle, middle.handle, {21, 41, 50}, &triple, 90),
    };
    zelk_core_fail_allocation(-1);
    int refused = 0;
    // A transposed form that can't be had is an internal error.
    for (sparse_status status : statuses) {
      refused += status != sparse_success;
      EXPECT_TRUE(status == 0 || status == sparse_alloc_failed || status == sparse_internal_error) << status;
    }
    // A single allocation is refused, so at most one product may fail and the others must work as
    // usual.
    EXPECT_LE(refused, 1);
    if (!statuses[0]) {
      EXPECT_TRUE(dense_of<T>(product) == a * apply(12, b));
    }
    // These two calls give out a handle only on success.
    EXPECT_EQ(own != nullptr, statuses[1] == 0);
    EXPECT_EQ(triple != nullptr, statuses[2] == 0);
    // The operands are as good as before.
    ZELK_SPARSE(destroy)(product);
    // The first product is repeated without a refusal, to show that a failure didn't leave half a
    // form in an operand.
    EXPECT_EQ(ZELK_SPARSE(sp2m)(10, general, left.handle, 12, general, right.handle, 90, &product), 0);
    EXPECT_TRUE(dense_of<T>(product) == a * apply(12, b));
    for (sparse_handle *handle : {product, own, triple}) ZELK_SPARSE(destroy)(handle);
    // Fewer allocations than were allowed mean that the refusal was never reached, so there are no
    // more places to try. The count includes the repeated product, which only adds some rounds.
    if (zelk_core_allocations() - allocations < successes) break;
  }
  // No round may leak, whichever allocation was refused.
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

} // namespace zelk::test::ZELK_WIDTH
