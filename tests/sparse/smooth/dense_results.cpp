// Products of a sparse matrix with its own transpose into dense matrices, of which the upper triangles count.
#include "core/zelk_core_sparse.h"
#include "rounding/products.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// A dense square as callers have it: gaps between its lines, and NaN below the diagonal.
template <class T> struct dense_triangle {
  bool by_rows;
  // Lines are three elements longer than the order, so a routine that takes them to be packed
  // writes to the wrong places.
  index_t n, ld;
  guarded<T> elements;

  dense_triangle(const dense_matrix<T> &a, bool by_rows)
      : by_rows(by_rows), n(a.rows), ld(n + 3), elements(nans<T>((n - 1) * ld + n)) {
    for (index_t i = 0; i < n; ++i) {
      for (index_t j = i; j < n; ++j) at(i, j) = a(i, j);
    }
  }
  T &at(index_t i, index_t j) { return elements.data()[by_rows ? i * ld + j : i + j * ld]; }

  // The triangle is as wanted, and nothing else has changed.
  void expect(const dense_matrix<T> &wanted) {
    index_t wrong = 0, touched = 0;
    for (index_t i = 0; i < n; ++i) {
      for (index_t j = 0; j < n; ++j) {
        // NaN isn't equal to itself, so only its bits tell whether an element below the diagonal
        // was written. On and above it, the difference has to be exactly zero, with no tolerance.
        if (j < i)
          touched += !same_bits(at(i, j), nans<T>(1)[0]);
        else
          wrong += !zelk::is_zero(sum_of(at(i, j), negated(wanted(i, j))));
      }
    }
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(touched, 0);
  }
};

// The diagonal runs through 0, 1, 2, 3 and starts again, and each element below it becomes the
// conjugate of its mirror image. The loop writes nothing above the diagonal, so b(j, i) is still
// the original number when it's read.
template <class T> static dense_matrix<T> hermitian(index_t n, uint64_t seed) {
  dense_matrix<T> b(n, n);
  b.elements = whole_numbers<T>(size_t(n) * n, seed);
  for (index_t i = 0; i < n; ++i) {
    b(i, i) = number<T>(i % 4);
    for (index_t j = 0; j < i; ++j) b(i, j) = conjugate(b(j, i));
  }
  return b;
}

// With beta zero, c isn't looked at, just as a routine mustn't read its old result then.
template <class T>
static dense_matrix<T> combined(T alpha, const dense_matrix<T> &a, T beta, const dense_matrix<T> &c) {
  dense_matrix<T> sum(a.rows, a.cols);
  for (size_t i = 0; i < a.elements.size(); ++i)
    sum.elements[i] =
        sum_of(product_of(alpha, a.elements[i]), zelk::is_zero(beta) ? T{} : product_of(beta, c.elements[i]));
  return sum;
}

TEST(sparse_smooth, multiplies_into_dense_triangles) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (const auto &[rows, cols] : {std::pair<index_t, index_t>{1, 1}, {7, 12}, {70, 33}, {30, 140}}) {
      for (const storage &how : {storage{}, {.base = 1, .reversed = true}}) {
        const auto a = sparse_numbers<T>(rows, cols, rows);
        const stored_matrix<T> stored(a, how);
        for (int32_t operation : {10, 11, 12}) {
          SCOPED_TRACE(testing::Message() << rows << " x " << cols << " operation " << operation);
          zelk_core_set_threads(how.base ? 5 : 1);
          const auto left = apply(operation, a), right = apply(sparse_conjugate_transposed, left);
          // The result has order n, the matrix in the middle order k. For the 70 x 33 matrix,
          // operation 10 gives n = 70 and k = 33, the other two the reverse.
          const index_t n = left.rows, k = left.cols;
          const dense_matrix<T> b = hermitian<T>(k, 3), old = hermitian<T>(n, 4);
          const T alpha = number<T>(2, 1);
          for (const T beta : {T{}, number<T>(-1, 2)}) {
            dense_matrix<T> before = old;
            // A single read of the old result would now show up in the new one. Expected values
            // still come from old, which makes no difference, because combined drops it when beta
            // is zero.
            if (zelk::is_zero(beta)) before.elements = nans<T>(before.elements.size());
            for (bool by_rows : {true, false}) {
              const int32_t layout = by_rows ? sparse_row_major : sparse_column_major;
              // c and d start out the same, so neither call sees what the other one wrote. Below
              // the diagonal, middle is NaN, so the routine has to derive that half from the upper
              // one.
              dense_triangle<T> middle(b, by_rows), c(before, by_rows), d(before, by_rows);
              ASSERT_EQ(ZELK_CORE_OF_HANDLE(syprd)(operation, stored.handle, middle.elements.data(), layout, middle.ld,
                                                   &alpha, &beta, c.elements.data(), c.ld),
                        sparse_success);
              c.expect(combined(alpha, left * b * right, beta, old));
              ASSERT_EQ(
                  ZELK_CORE_OF_HANDLE(syrkd)(operation, stored.handle, &alpha, &beta, d.elements.data(), layout, d.ld),
                  sparse_success);
              d.expect(combined(alpha, left * right, beta, old));
            }
          }
        }
      }
    }
  });
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// 2 and 3 in one place are 5, and its square is 25.
TEST(sparse_smooth, adds_up_what_is_stored_in_parts) {
  index_t start[] = {0, 2}, columns[] = {0, 0};
  // With 1 in the middle, both routines have to give 25. Squaring the stored parts one by one
  // would give 4 + 9 = 13. The 7 that c and d start from must vanish, as beta is zero.
  double values[] = {2, 3}, b = 1, alpha = 1, beta = 0;
  sparse_handle *handle = nullptr;
  sparse_api<double>::create_csr(&handle, 0, 1, 1, start, start + 1, columns, values);
  for (int32_t operation : {10, 11}) {
    double c = 7, d = 7;
    EXPECT_EQ(ZELK_CORE_OF_HANDLE(syprd)(operation, handle, &b, 101, 1, &alpha, &beta, &c, 1), sparse_success);
    EXPECT_EQ(ZELK_CORE_OF_HANDLE(syrkd)(operation, handle, &alpha, &beta, &d, 101, 1), sparse_success);
    EXPECT_EQ(c, 25);
    EXPECT_EQ(d, 25);
  }
  ZELK_SPARSE(destroy)(handle);
}

TEST(sparse_smooth, leaves_dense_results_alone_when_it_fails) {
  const auto a = sparse_numbers<double>(6, 9, 1);
  const stored_matrix<double> csr(a), csc(a, {.format = sparse_csc});
  const guarded<double> b(whole_numbers<double>(81, 2));
  const std::vector<double> old = whole_numbers<double>(81, 3);
  const double alpha = 2;
  guarded<double> c(old);
  const auto syprd = [&](sparse_handle *handle, int32_t operation, int32_t layout, index_t ldb, index_t ldc) {
    return ZELK_CORE_OF_HANDLE(syprd)(operation, handle, b, layout, ldb, &alpha, &alpha, c, ldc);
  };
  const auto syrkd = [&](sparse_handle *handle, int32_t operation, int32_t layout, index_t ldc) {
    return ZELK_CORE_OF_HANDLE(syrkd)(operation, handle, &alpha, &alpha, c, layout, ldc);
  };
  // The matrix is 6 x 9, so with operation 10 lines of b need 9 elements and lines of c 6: here 8
  // and 5 are each one short. With operation 11, c has order 9, and 8 is too short for it.
  EXPECT_EQ(syprd(csr.handle, 10, 101, 8, 6), sparse_invalid_value);
  EXPECT_EQ(syprd(csr.handle, 10, 101, 9, 5), sparse_invalid_value);
  EXPECT_EQ(syprd(csr.handle, 10, 100, 9, 9), sparse_invalid_value);
  EXPECT_EQ(syrkd(csr.handle, 11, 101, 8), sparse_invalid_value);
  EXPECT_EQ(syrkd(csr.handle, 9, 101, 9), sparse_invalid_value);
  EXPECT_EQ(syprd(csc.handle, 10, 101, 9, 9), sparse_not_supported);
  EXPECT_EQ(syrkd(csc.handle, 10, 101, 9), sparse_not_supported);
  // Each round lets one more allocation through. The count is set again for the second call, which
  // would otherwise go on with what the first has left of it, and -1 lifts it before the
  // comparison. The loop ends once a call succeeds, as c has then changed and can't be held
  // against old.
  for (int64_t successes = 0;; ++successes) {
    zelk_core_fail_allocation(successes);
    const sparse_status one = syprd(csr.handle, 10, 101, 9, 9);
    zelk_core_fail_allocation(successes);
    const sparse_status other = one ? syrkd(csr.handle, 10, 101, 9) : sparse_success;
    zelk_core_fail_allocation(-1);
    if (!one || !other) break;
    EXPECT_TRUE(same_bits(c.values(), old));
  }
}

// Kernel names contain a letter for the type, which a template can't put together, so the macro
// writes out one specialisation per type.
template <class T> struct outer_kernels;
#define OUTER_KERNELS(T, letter)                                                                                       \
  template <> struct outer_kernels<T> {                                                                                \
    static constexpr auto *by_rows = ZELK_SPARSE(letter##_csr__g_t_syrkd_c_ker);                                       \
    static constexpr auto *by_columns = ZELK_SPARSE(letter##_csr__g_t_syrkd_f_ker);                                    \
    static constexpr auto *by_rows_alpha = ZELK_SPARSE(letter##_csr__g_t_syrkd_alf_c_ker);                             \
    static constexpr auto *by_columns_alpha = ZELK_SPARSE(letter##_csr__g_t_syrkd_alf_f_ker);                          \
  };
OUTER_KERNELS(float, s)
OUTER_KERNELS(double, d)
OUTER_KERNELS(zelk_complex_float, c)
OUTER_KERNELS(zelk_complex_double, z)

// Aᴴ·A row by row, which handles don't reach. It's added to the lower triangle, too.
TEST(sparse_smooth, adds_outer_products_of_rows) {
  for_each_type([]<class T>(T) {
    const auto a = sparse_numbers<T>(9, 6, 5);
    const stored_matrix<T> stored(a, {.base = 1, .reversed = true});
    const sparse_matrix_data &m = *stored.handle->data;
    const T *const values = static_cast<const T *>(m.values);
    const auto product = apply(sparse_conjugate_transposed, a) * a;
    const T alpha = number<T>(1, 2), one = number<T>(1), beta = number<T>(2);
    dense_matrix<T> old(6, 6);
    old.elements = whole_numbers<T>(36, 8);
    for (bool by_rows : {true, false}) {
      for (bool scaled : {true, false}) {
        for (const T by : {T{}, beta}) {
          // Only the triangle that is to be overwritten becomes NaN. Below the diagonal the old
          // numbers stay even when beta is zero, because the kernels add to what they find there.
          std::vector<T> start = old.elements;
          for (index_t i = 0; i < 6 && zelk::is_zero(by); ++i) {
            for (index_t j = i; j < 6; ++j) start[by_rows ? i * 6 + j : i + j * 6] = nans<T>(1)[0];
          }
          guarded<T> c(start);
// __VA_OPT__ puts in the comma only when there is an alpha, so the macro serves kernels with and
// without one.
#define CALL(name, ...)                                                                                                \
  name(0, 9, 6, m.base, values, m.col_indx, m.rows_start, m.rows_end __VA_OPT__(, ) __VA_ARGS__, by, c, 6)
          using kernels = outer_kernels<T>;
          if (scaled)
            CALL((by_rows ? kernels::by_rows_alpha : kernels::by_columns_alpha), alpha);
          else
            CALL((by_rows ? kernels::by_rows : kernels::by_columns));
#undef CALL
          index_t wrong = 0;
          for (index_t i = 0; i < 6; ++i) {
            for (index_t j = 0; j < 6; ++j) {
              const size_t at = by_rows ? i * 6 + j : i + j * 6;
              // Beta scales just the part with j >= i. With beta 2, an old 3 above the diagonal
              // counts as 6, while one below stays 3. The product is added to both.
              const T kept = j < i ? old.elements[at] : zelk::is_zero(by) ? T{} : product_of(by, old.elements[at]);
              const T want = sum_of(kept, product_of(scaled ? alpha : one, product(i, j)));
              wrong += !zelk::is_zero(sum_of(c.data()[at], negated(want)));
            }
          }
          EXPECT_EQ(wrong, 0) << by_rows << scaled;
        }
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH
