// Solves with whole matrices through their handles.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Whole numbers in one triangle, on the diagonal such that divide without a remainder, and NaN where nothing may look.
template <class T> static dense_matrix<T> triangle(index_t n, bool lower, bool unit) {
  auto a = sparse_numbers<T>(n, n, n);
  const T nan = nans<T>(1)[0];
  for (index_t i = 0; i < n; ++i) {
    for (index_t j = 0; j < n; ++j) {
      // One place in three of the other triangle holds NaN and the rest zero, so a solve that
      // takes an element from the wrong side doesn't go unnoticed.
      if (i != j && (j < i) != lower) a(i, j) = (i + j) % 3 ? T{} : nan;
    }
    // The inverses 1, -1/2, 1/4 and (1 + i) / 2 have exact binary forms, which lets check_solve
    // ask for the exact solution.
    const T divisors[] = {number<T>(1), number<T>(-2), is_complex<T> ? number<T>(1, -1) : number<T>(4)};
    // A unit diagonal must not be read, so it holds NaN in odd rows and zero in even ones.
    a(i, i) = !unit ? divisors[i % 3] : i % 2 ? nan : T{};
  }
  return a;
}

// Solves for numbers that are known.
template <class T>
static void check_solve(sparse_handle *handle, dense_matrix<T> a, const sparse_descr &descr, int32_t operation) {
  // a is a copy, which is cleaned into the matrix that descr describes. The handle keeps the NaN,
  // so the right-hand side is free of it and a solve that reads too much isn't.
  const bool lower = descr.fill == sparse_lower;
  for (index_t i = 0; i < a.rows; ++i) {
    for (index_t j = 0; j < a.rows; ++j) {
      if (i != j && (descr.type == sparse_diagonal || (j < i) != lower)) a(i, j) = T{};
    }
    if (descr.diag == sparse_unit) a(i, i) = number<T>(1);
  }
  const T alpha = is_complex<T> ? number<T>(0, 2) : number<T>(2), inverse = number<T>(is_complex<T> ? 0 : 0.5, -0.5);
  dense_matrix<T> solution(a.rows, 1);
  solution.elements = whole_numbers<T>(a.rows, 8);
  std::vector<T> right_side;
  // The loop binds to a member of the temporary product, which keeps the product alive until the
  // loop ends. Dividing by alpha here offsets the factor that the solve applies.
  for (T x : (apply(operation, a) * solution).elements) right_side.push_back(product_of(x, inverse));
  const guarded<T> x(right_side);
  guarded<T> apart(nans<T>(a.rows)), in_place(right_side);
  for (guarded<T> *y : {&apart, &in_place}) {
    const T *from = y == &apart ? x.data() : y->data();
    ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(operation, &alpha, handle, descr, from, y->data()), sparse_success);
    index_t wrong = 0;
    // The difference must be exactly zero, though a zero of either sign will do. Counting first
    // gives one message for each solve instead of one for each element.
    for (index_t i = 0; i < a.rows; ++i) wrong += !is_zero(sum_of(y->data()[i], negated(solution.elements[i])));
    EXPECT_EQ(wrong, 0) << "operation " << operation << " type " << descr.type << (lower ? " lower" : " upper")
                        << " diagonal " << descr.diag << " order " << a.rows << (y == &apart ? "" : " in place");
  }
}

template <class T> static void check_solves(sparse_handle *handle, const dense_matrix<T> &a, bool lower, int32_t diag) {
  for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
    // The diagonal type is tried on the same handle, where it has to ignore the elements of both
    // triangles.
    for (int32_t type : {sparse_triangular, sparse_diagonal})
      check_solve(handle, a, {type, lower ? sparse_lower : sparse_upper, diag}, operation);
  }
}

TEST(sparse_solve, finds_known_solutions) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (const storage &how : {storage{}, {.base = 1, .reversed = true}, {.base = 1, .three_array = false}}) {
      for (index_t n : {1, 2, 8, 33, 64, 70}) {
        // Gives 1, 2, 3, 3, 4 and 0 threads for the orders in the list, so small and larger
        // matrices meet different counts.
        zelk_core_set_threads(n % 5);
        for (bool lower : {true, false}) {
          for (int32_t diag : {sparse_non_unit, sparse_unit}) {
            auto a = triangle<T>(n, lower, diag == sparse_unit);
            stored_matrix<T> stored(a, how);
            check_solves(stored.handle, a, lower, diag);
            // What follows doubles and changes diagonal elements, which a solve with a unit
            // diagonal doesn't take.
            if (diag == sparse_unit) continue;

            // The caller writes into his array, then has the matrix prepared, then changes an element of it.
            for (T &value : stored.values) value = sum_of(value, value);
            // a follows the caller's array. No call tells the handle of the change, so before
            // optimize it has to read the array anew at each solve.
            for (T &value : a.elements) value = sum_of(value, value);
            check_solves(stored.handle, a, lower, diag);
            const sparse_descr descr = {sparse_triangular, lower ? sparse_lower : sparse_upper, diag};
            // Orders 1 and 33 are solved from copies, the even ones from the caller's arrays. Both
            // must take the new element below.
            ZELK_SPARSE(set_memory_hint)(stored.handle, n % 2 ? sparse_copy_arrays : sparse_keep_arrays);
            ZELK_SPARSE(set_sv_hint)(stored.handle, sparse_as_is, descr, 1000);
            // Plain transposition gets no hint, so check_solves also covers an operation that
            // nothing was prepared for on a handle that has been optimized.
            ZELK_SPARSE(set_sv_hint)(stored.handle, sparse_conjugate_transposed, descr, 1000);
            ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
            check_solves(stored.handle, a, lower, diag);
            a(n / 2, n / 2) = number<T>(-1);
            // Places are given in the base of the handle: for n = 33 and base 1, the element (16,
            // 16) is named 17, 17. The solves after it must not use the inverse of the old one.
            ASSERT_EQ(sparse_api<T>::set_value(stored.handle, n / 2 + how.base, n / 2 + how.base, number<T>(-1)),
                      sparse_success);
            check_solves(stored.handle, a, lower, diag);
          }
        }
      }
    }
  });
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// Several sides at once have the bits of each by itself, whatever was prepared and wherever they lie. Of a matrix of
// short chains, rows are sorted by level.
TEST(sparse_solve, gives_several_sides_the_bits_of_one) {
  for_each_type([]<class T>(T) {
    const auto check = [](const dense_matrix<T> &a, const sparse_descr &descr, int32_t operation, bool prepared,
                          index_t columns) {
      const index_t n = a.rows;
      const stored_matrix<T> m(a, {.base = 1});
      if (prepared) ZELK_SPARSE(set_sv_hint)(m.handle, operation, descr, 1000);
      ASSERT_EQ(ZELK_SPARSE(optimize)(m.handle), sparse_success);
      // Neither part is an exact binary fraction, so multiplying by alpha rounds, and a different
      // order of operations would show in the bits.
      const T alpha = number<T>(0.7, 0.3);
      const std::vector<T> sides = rough_numbers<T>(columns * n, 5);
      std::vector<T> want(columns * n);
      // The sides lie column after column, so each starts n elements after the one before, and its
      // solution is found by itself as the measure for the solves with several.
      for (index_t c = 0; c < columns; ++c)
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(operation, &alpha, m.handle, descr, &sides[c * n], &want[c * n]), 0);
      for (const index_t gap : {0, 1}) { // of the solutions alone
        const index_t ld = columns + gap;
        // The last row of by_rows ends without a gap: for n = 8, 2 columns and a gap of 1 the size
        // is 3 * 7 + 2 = 23.
        guarded<T> x(columns * n), by_rows(ld * (n - 1) + columns), by_columns(columns * n);
        for (index_t i = 0; i < n; ++i) {
          for (index_t c = 0; c < columns; ++c) x[i * columns + c] = sides[c * n + i];
        }
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSM(operation, &alpha, m.handle, descr, sparse_row_major, x, columns, columns,
                                        by_rows, ld),
                  0);
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSM(operation, &alpha, m.handle, descr, sparse_column_major, sides.data(), columns,
                                        n, by_columns, n),
                  0);
        std::vector<T> got(columns * n);
        for (index_t i = 0; i < n; ++i) {
          // Turns the rows back into columns and drops the gaps, so that one array of wanted bits
          // serves both layouts.
          for (index_t c = 0; c < columns; ++c) got[c * n + i] = by_rows[i * ld + c];
        }
        EXPECT_TRUE(same_bits(got, want)) << "by rows";
        EXPECT_TRUE(same_bits(by_columns.values(), want)) << "by columns";
      }
    };
    for (const index_t n : {8, 30, 160}) {
      dense_matrix<T> a(n, n);
      const std::vector<T> numbers = rough_numbers<T>(n * n, n);
      for (index_t i = 0; i < n; ++i) {
        for (index_t j = 0; j < n; ++j) {
          // For order 160, rows 4 to 7 form a chain in which each needs its neighbour, and no
          // chain reaches into the next four rows. That makes 40 independent chains and 4 levels
          // of 40 rows. The smaller orders keep two places in three, so their rows depend on many
          // others.
          const bool is_stored = n == 160 ? i / 4 == j / 4 && std::abs(i - j) == 1 : (i + j) % 3 > 0;
          if (is_stored) a(i, j) = product_of(numbers[i * n + j], number<T>(0.25));
        }
        // Set after the loop, as the pattern may have put a smaller number here or left the place
        // empty.
        a(i, i) = number<T>(i % 2 ? 2 : -3, i % 5);
      }
      for (const int32_t diag : {sparse_non_unit, sparse_unit}) {
        for (const int32_t fill : {sparse_lower, sparse_upper}) {
          for (const int32_t operation : {sparse_as_is, sparse_conjugate_transposed}) {
            for (const bool prepared : {false, true}) {
              SCOPED_TRACE(testing::Message() << "order " << n << " fill " << fill << " diagonal " << diag
                                              << " operation " << operation << (prepared ? " prepared" : ""));
              for (const index_t columns : {2, 9})
                check(a, {sparse_triangular, fill, diag}, operation, prepared, columns);
            }
          }
        }
      }
    }
  });
}

// What was prepared for a product doesn't outlive its values.
TEST(sparse_solve, follows_a_product) {
  constexpr sparse_descr general = {sparse_general, 0, 0}, lower = {sparse_triangular, sparse_lower, sparse_non_unit};
  for_each_type([&]<class T>(T) {
    for (index_t n : {8, 30}) {
      auto a = triangle<T>(n, true, false);
      dense_matrix<T> one(n, n);
      for (index_t i = 0; i < n; ++i) one(i, i) = number<T>(1);
      stored_matrix<T> left(a), right(one);
      sparse_handle *c = nullptr;
      // Counting leaves no values to solve with. The first finalize makes a product equal to a;
      // the second renews the values in the same handle after right was doubled, with a solve
      // already prepared from the old ones.
      for (int32_t request : {sparse_count, sparse_finalize, sparse_finalize}) {
        ASSERT_EQ(
            ZELK_SPARSE(sp2m)(sparse_as_is, general, left.handle, sparse_as_is, general, right.handle, request, &c),
            sparse_success);
        if (request == sparse_count) continue;
        // In the second round this comes before optimize, so old prepared values would give twice
        // the wanted solution.
        check_solve(c, a, lower, sparse_as_is);
        ZELK_SPARSE(set_sv_hint)(c, sparse_as_is, lower, 1000);
        ASSERT_EQ(ZELK_SPARSE(optimize)(c), sparse_success);
        ASSERT_TRUE(c->data->opt->solve);
        check_solve(c, a, lower, sparse_as_is);
        for (T &x : right.values) x = sum_of(x, x);
        // a times twice the identity is 2a, so the expected matrix is doubled along with right
        // while left stays.
        for (T &x : a.elements) x = sum_of(x, x);
      }
      ZELK_SPARSE(destroy)(c);
    }
  });
}

// Of several entries on the diagonal the first one counts, in whatever order they lie.
TEST(sparse_solve, takes_the_first_diagonal_entry) {
  std::vector<index_t> starts = {0, 3, 6}, columns = {0, 0, 1, 1, 0, 1};
  // The entries that count make the matrix 2, 3 / 5, 4. For the solution 1, 2 the lower triangle
  // gives 2 and 5 + 8 = 13, its transpose 2 + 10 = 12 and 8; either 99 would spoil them.
  std::vector<double> values = {2, 99, 3, 4, 5, 99};
  sparse_handle *handle = nullptr;
  ASSERT_EQ(ZELK_SPARSE(d_create_csr)(&handle, 0, 2, 2, starts.data(), &starts[1], columns.data(), values.data()), 0);
  const double one = 1;
  const auto solve = [&](int32_t operation, int32_t type, int32_t fill, std::vector<double> x) {
    EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(operation, &one, handle, {type, fill, sparse_non_unit}, x.data(), x.data()), 0);
    return x;
  };
  const std::vector<double> solution = {1, 2};
  EXPECT_EQ(solve(sparse_as_is, sparse_triangular, sparse_lower, {2, 13}), solution);
  EXPECT_EQ(solve(sparse_as_is, sparse_triangular, sparse_upper, {8, 8}), solution);
  EXPECT_EQ(solve(sparse_transposed, sparse_triangular, sparse_lower, {12, 8}), solution);
  EXPECT_EQ(solve(sparse_transposed, sparse_triangular, sparse_upper, {2, 11}), solution);
  EXPECT_EQ(solve(sparse_as_is, sparse_diagonal, sparse_lower, {2, 8}), solution);
  ZELK_SPARSE(destroy)(handle);
}

TEST(sparse_solve, reports_what_is_missing) {
  const auto a = triangle<double>(30, true, false);
  auto gap = a;
  // Row 17 is in the middle, so rows before it can be solved, yet y must stay untouched.
  gap(17, 17) = 0;
  const stored_matrix<double> stored(a), reversed(a, {.reversed = true}), without_diagonal(gap),
      wide(sparse_numbers<double>(4, 5, 8)), coo(a, {.format = sparse_coo}), by_columns(a, {.format = sparse_csc}),
      blocks(a, {.format = sparse_bsr, .block_size = 2}), prepared(a);
  constexpr sparse_descr lower = {sparse_triangular, sparse_lower, sparse_non_unit};
  const double one = 1;
  // Sevens in y show whether a refused call has written; the comparison after the refusals covers
  // them together.
  const std::vector<double> x(30, 1), old(30, 7);
  std::vector<double> y = old;
  const auto run = [&](sparse_handle *handle, int32_t operation, sparse_descr descr) {
    return ZELK_CORE_SPARSE_TRSV(operation, &one, handle, descr, x.data(), y.data());
  };
  EXPECT_EQ(run(nullptr, sparse_as_is, lower), sparse_not_initialized);
  EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, stored.handle, lower, nullptr, y.data()), sparse_not_initialized);
  EXPECT_EQ(run(stored.handle, 13, lower), sparse_invalid_value);
  EXPECT_EQ(run(wide.handle, sparse_as_is, lower), sparse_invalid_value);
  // With several threads the missing entry may be met by any of them, and the status must still
  // reach the caller.
  for (int threads : {1, 3}) {
    zelk_core_set_threads(threads);
    for (int32_t operation : {sparse_as_is, sparse_transposed}) {
      for (int32_t type : {sparse_triangular, sparse_diagonal})
        EXPECT_EQ(run(without_diagonal.handle, operation, {type, sparse_lower, sparse_non_unit}), sparse_invalid_value);
    }
  }
  zelk_core_set_threads(0);
  // Rows of single elements offer no blocks to take whole, and the other types here aren't
  // triangles that a solve could go through.
  for (int32_t type :
       {sparse_general, sparse_symmetric, sparse_hermitian, sparse_block_triangular, sparse_block_diagonal})
    EXPECT_EQ(run(stored.handle, sparse_as_is, {type, sparse_lower, sparse_non_unit}), sparse_not_supported);
  for (sparse_handle *other : {coo.handle, by_columns.handle})
    EXPECT_EQ(run(other, sparse_as_is, lower), sparse_not_supported);
  for (int32_t type : {sparse_general, sparse_symmetric, sparse_hermitian, sparse_diagonal})
    EXPECT_EQ(run(blocks.handle, sparse_as_is, {type, sparse_lower, sparse_non_unit}), sparse_not_supported);
  EXPECT_EQ(y, old);

  ZELK_SPARSE(set_sv_hint)(prepared.handle, sparse_as_is, lower, 1000);
  ASSERT_EQ(ZELK_SPARSE(optimize)(prepared.handle), sparse_success);
  for (sparse_handle *handle : {stored.handle, reversed.handle, prepared.handle}) {
    for (int32_t operation : {sparse_as_is, sparse_transposed}) {
      const auto solve = [&] {
        const sparse_status status = run(handle, operation, lower);
        // The solution isn't seven throughout, so y changes exactly if the call succeeds. Failing
        // for want of memory must therefore come before the first write to y.
        EXPECT_EQ(y == old, status != sparse_success);
        y = old;
        return status;
      };
      with_refused_allocations(solve, [&] { free_transposed(*handle); });
    }
  }
}

} // namespace zelk::test::ZELK_WIDTH
