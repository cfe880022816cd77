// Triangles of CSR matrices in slices: built, solved with, and filled with new values.
#include "core/sparse/triangles.h"

#include "sparse/solve/sweeps.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {
namespace {

// Whole numbers and a diagonal of powers of two leave one right answer.
template <class T> void expect_solutions(const dense_matrix<T> &a, const sparse_triangle &triangle, bool lower) {
  // The right-hand side is computed from a known solution, so a correct sweep must give that
  // solution back bit for bit. Only the entries of a beside the diagonal count here, because the
  // diagonal is replaced by one made below.
  const index_t n = a.rows;
  const std::vector<T> solution = whole_numbers<T>(n, n);
  std::vector<T> diagonal(n), reciprocals(n);
  // Sizes alternate between 1 and 2, multiples of three are negative, and every fifth element is
  // imaginary. For i = 5 the element is 2i and its reciprocal -i/2, whose product is exactly 1.
  for (index_t i = 0; i < n; ++i) {
    const double sign = i % 3 ? 1 : -1, size = i % 2 ? 2 : 1;
    diagonal[i] = i % 5 == 0 ? number<T>(0, sign * size) : number<T>(sign * size);
    reciprocals[i] = i % 5 == 0 ? number<T>(0, -sign / size) : number<T>(sign / size);
    // A real type has no imaginary part to hold these elements, so 1 takes their place, being its
    // own reciprocal.
    if (!is_complex<T> && i % 5 == 0) diagonal[i] = reciprocals[i] = number<T>(1);
  }
  for (const bool unit : {false, true}) {
    // The sweep gets one element more than the order. It starts as zero and is dropped before the
    // comparison, so what it holds afterwards doesn't matter.
    std::vector<T> rhs(n + 1);
    for (index_t i = 0; i < n; ++i) {
      rhs[i] = unit ? solution[i] : product_of(diagonal[i], solution[i]);
      // In row 2 of 5, the lower triangle adds columns 0 and 1, the upper one columns 3 and 4.
      for (index_t j = lower ? 0 : i + 1; j < (lower ? i : n); ++j)
        rhs[i] = sum_of(rhs[i], product_of(a(i, j), solution[j]));
    }
    const guarded<T> inverse(reciprocals);
    guarded<T> x(rhs);
    // The solve works in place: x goes in as the right-hand side and comes out as the solution. A
    // null pointer instead of the reciprocals asks for a unit diagonal, which matches the
    // right-hand side built without the factor.
    sweep_triangle<T>(triangle, lower, 0, 0, n, unit ? nullptr : inverse.data(), x);
    std::vector<T> got = x.values();
    got.pop_back();
    for (T &element : got) element = sum_of(element, T{}); // -0 is as good as 0
    ASSERT_TRUE(same_bits(got, solution));
  }
}

} // namespace

// The structure is built once and filled twice, the second time from another matrix with the same
// pattern. The second solve is right only if the new fill replaces the values of the first.
TEST(sparse_triangles, solve_exactly) {
  for_each_type([](auto type) {
    using T = decltype(type);
    // Orders rise by 1 up to 12 and then by growing steps: 14, 16 and so on to 24, then 27, up to
    // 69. Small orders are covered without gaps, while larger ones stay few enough to run for
    // every type.
    for (index_t n = 1; n <= 70; n += 1 + n / 12) {
      for (const bool lower : {true, false}) {
        SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, order " << n << (lower ? ", lower" : ", upper"));
        const int every = n % 3 == 0 ? 2 : n % 3 == 1 ? 9 : 40; // all kinds of slices
        const dense_matrix<T> a = sparse_numbers<T>(n, n, n, every);
        // The order also picks the storage, so the variants mix without more loops. Order 20, for
        // instance, is zero-based, without three_array and reversed, while order 5 is one-based,
        // with three_array and reversed.
        const stored_matrix<T> matrix(a, {.base = int32_t(n % 2), .three_array = n % 4 != 0, .reversed = n % 5 == 0});
        sparse_matrix_data &m = *matrix.handle->data;
        sparse_triangle triangle = {};
        // add_triangle must come before fill_triangle, which takes the same type, matrix and side
        // and writes values into what the first call set up.
        ASSERT_TRUE(add_triangle(sparse_api<T>::data_type, m, lower, triangle));
        fill_triangle(sparse_api<T>::data_type, m, lower, triangle);
        expect_solutions(a, triangle, lower);

        dense_matrix<T> doubled = a;
        // Doubling keeps zeros zero and whole numbers exact, so the pattern stays as it was and
        // the expected solution still has one right answer.
        for (T &x : doubled.elements) x = sum_of(x, x);
        const stored_matrix<T> other(doubled, matrix.how);
        fill_triangle(sparse_api<T>::data_type, *other.handle->data, lower, triangle);
        expect_solutions(doubled, triangle, lower);
        // An ASSERT that fails inside expect_solutions returns from that helper only, so this line
        // is reached and the triangle is freed even then.
        free_triangle(triangle);
      }
    }
  });
}

// One step of Gauss-Seidel over the rows in the given order.
template <class T>
static void improve(const dense_matrix<T> &a, const std::vector<T> &rhs, bool upwards, std::vector<T> &x) {
  // k counts steps and i is the row: with 5 rows going upwards, k = 0 handles row 4.
  for (index_t k = 0; k < a.rows; ++k) {
    const index_t i = upwards ? a.rows - 1 - k : k;
    T rest = rhs[i];
    for (index_t j = 0; j < a.rows; ++j) {
      // x is read while it is being overwritten, so rows handled earlier in this step already
      // contribute their new values. Reading from a copy of the old x would make this a Jacobi
      // step with other results.
      if (j != i) rest = sum_of(rest, negated(product_of(a(i, j), x[j])));
    }
    // For a number of size 1 the conjugate is the reciprocal, as 1 / i = -i. That spares a
    // division and keeps the result exact.
    x[i] = product_of(rest, conjugate(a(i, i))); // all of size 1
  }
}

// Sweeps hand on what is left of the right-hand side, and the entries' share. So two symmetric steps of Gauss-Seidel
// that start from 0 take four sweeps, and no product with the matrix.
TEST(sparse_triangles, serve_symmetric_gauss_seidel) {
  for_each_type([]<class T>(T) {
    using sweeps = sweep_kernels<T>;
    for (index_t n = 1; n <= 45; ++n) {
      SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, order " << n);
      auto a = sparse_numbers<T>(n, n, n, n <= 16 ? 6 : 30); // few, so that all numbers stay exact
      for (index_t i = 0; i < n; ++i) a(i, i) = number<T>(i % 3 ? 1 : -1);
      // With i in the first place, the diagonal differs from its conjugate, so a sweep that used
      // one for the other would show.
      if (is_complex<T>) a(0, 0) = number<T>(0, 1);
      const std::vector<T> right_side = whole_numbers<T>(n, n, 2);
      std::vector<T> expected(n), diagonal;
      // Even steps go down the rows and odd ones up, so four steps make the two symmetric ones.
      // Each continues from the x of the step before, the first from zeros.
      for (int step = 0; step < 4; ++step) improve(a, right_side, step % 2, expected);
      for (index_t i = 0; i < n; ++i) diagonal.push_back(conjugate(a(i, i)));

      const stored_matrix<T> matrix(a);
      sparse_triangle lower = {}, upper = {};
      for (sparse_triangle *t : {&lower, &upper}) {
        ASSERT_TRUE(add_triangle(sparse_api<T>::data_type, *matrix.handle->data, t == &lower, *t));
        fill_triangle(sparse_api<T>::data_type, *matrix.handle->data, t == &lower, *t);
      }
      // Slices have eight rows. Order 20 gives 3 slices, a tail of 4 rows and a last slice that
      // begins at row 16; order 16 gives 2 slices, a tail of 0 because the last one is full, and
      // last = 8.
      const index_t slices = (n + 7) / 8, tail = n % 8, last = (slices - 1) * 8;
      const guarded<T> rhs(right_side), inverse(diagonal);
      guarded<T> x(std::vector<T>(n + 1)), reduced(n), sums(n);
      // The extra arguments go between reduced and the reciprocals, where forward_1 takes the
      // sums. forward_0 starts from x = 0 and goes without them.
      const auto forwards = [&](auto kernel, auto... more) {
        kernel(nullptr, slices, tail, lower.columns, static_cast<T *>(lower.values), lower.start, lower.steps,
               lower.masks, nullptr, lower.kinds, static_cast<T *>(lower.inner), rhs, x, x, reduced.data(), more...,
               inverse.data());
      };
      // A backward sweep begins at the end, so the vectors and the masks are passed from the first
      // row of the last slice, while columns, values, start and kinds are passed from their
      // beginning.
      const auto backwards = [&] {
        sweeps::backward_1(nullptr, slices, tail, upper.columns, static_cast<T *>(upper.values), upper.start,
                           upper.masks + last, nullptr, upper.kinds, static_cast<T *>(upper.inner), reduced + last, x,
                           x + last, sums + last, inverse + last);
      };
      // The order of these calls matters. The backward sweep gets no right-hand side, only what a
      // forward sweep left in reduced, and forward_1 needs the sums that the backward sweep before
      // it wrote.
      forwards(sweeps::forward_0);
      backwards();
      forwards(sweeps::forward_1, sums.data());
      backwards();
      std::vector<T> got = x.values();
      got.pop_back();
      for (T &element : got) element = sum_of(element, T{}); // -0 is as good as 0
      for (T &element : expected) element = sum_of(element, T{});
      ASSERT_TRUE(same_bits(got, expected));
      free_triangle(lower);
      free_triangle(upper);
    }
  });
}

TEST(sparse_triangles, keep_nothing_when_memory_is_short) {
  const stored_matrix<double> matrix(sparse_numbers<double>(20, 20, 1));
  // Counted after the matrix exists, so that its own blocks don't look like leftovers of the
  // triangle.
  const int64_t blocks = zelk_core_live_blocks();
  // The argument is the number of allocations that still succeed before one fails, and -1 ends the
  // shortage. Since every round must fail, add_triangle has to allocate at least seven times for
  // this matrix.
  for (int successes = 0; successes < 7; ++successes) {
    sparse_triangle triangle = {};
    zelk_core_fail_allocation(successes);
    EXPECT_FALSE(add_triangle(sparse_double, *matrix.handle->data, true, triangle)) << successes;
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(triangle.start, nullptr);
    EXPECT_EQ(zelk_core_live_blocks(), blocks);
  }
}

// Whatever memory there is for it, solves are right afterwards, and follow new values. A triangle without a diagonal
// serves unit solves alone.
TEST(sparse_triangles, are_prepared_by_optimize) {
  constexpr index_t n = 30;
  const double one = 1;
  int prepared = 0;
  for (int successes = 0; successes < 40; ++successes) {
    // The inner block ends before the count is compared, so the matrix and whatever optimize
    // attached to it must be gone by then.
    const int64_t blocks = zelk_core_live_blocks();
    {
      auto a = sparse_numbers<double>(n, n, 4);
      for (index_t i = 0; i < n; ++i) a(i, i) = 0;
      // This makes sure that the place is stored, as set_value below can only change entries that
      // exist.
      a(20, 3) = 1;
      const stored_matrix<double> matrix(a);
      sparse_descr descr = {sparse_triangular, sparse_lower, sparse_unit};
      ZELK_SPARSE(set_sv_hint)(matrix.handle, sparse_as_is, descr, 100);
      // The shortage covers optimize alone. It is over before the solves, which must work whether
      // or not a prepared form came about.
      zelk_core_fail_allocation(successes);
      ZELK_SPARSE(optimize)(matrix.handle);
      zelk_core_fail_allocation(-1);
      prepared += matrix.handle->data->opt && matrix.handle->data->opt->solve;
      for (const double value : {1.0, 5.0}) {
        a(20, 3) = value;
        ASSERT_EQ(ZELK_SPARSE(d_set_value)(matrix.handle, 20, 3, value), sparse_success);
        const std::vector<double> solution = whole_numbers<double>(n, 2);
        std::vector<double> x = solution, y(n);
        // x starts as the solution itself, which is the share of the unit diagonal, and then gains
        // the entries left of it.
        for (index_t i = 0; i < n; ++i) {
          for (index_t j = 0; j < i; ++j) x[i] += a(i, j) * solution[j];
        }
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, matrix.handle, descr, x.data(), y.data()), sparse_success);
        EXPECT_EQ(y, solution) << successes;
      }
      EXPECT_EQ(ZELK_SPARSE(d_set_value)(matrix.handle, 5, 5, 1), sparse_invalid_value) << "isn't stored";
      descr.diag = sparse_non_unit;
      std::vector<double> y(n);
      EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, matrix.handle, descr, y.data(), y.data()),
                sparse_invalid_value);
    }
    EXPECT_EQ(zelk_core_live_blocks(), blocks) << successes;
  }
  // Both bounds together show that the loop met both cases: rounds with enough memory to prepare
  // the solve, and rounds without.
  EXPECT_GT(prepared, 0);
  EXPECT_LT(prepared, 40);
}

// After one new value or several, prepared solves are those of a matrix that had them from the start.
TEST(sparse_triangles, follow_single_new_values) {
  constexpr index_t n = 200;
  const double one = 1;
  for (const bool by_level : {false, true}) {
    for (const int32_t fill : {sparse_lower, sparse_upper}) {
      auto a = sparse_numbers<double>(n, n, 4);
      for (index_t i = 0; i < n; ++i) {
        // Rows 4 and 5 get entries in columns 4 and 5 only. Within a triangle one row of each pair
        // waits for the other, so two levels of 100 rows hold the whole matrix.
        for (index_t j = 0; j < n && by_level; ++j) a(i, j) = i / 2 == j / 2; // pairs of rows
        a(i, i) = 3;
      }
      const sparse_descr descr = {sparse_triangular, fill, sparse_non_unit};
      const auto solution = [&](const stored_matrix<double> &matrix) {
        const std::vector<double> x = whole_numbers<double>(n, 2);
        std::vector<double> y(n);
        EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, matrix.handle, descr, x.data(), y.data()), sparse_success);
        return y;
      };
      const auto prepare = [&](const stored_matrix<double> &matrix) {
        ZELK_SPARSE(set_sv_hint)(matrix.handle, sparse_as_is, descr, 100);
        ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
        const sparse_solve_data *const solve = matrix.handle->data->opt->solve;
        ASSERT_TRUE(solve);
        // The order array exists just when the solve goes by levels, so this confirms that each
        // matrix takes the path it was made for.
        EXPECT_EQ((fill == sparse_lower ? solve->lower : solve->upper).order != nullptr, by_level);
      };
      const stored_matrix<double> matrix(a);
      prepare(matrix);
      for (index_t i = 0, changes = 0; i < n; ++i) {
        for (index_t j = 0; j < n; ++j) {
          // Stored entries whose indices add up to a multiple of 7 change, such as (0, 0) and (7,
          // 7). They may lie in the triangle that the solve doesn't use, and the result must then
          // stay the same.
          if (a(i, j) == 0 || (i + j) % 7) continue;
          a(i, j) = i == j ? 5 : 7;
          ZELK_SPARSE(d_set_value)(matrix.handle, i, j, a(i, j));
          // Changes 1 to 5 are each followed by a comparison, 6 to 9 are not, and the one after
          // change 10 sees five new values at once. Then the pattern repeats.
          if (++changes % 10 > 5) continue;
          const stored_matrix<double> fresh(a);
          prepare(fresh);
          ASSERT_TRUE(same_bits(solution(matrix), solution(fresh))) << i << " " << j << by_level;
        }
      }
    }
  }
}

// Prepared solves multiply by reciprocals. Those of the smallest numbers are infinite, and those of large complex ones
// pass through their squares.
TEST(sparse_triangles, solve_with_extreme_diagonals) {
  for_each_type([]<class T>(T) {
    // The squares, 2^200 and 2^1400, are beyond the ranges of float and double, though the numbers
    // themselves are well within them.
    const double power = sizeof(real_of<T>) == 4 ? 0x1p100 : 0x1p700;
    const T tiny = number<T>(std::numeric_limits<real_of<T>>::denorm_min()), one = number<T>(1),
            large = number<T>(power, power);
    for (const index_t n : {8, 30}) {
      dense_matrix<T> a(n, n);
      for (index_t i = 0; i < n; ++i) a(i, i) = one;
      const stored_matrix<T> matrix(a);
      constexpr sparse_descr descr = {sparse_triangular, sparse_lower, sparse_non_unit};
      ZELK_SPARSE(set_sv_hint)(matrix.handle, sparse_as_is, descr, 100);
      ASSERT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
      ASSERT_TRUE(matrix.handle->data->opt->solve);
      // The last value is the first again: after the extreme ones, an ordinary diagonal must still
      // be solved with correctly.
      for (const T value : {one, tiny, large, one}) {
        ASSERT_EQ(sparse_api<T>::set_value(matrix.handle, 5, 5, value), sparse_success);
        const std::vector<T> solution(n, one);
        std::vector<T> x = solution;
        x[5] = value;
        ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, matrix.handle, descr, x.data(), x.data()), sparse_success);
        EXPECT_TRUE(same_bits(x, solution)) << "order " << n;
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
