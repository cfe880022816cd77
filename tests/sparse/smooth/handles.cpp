// Smoothers through handles, against plain sweeps over a dense matrix.
#include "core/zelk_core_sparse.h"
#include "rounding/quotients.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Models run in double precision for all types.
template <class T> using model_matrix = dense_matrix<double_of<T>>;
template <class T> using model_vector = std::vector<double_of<T>>;

// The rows of a matrix, one by one: x[i] := (1 - omega)·x[i] + omega·(b[i] - the other products) / a[i,i].
template <class M>
static void relax_row(const dense_matrix<M> &a, index_t i, M omega, const std::vector<M> &b, std::vector<M> &x) {
  // x is changed in place, so in an upward sweep the products with j < i already use new values
  // and those with j > i still use old ones. Columns beyond the last row only contribute their x,
  // which no sweep changes.
  M rest = b[i];
  for (index_t j = 0; j < a.cols; ++j) {
    if (j != i) rest = sum_of(rest, negated(product_of(a(i, j), x[j])));
  }
  // Even with omega 1 the old x[i] is still multiplied, by zero, and a NaN in it would survive
  // that. Callers therefore start the model from finite numbers, also where the tested routine
  // gets NaN.
  const M kept = product_of(sum_of(number<M>(1), negated(omega)), x[i]);
  x[i] = sum_of(kept, product_of(omega, zelk::quotient(rest, a(i, i))));
}
template <class M> static void smooth_both_ways(const dense_matrix<M> &a, const std::vector<M> &b, std::vector<M> &x) {
  // The way back starts from what the way forth has left in x, so the order of the two loops
  // matters. In the second, i is lowered in the condition, so the body sees a.rows - 1 down to 0.
  for (index_t i = 0; i < a.rows; ++i) relax_row(a, i, number<M>(1), b, x);
  for (index_t i = a.rows; i-- > 0;) relax_row(a, i, number<M>(1), b, x);
}

template <class T> static void expect_close(const guarded<T> &found, const model_vector<T> &wanted) {
  const double precision = is_single<T> ? 2e-5 : 1e-13;
  index_t wrong = 0;
  for (size_t i = 0; i < wanted.size(); ++i) {
    const auto x = as<double_of<T>>(found.data()[i]);
    // Written as a negated <= so that a NaN, for which each comparison is false, counts as wrong.
    // The 1 keeps the bound from shrinking to nothing around zero: in double precision, a wanted 9
    // may be off by 1e-13 · 10 = 1e-12.
    wrong += !(distance(x, wanted[i]) <= precision * (1 + size_of(wanted[i])));
  }
  EXPECT_EQ(wrong, 0);
}

// Large diagonals keep the numbers small.
template <class T> static dense_matrix<T> smooth_matrix(index_t rows, index_t cols, bool symmetric) {
  dense_matrix<T> a = sparse_numbers<T>(rows, cols, rows + cols, 4);
  for (index_t i = 0; i < rows; ++i) {
    // Signs alternate and no diagonal element is zero, so each row can be divided by its own: for
    // 7 rows, odd ones get 26 and even ones -23. There must be at least as many columns as rows.
    a(i, i) = number<T>(i % 2 ? 3 * rows + 5 : -2 * rows - 9, 2);
    for (index_t j = 0; symmetric && j < i; ++j) a(i, j) = a(j, i);
  }
  return a;
}

// How a CSR handle is made from a dense matrix.
struct stored_how {
  index_t base = 0;
  bool reversed = false;
  bool lower = true, upper = true; // the triangles that it needs; the others hold NaN
  int diagonals = 1;               // times that every second one is stored, the last one with the right value
};

template <class T> struct smooth_handle {
  std::vector<index_t> start, columns;
  std::vector<T> values;
  sparse_handle *handle = nullptr;

  // The braces make start a list with one element, the base, and not a vector of that length. Each
  // row then appends its end, which is also the start of the next one, so start.data() + 1 can
  // serve as the array of row ends.
  smooth_handle(const dense_matrix<T> &a, const stored_how &how) : start{how.base} {
    for (index_t i = 0; i < a.rows; ++i) {
      for (index_t k = 0; k < a.cols; ++k) {
        const index_t j = how.reversed ? a.cols - 1 - k : k;
        const bool needed = i == j || (j < i ? how.lower : how.upper);
        // Zeros aren't stored. In a triangle that isn't needed, elements with an odd i + j are
        // left out and the others become NaN: without the upper one, (0, 1) is missing and (0, 2)
        // is NaN if it isn't zero. Code that reads the wrong triangle thus finds neither its
        // values nor its full pattern.
        if (zelk::is_zero(a(i, j)) || (!needed && (i + j) % 2)) continue;
        // With two diagonals, row 0 stores 77 and then the right value at the same place, and row
        // 1 stores its value once. A routine that adds them up or takes the first gets a wrong
        // result.
        const int copies = i == j && i % 2 == 0 ? how.diagonals : 1;
        for (int copy = 1; copy <= copies; ++copy) {
          columns.push_back(j + how.base);
          values.push_back(!needed ? nans<T>(1)[0] : copy < copies ? number<T>(77) : a(i, j));
        }
      }
      start.push_back(index_t(columns.size()) + how.base);
    }
    sparse_api<T>::create_csr(&handle, how.base, a.rows, a.cols, start.data(), start.data() + 1, columns.data(),
                              values.data());
  }
  // The destructor destroys the handle, so a copy would destroy the same one a second time.
  smooth_handle(const smooth_handle &) = delete;
  ~smooth_handle() { ZELK_SPARSE(destroy)(handle); }
};

template <class M, class T> static std::vector<M> widened(const std::vector<T> &x) {
  std::vector<M> to;
  for (const T &element : x) to.push_back(as<M>(element));
  return to;
}
template <class T> static model_matrix<T> widened(const dense_matrix<T> &a) {
  model_matrix<T> to(a.rows, a.cols);
  to.elements = widened<double_of<T>>(a.elements);
  return to;
}

// ---- symmetric Gauss-Seidel ----

template <class T> static void check_symgs(sparse_handle *handle, const dense_matrix<T> &a, int32_t fill) {
  const sparse_descr descr = {sparse_symmetric, fill, sparse_non_unit};
  const index_t n = a.rows;
  const guarded<T> b(whole_numbers<T>(n, 3));
  // With alpha zero, the vector comes in as NaN and must not be read. The model starts from zeros
  // in that case, which is what want(n) already holds, and otherwise from alpha · x.
  for (const T alpha : {T{}, number<T>(2, 1)}) {
    const bool from_zero = zelk::is_zero(alpha);
    const std::vector<T> start = from_zero ? nans<T>(n) : whole_numbers<T>(n, 4);
    model_vector<T> want(n);
    for (index_t i = 0; i < n && !from_zero; ++i) want[i] = as<double_of<T>>(product_of(alpha, start[i]));
    // The model sweeps over the whole matrix, so a has to be given with both triangles, even where
    // the handle has the right values in only one.
    smooth_both_ways(widened(a), widened<double_of<T>>(b.values()), want);
    model_matrix<T> solution(n, 1);
    solution.elements = want;

    guarded<T> x(start), other(start), y(nans<T>(n));
    ASSERT_EQ(ZELK_CORE_OF_HANDLE(symgs)(sparse_as_is, handle, descr, &alpha, b, x), sparse_success);
    expect_close(x, want);
    // A symmetric matrix is its own transpose, so the transposed operation must lead to the same
    // vector. It works on its own copy of the start, since x already holds a result by now.
    ASSERT_EQ(ZELK_CORE_OF_HANDLE(symgs_mv)(sparse_transposed, handle, descr, &alpha, b, other, y), sparse_success);
    expect_close(other, want);
    // y has to be the matrix times the vector after the step, not before it.
    const auto product = widened(a) * solution;
    for (index_t i = 0; i < n; ++i) { // terms as large as the diagonal cancel
      EXPECT_LT(distance(as<double_of<T>>(y.data()[i]), product(i, 0)), (is_single<T> ? 1e-5 : 1e-13) * (n + 9) * 9);
    }
  }
}

TEST(sparse_smooth, takes_symmetric_gauss_seidel_steps) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (index_t n : {1, 2, 7, 8, 13, 33, 64, 70}) {
      // Among these orders only 33 is divisible by 3, so that one runs with eight threads and the
      // rest with one.
      zelk_core_set_threads(n % 3 ? 1 : 8);
      for (const bool lower : {true, false}) {
        for (const stored_how &how :
             {stored_how{.base = 0, .lower = lower, .upper = !lower}, stored_how{.base = 1, .reversed = true},
              stored_how{.base = 1, .lower = lower, .upper = !lower, .diagonals = 2}}) {
          SCOPED_TRACE(testing::Message() << "order " << n << (lower ? " lower" : " upper") << " base " << how.base
                                          << " diagonals " << how.diagonals << " size " << sizeof(T));
          auto a = smooth_matrix<T>(n, n, true);
          const smooth_handle<T> stored(a, how);
          // For the upper triangle, odd orders name it and even orders say full. Where the lower
          // one holds NaN, this only works if full is read as upper.
          const int32_t fill = lower ? sparse_lower : n % 2 ? sparse_upper : sparse_full;
          check_symgs(stored.handle, a, fill);

          const sparse_descr descr = {sparse_symmetric, fill, sparse_non_unit};
          ZELK_SPARSE(set_symgs_hint)(stored.handle, sparse_as_is, descr, 1000);
          ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
          // Optimizing succeeds either way, but nothing is prepared when diagonal elements are
          // stored more than once. The check after it must pass in both cases, so it covers steps
          // with and without prepared data.
          EXPECT_EQ(stored.handle->applied.symgs != nullptr, how.diagonals == 1);
          check_symgs(stored.handle, a, fill);
          // With both triangles stored, the handle may also be asked for the one that the hint
          // didn't name, and what was prepared must not spoil that result.
          if (how.lower && how.upper) check_symgs(stored.handle, a, lower ? sparse_upper : sparse_lower);
        }
      }
    }
  });
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// One matrix, prepared for solves with its triangle and for steps, before or after another. New values reach both.
TEST(sparse_smooth, shares_what_solves_have_prepared) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (index_t n : {8, 37, 64}) {
      for (bool solves_first : {true, false}) {
        SCOPED_TRACE(testing::Message() << "order " << n << (solves_first ? ", solves first" : ""));
        auto a = smooth_matrix<T>(n, n, true);
        const smooth_handle<T> stored(a, {.base = 1, .upper = false});
        sparse_handle *const handle = stored.handle;
        const sparse_descr symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit},
                           triangle = {sparse_triangular, sparse_lower, sparse_non_unit};
        // The first round prepares for whichever comes first and the second for the other, with an
        // optimization after each, so that the later one meets what the earlier one has left in
        // the handle.
        for (bool solves : {solves_first, !solves_first}) {
          (solves ? ZELK_SPARSE(set_sv_hint) : ZELK_SPARSE(set_symgs_hint))(handle, sparse_as_is,
                                                                            solves ? triangle : symmetric, 1000);
          ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
        }
        EXPECT_TRUE(handle->applied.symgs && handle->applied.sv);
        // a is captured by reference, so each call compares with the values it has at that time.
        const auto check = [&] {
          dense_matrix<T> lower(n, n), solution(n, 1);
          for (index_t i = 0; i < n; ++i) {
            for (index_t j = 0; j <= i; ++j) lower(i, j) = a(i, j);
          }
          solution.elements = whole_numbers<T>(n, 7);
          const T one = number<T>(1);
          // The right side is made from a known solution, which the solve then has to find again.
          const guarded<T> right_side((lower * solution).elements);
          guarded<T> y(nans<T>(n));
          ASSERT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, triangle, right_side, y), sparse_success);
          expect_close(y, widened<double_of<T>>(solution.elements));
          check_symgs(handle, a, sparse_lower);
        };
        check();
        // The search ends at the diagonal at the latest, since that is never zero.
        index_t j = 0; // some element of the last row
        while (zelk::is_zero(a(n - 1, j))) ++j;
        // The model changes on both sides, the handle just in its stored lower triangle, with
        // indices that count from 1. If the element found is the diagonal one, it gets 5n instead
        // of 3 and so stays large.
        a(n - 1, j) = a(j, n - 1) = number<T>(j == n - 1 ? 5 * n : 3);
        ASSERT_EQ(sparse_api<T>::set_value(handle, n, j + 1, a(n - 1, j)), sparse_success);
        a(2, 2) = number<T>(-4 * n);
        ASSERT_EQ(sparse_api<T>::set_value(handle, 3, 3, a(2, 2)), sparse_success);
        // Steps come before the solve this time, so that they can't profit from a solve that has
        // already taken in the new values.
        check_symgs(handle, a, sparse_lower);
        check();
        std::vector<T> values = stored.values;
        ASSERT_EQ(sparse_api<T>::update_values(handle, 0, nullptr, nullptr, values.data()), sparse_success);
        // The model is read back from the handle, so it follows the values that are there after
        // the update. Its upper triangle comes from NaN or missing elements and has to be filled
        // in from the lower one before the check.
        a = dense_of<T>(handle);
        for (index_t i = 0; i < n; ++i) {
          for (index_t k = i + 1; k < n; ++k) a(i, k) = a(k, i);
        }
        check();
      }
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// ---- LU smoother ----

template <class T> static void check_lu(sparse_handle *handle, const dense_matrix<T> &a) {
  const guarded<T> b(whole_numbers<T>(a.rows, 3));
  guarded<T> x(whole_numbers<T>(a.rows, 4));
  auto want = widened<double_of<T>>(x.values());
  // There is no alpha here: the sweeps start from x as it's passed in.
  smooth_both_ways(widened(a), widened<double_of<T>>(b.values()), want);
  ASSERT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(sparse_as_is, handle, {sparse_general, 0, 0}, b, x), sparse_success);
  expect_close(x, want);
}

TEST(sparse_smooth, smooths_with_triangular_factors) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (index_t n : {1, 8, 33, 70}) {
      for (const stored_how &how : {stored_how{}, stored_how{.base = 1, .reversed = true, .diagonals = 3}}) {
        auto a = smooth_matrix<T>(n, n, false);
        const smooth_handle<T> stored(a, how);
        check_lu(stored.handle, a);
        ZELK_SPARSE(set_lu_smoother_hint)(stored.handle, sparse_as_is, {sparse_general, 0, 0}, 1);
        ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
        // Only real types get something prepared. Complex ones go on without it and must give the
        // same results.
        EXPECT_EQ(stored.handle->applied.lu_smoother != nullptr, !is_complex<T>);
        check_lu(stored.handle, a);
        if (how.diagonals > 1) continue;

        // New values reach what was prepared.
        const index_t i = n / 2;
        const T old = a(i, i);
        // Copied before set_value is called, so that the update below starts from the original
        // values whatever that call does to the array.
        std::vector<T> values = stored.values;
        a(i, i) = number<T>(4 * n);
        ASSERT_EQ(sparse_api<T>::set_value(stored.handle, i + how.base, i + how.base, a(i, i)), sparse_success);
        check_lu(stored.handle, a);
        // The update replaces the single value as well. For real types and n = 8, a(4, 4) goes
        // from -25 to 32 and then to -50, twice the original, so a 32 left over would show.
        a(i, i) = old;
        for (T &value : values) value = sum_of(value, value);
        for (T &element : a.elements) element = sum_of(element, element);
        ASSERT_EQ(sparse_api<T>::update_values(stored.handle, 0, nullptr, nullptr, values.data()), sparse_success);
        check_lu(stored.handle, a);
        // Preparing a second time, after an update, has to release what it replaces, or the count
        // of blocks at the end won't match.
        ZELK_SPARSE(set_lu_smoother_hint)(stored.handle, sparse_as_is, {sparse_general, 0, 0}, 1);
        ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
        check_lu(stored.handle, a);
      }
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// Rows as long and as wide as the packed form can hold, and one entry more.
TEST(sparse_smooth, packs_what_fits) {
  struct packing {
    index_t entries, column; // of row 0: so many from there on
    bool fits;
  };
  // Large enough for distances beyond 32767 in both directions. Row 0 may reach columns up to
  // 32767 ahead, or up to 32768 back when counted from the end: n - 32768 fits and n - 32769
  // doesn't. Besides its diagonal element, the row may have 255 entries.
  constexpr index_t n = 70000;
  for (const auto &[entries, column, fits] : {packing{255, 1, true},
                                              {256, 1, false},
                                              {1, 32767, true},
                                              {1, 32768, false},
                                              {1, n - 32769, false},
                                              {1, n - 32768, true},
                                              {4, n - 4, true}}) {
    std::vector<index_t> start = {0}, columns = {0};
    std::vector<double> values = {4};
    for (index_t k = 0; k < entries; ++k) {
      columns.push_back(column + k);
      values.push_back(0.5);
    }
    for (index_t i = 1; i < n; ++i) {
      start.push_back(columns.size());
      columns.push_back(i);
      values.push_back(2);
    }
    start.push_back(columns.size());
    sparse_handle *handle = nullptr;
    sparse_api<double>::create_csr(&handle, 0, n, n, start.data(), start.data() + 1, columns.data(), values.data());
    ZELK_SPARSE(set_lu_smoother_hint)(handle, sparse_as_is, {sparse_general, 0, 0}, 1);
    ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
    EXPECT_EQ(handle->applied.lu_smoother != nullptr, fits) << entries << " from " << column;
    // From zeros, the way forth gives x[0] = 4 / 4 = 1 and 4 / 2 = 2 in the other rows. On the way
    // back, each 0.5 meets a 2 and takes 1 from the right side: 255 entries give (4 - 255) / 4 =
    // -62.75. These numbers are exact in binary, so they can be compared with ==, whether the
    // matrix was packed or not.
    std::vector<double> x(n), b(n, 4);
    ASSERT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(sparse_as_is, handle, {sparse_general, 0, 0}, b.data(), x.data()),
              sparse_success);
    EXPECT_EQ(x[0], (4 - double(entries)) / 4) << entries << " from " << column;
    EXPECT_EQ(x[n - 1], 2);
    ZELK_SPARSE(destroy)(handle);
  }
}

// ---- over-relaxation ----

template <class T>
static void check_relaxation(sparse_handle *handle, const dense_matrix<T> &a, const sparse_descr &descr) {
  const T omega = number<T>(0.75, 0.25);
  const guarded<T> b(whole_numbers<T>(a.rows, 3));
  for (const T alpha : {T{}, number<T>(1), number<T>(-2, 1)}) {
    std::vector<T> start = whole_numbers<T>(a.cols, 4);
    model_vector<T> want = widened<double_of<T>>(start);
    // Alpha applies to the first a.rows elements only. Those that belong to further columns keep
    // their values, even when alpha is zero, and get no NaN because the sweep does read them.
    for (index_t i = 0; i < a.rows; ++i) {
      want[i] = as<double_of<T>>(product_of(alpha, start[i]));
      if (zelk::is_zero(alpha)) start[i] = nans<T>(1)[0];
    }
    // One sweep, upwards only. The comparison below runs over all a.cols elements, so it also
    // finds changes to those beyond the last row.
    for (index_t i = 0; i < a.rows; ++i)
      relax_row(widened(a), i, as<double_of<T>>(omega), widened<double_of<T>>(b.values()), want);
    guarded<T> x(start);
    ASSERT_EQ(ZELK_CORE_OF_HANDLE(sorv)(sparse_sor_first, handle, descr, &omega, &alpha, b, x), sparse_success);
    expect_close(x, want);
  }
}

TEST(sparse_smooth, relaxes) {
  const int64_t blocks = zelk_core_live_blocks();
  for_each_type([]<class T>(T) {
    for (index_t n : {1, 5, 8, 33, 70}) {
      for (index_t more : {0, 6}) {
        for (int diagonals : {1, 2}) {
          SCOPED_TRACE(testing::Message() << n << " and " << more << " columns, diagonals " << diagonals);
          const stored_how how = {.base = n % 2, .reversed = n > 8, .diagonals = diagonals};
          const auto general = smooth_matrix<T>(n, n + more, false);
          // The descriptor says unit, but for a general matrix the model still divides by the
          // stored diagonal, and the routine has to do so, too. The temporary handle lives until
          // the call has returned.
          check_relaxation(smooth_handle<T>(general, how).handle, general, {sparse_general, 0, sparse_unit});

          // The diagonal is taken as ones, whether they are stored twice, once or not at all.
          for (const int32_t type : {sparse_symmetric, sparse_hermitian}) {
            const sparse_descr descr = {type, sparse_full, sparse_unit};
            auto a = smooth_matrix<T>(n, n + more, true);
            // A power of two scales without rounding. With ones on the diagonal, the other
            // elements have to be small, or the sweep would make the numbers grow.
            for (T &element : a.elements) element = product_of(element, number<T>(1.0 / 1024));
            for (index_t i = 0; i < n && type == sparse_hermitian; ++i) {
              for (index_t j = 0; j < i; ++j) a(i, j) = conjugate(a(j, i));
            }
            auto stored_a = a;
            for (index_t i = 0; i < n; ++i) {
              a(i, i) = number<T>(1);
              // The handle gets a diagonal that would give wrong results if it were used. Rows 0,
              // 3, 6 and so on have a zero there, which isn't stored at all, and the others have
              // 5.
              stored_a(i, i) = number<T>(i % 3 ? 5 : 0);
            }
            const smooth_handle<T> stored(stored_a, how);
            check_relaxation(stored.handle, a, descr);
            // What is prepared for symmetric matrices may be there when the same one is said to be Hermitian.
            const sparse_descr prepared = {sparse_symmetric, sparse_full, sparse_unit};
            ZELK_SPARSE(set_sorv_hint)(sparse_sor_first, stored.handle, prepared, 1000);
            ASSERT_EQ(ZELK_SPARSE(optimize)(stored.handle), sparse_success);
            // Order 1 without further columns has just the zero on its diagonal, so nothing is
            // stored and nothing can be prepared.
            EXPECT_EQ(stored.handle->applied.sorv != nullptr, !stored.values.empty());
            check_relaxation(stored.handle, a, descr);
            // A zero at (0, 1) wasn't stored, so there is no value to replace. The new one is real
            // and set on both sides, which keeps the matrix symmetric as well as Hermitian.
            if (n < 8 || zelk::is_zero(a(0, 1))) continue;
            a(0, 1) = a(1, 0) = number<T>(0.5);
            ASSERT_EQ(sparse_api<T>::set_value(stored.handle, how.base, 1 + how.base, a(0, 1)), sparse_success);
            ASSERT_EQ(sparse_api<T>::set_value(stored.handle, 1 + how.base, how.base, a(0, 1)), sparse_success);
            check_relaxation(stored.handle, a, descr);
          }
        }
      }
    }
  });
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// ---- what fails ----

TEST(sparse_smooth, leaves_vectors_alone_when_it_fails) {
  for_each_type([]<class T>(T) {
    auto a = smooth_matrix<T>(9, 9, true);
    const smooth_handle<T> whole(a, {});
    // A zero isn't stored, so row 5 of the second handle has no diagonal element to divide by.
    a(5, 5) = T{};
    const smooth_handle<T> incomplete(a, {});
    const guarded<T> b(whole_numbers<T>(9, 3));
    const std::vector<T> old = whole_numbers<T>(9, 4);
    const T two = number<T>(2);
    guarded<T> x(old), y(old);
    const sparse_descr symmetric = {sparse_symmetric, sparse_lower, sparse_non_unit};
    const auto unchanged = [&] { return same_bits(x.values(), old) && same_bits(y.values(), old); };
    using smoother = sparse_status (*)(sparse_handle *, const T &, const T *, T *, T *);
    // Wrappers give the three routines one signature, so that a single loop can test them. They
    // capture nothing, as otherwise they wouldn't convert to function pointers, and so they spell
    // out their descriptors themselves.
    const smoother smoothers[] = {
        [](sparse_handle *handle, const T &alpha, const T *b, T *x, T *y) {
          return ZELK_CORE_OF_HANDLE(symgs_mv)(10, handle, {sparse_symmetric, sparse_lower, sparse_non_unit}, &alpha, b,
                                               x, y);
        },
        [](sparse_handle *handle, const T &, const T *b, T *x, T *) {
          return ZELK_CORE_OF_HANDLE(lu_smoother)(10, handle, {sparse_general, 0, 0}, b, x);
        },
        [](sparse_handle *handle, const T &alpha, const T *b, T *x, T *) {
          return ZELK_CORE_OF_HANDLE(sorv)(110, handle, {sparse_general, 0, 0}, &alpha, &alpha, b, x);
        }};
    for (const smoother smooth : smoothers) {
      EXPECT_EQ(smooth(incomplete.handle, two, b, x, y), sparse_invalid_value);
      EXPECT_TRUE(unchanged());
      with_refused_allocations(
          [&] {
            const sparse_status status = smooth(whole.handle, two, b, x, y);
            // Only a call that fails has to leave both vectors as they were. After a success they
            // hold results, so the second function puts the old numbers back for whatever runs
            // next.
            EXPECT_TRUE(!status || unchanged());
            return status;
          },
          [&] {
            std::copy(old.begin(), old.end(), x.data());
            std::copy(old.begin(), old.end(), y.data());
          });
    }
    const auto symgs = [&](int32_t operation, const sparse_descr &descr) {
      return ZELK_CORE_OF_HANDLE(symgs)(operation, whole.handle, descr, &two, b, x);
    };
    // Conjugation changes nothing in real numbers, so Hermitian and conjugate transposed are
    // accepted there and refused for complex types.
    const sparse_status conjugated = is_complex<T> ? sparse_not_supported : sparse_success;
    EXPECT_EQ(symgs(sparse_as_is, {sparse_symmetric, sparse_lower, sparse_unit}), sparse_not_supported);
    EXPECT_EQ(symgs(sparse_as_is, {sparse_general, 0, 0}), sparse_not_supported);
    EXPECT_EQ(symgs(sparse_as_is, {sparse_hermitian, sparse_lower, sparse_non_unit}), conjugated);
    EXPECT_EQ(symgs(sparse_conjugate_transposed, symmetric), conjugated);
    EXPECT_EQ(symgs(9, symmetric), sparse_invalid_value);
    const auto sor = [&](int32_t type, sparse_handle *handle, const sparse_descr &descr) {
      return ZELK_CORE_OF_HANDLE(sorv)(type, handle, descr, &two, &two, b, x);
    };
    EXPECT_EQ(sor(111, whole.handle, {sparse_general, 0, 0}), sparse_not_supported);
    EXPECT_EQ(sor(110, whole.handle, symmetric), sparse_not_supported);
    // With 9 rows and 4 columns, rows 4 to 8 can't have a diagonal element.
    const smooth_handle<T> tall(dense_matrix<T>(9, 4), {});
    EXPECT_EQ(sor(110, tall.handle, {sparse_general, 0, 0}), sparse_invalid_value);
    EXPECT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(10, tall.handle, {sparse_general, 0, 0}, b, x), sparse_invalid_value);
    EXPECT_EQ(ZELK_CORE_OF_HANDLE(lu_smoother)(11, whole.handle, {sparse_general, 0, 0}, b, x), sparse_not_supported);
  });
}

} // namespace zelk::test::ZELK_WIDTH
