// Entries by coordinates: against the dense matrix that they stand for, through the kernels and through a handle.
#include <limits>

#include "core/zelk_core_sparse.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"
#include "tests/sparse/mv/meant.h"
#include "tests/support/stored_matrix.h"

namespace zelk::test::ZELK_WIDTH {

constexpr double inf = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

enum class sorted { by_row, by_column, not_at_all };

// Every third entry is stored in two parts.
template <class T> struct entries {
  index_t base;
  std::vector<index_t> row_indx, col_indx;
  std::vector<T> values;

  entries(const dense_matrix<T> &a, index_t base, sorted order) : base(base) {
    std::vector<std::pair<index_t, index_t>> places;
    for (index_t i = 0; i < a.rows; ++i) {
      for (index_t j = 0; j < a.cols; ++j) {
        if (!is_zero(a(i, j))) places.push_back({i, j});
      }
    }
    if (order == sorted::by_column)
      std::stable_sort(places.begin(), places.end(), [](auto p, auto q) { return p.second < q.second; });
    random_source random(7);
    for (size_t p = places.size(); order == sorted::not_at_all && p > 1; --p)
      std::swap(places[p - 1], places[random.below(p)]);
    for (const auto &[i, j] : places) {
      const T one = zelk::number<T>(1);
      const bool in_parts = values.size() % 3 == 0;
      add(i, j, in_parts ? sum_of(a(i, j), negated(one)) : a(i, j));
      if (in_parts) add(i, j, one);
    }
  }
  void add(index_t i, index_t j, T value) {
    row_indx.push_back(i + base);
    col_indx.push_back(j + base);
    values.push_back(value);
  }
};

template <class T> static std::vector<T> product(const dense_matrix<T> &a, T alpha, const std::vector<T> &x, T beta,
                                                 const std::vector<T> &y) {
  std::vector<T> all;
  for (index_t i = 0; i < a.rows; ++i) {
    T sum{};
    for (index_t j = 0; j < a.cols; ++j) sum = sum_of(sum, product_of(a(i, j), x[j]));
    sum = product_of(alpha, sum);
    all.push_back(is_zero(beta) ? sum : sum_of(sum, product_of(beta, y[i])));
  }
  return all;
}
template <class T> static void expect_equal(const std::vector<T> &got, const std::vector<T> &meant) {
  index_t wrong = 0;
  for (size_t i = 0; i < got.size(); ++i) wrong += !is_zero(sum_of(got[i], negated(meant[i])));
  EXPECT_EQ(wrong, 0);
}

// At once; by two ranges of entries into vectors that are merged; and through a handle, on several threads.
template <class T> static void check(const dense_matrix<T> &a, sorted order, int32_t operation,
                                     const sparse_descr &descr, T alpha, T beta) {
  using kernels = mv_kernels<T>;
  entries<T> e(a, order == sorted::by_row, order);
  const index_t nnz = index_t(e.values.size());
  const guarded<index_t> rows(e.row_indx), columns(e.col_indx);
  const guarded<T> values(e.values);
  const auto op_a = apply(operation, meant(a, descr));
  const guarded<T> x(whole_numbers<T>(op_a.cols, 5), 1);
  const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
  const std::vector<T> expected = product(op_a, alpha, x.values(), beta, old);
  const index_t n = op_a.rows;

  guarded<T> y(old, 3);
  EXPECT_EQ(kernels::entries(n, op_a.cols, nnz, e.base, rows, columns, values, alpha, beta, x, y, operation, descr), 0);
  expect_equal(y.values(), expected);

  const mv_case me = find_entries_case(operation, descr);
  if (me.form != mv_form::diagonal || !me.unit) {
    guarded<T> apart(2 * n), merged(old);
    for (int part = 0; part < 2; ++part) {
      kernels::clear(0, n, apart + part * n);
      kernels::entries_apart(part ? nnz / 3 : 0, part ? nnz : nnz / 3, e.base, rows, columns, values, T{}, T{}, x,
                             apart + part * n, operation, descr);
    }
    // The second vector comes first.
    for (const auto &[begin, end] : {std::pair(n / 2, n), std::pair(index_t(0), n / 2)})
      kernels::merge_entries(begin, end, -n, 0, op_a.cols, 2, alpha, x, beta, apart + n, me.unit, merged);
    expect_equal(merged.values(), expected);
  }

  sparse_handle *handle = nullptr;
  ASSERT_EQ(sparse_api<T>::create_coo(&handle, e.base, a.rows, a.cols, nnz, e.row_indx.data(), e.col_indx.data(),
                                      e.values.data()),
            0);
  for (int threads : {1, 3, 8}) {
    zelk_core_set_threads(threads);
    guarded<T> z(old);
    EXPECT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, handle, descr, x, &beta, z), sparse_success);
    expect_equal(z.values(), expected);
  }
  zelk_core_set_threads(0);
  ZELK_SPARSE(destroy)(handle);
}

TEST(sparse_coordinates, multiply_as_every_kind_of_matrix) {
  const auto test = [&]<class T>(T) {
    // Rows 5, 12 ... are empty; the last ones are, too.
    auto square = sparse_numbers<T>(41, 41, 3, 2);
    for (index_t j = 0; j < 41; ++j) square(39, j) = square(40, j) = {};
    const T alpha = make<T>([k = 2]() mutable { return k++; }), minus = make<T>([k = -1]() mutable { return k++; });
    for (sorted order : {sorted::by_row, sorted::by_column, sorted::not_at_all}) {
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
        for (int32_t type = sparse_general; type <= sparse_block_diagonal; ++type) {
          for (int32_t fill = sparse_lower; fill <= sparse_full; ++fill) {
            for (int32_t diag = sparse_non_unit; diag <= sparse_unit; ++diag) {
              SCOPED_TRACE(testing::Message()
                           << "type " << type << " fill " << fill << " diagonal " << diag << " operation " << operation
                           << " order " << int(order) << " size " << sizeof(T));
              check<T>(square, order, operation, {type, fill, diag}, alpha, diag == sparse_unit ? minus : T{});
            }
          }
        }
        check<T>(sparse_numbers<T>(13, 40, 4, 2), order, operation, {sparse_general, 0, 0}, alpha, minus);
      }
    }
  };
  for_each_type(test);
}

// Conjugated single precision is computed in double and rounded once, even for real types.
TEST(sparse_coordinates, round_conjugated_entries_once) {
  const float u = 1 + 0x1p-12f, once = 0x1p-11f + 0x1p-24f, twice = 0x1p-11f;
  const guarded<float> value(std::vector<float>{u}), x(std::vector<float>{1, 1});
  const auto run = [&](index_t row, int32_t operation, sparse_descr descr) {
    const guarded<index_t> rows(std::vector<index_t>{row}), columns(std::vector<index_t>{0});
    guarded<float> y(std::vector<float>{-1, -1});
    mv_kernels<float>::entries(2, 2, 1, 0, rows, columns, value, u, 1, x, y, operation, descr);
    return y.values();
  };
  EXPECT_EQ(run(0, sparse_transposed, {sparse_general, 0, 0}), (std::vector<float>{twice, -1}));
  EXPECT_EQ(run(0, sparse_conjugate_transposed, {sparse_general, 0, 0}), (std::vector<float>{once, -1}));
  const auto lower = [&](int32_t type) { return run(1, sparse_as_is, {type, sparse_lower, sparse_non_unit}); };
  EXPECT_EQ(lower(sparse_hermitian), (std::vector<float>{once, twice}));
  EXPECT_EQ(lower(sparse_symmetric), (std::vector<float>{twice, twice}));
}

// y + alpha·a·x, or with conj(a). Where one triangle of a Hermitian matrix is stored, double precision rounds all
// products of alpha.
template <class T> static T add_entry(T y, T alpha, T a, T x, bool conjugated, bool hermitian) {
  if constexpr (std::is_same_v<T, zelk_complex_float>) {
    if (!conjugated) {
      const T t = {fma(alpha.re, a.re, -(alpha.im * a.im)), fma(alpha.re, a.im, alpha.im * a.re)};
      return {fma(-x.im, t.im, fma(x.re, t.re, y.re)), fma(t.re, x.im, fma(t.im, x.re, y.im))};
    }
    using Z = zelk_complex_double;
    return as<T>(add_entry<Z>(as<Z>(y), as<Z>(alpha), as<Z>(a), as<Z>(x), true, hermitian));
  } else {
    const auto all = [=](double p, double q, double r, double s) {
      return hermitian ? p * q + r * s : fma(p, q, r * s);
    };
    const T t = conjugated ? T{all(alpha.im, a.im, alpha.re, a.re), all(alpha.im, a.re, -alpha.re, a.im)}
                           : T{all(alpha.re, a.re, -alpha.im, a.im), all(alpha.re, a.im, alpha.im, a.re)};
    return {fma(t.re, x.re, y.re) - t.im * x.im, y.im + fma(t.re, x.im, t.im * x.re)};
  }
}

// Which products of complex elements are fused.
template <class T> static void check_complex_roundings() {
  const auto numbers = rough_numbers<T>(6000, 9);
  const guarded<index_t> one(std::vector<index_t>{1}), zero(std::vector<index_t>{0});
  for (size_t k = 0; k + 6 <= numbers.size(); k += 6) {
    const T alpha = numbers[k], a = numbers[k + 1], *const x = &numbers[k + 2], *const old = &numbers[k + 4];
    const guarded<T> value(std::vector<T>{a}), xs(std::vector<T>{x[0], x[1]});
    // beta = 1 + 0i leaves finite elements alone.
    const auto run = [&](const index_t *column, int32_t operation, const sparse_descr &descr) {
      guarded<T> y(std::vector<T>{old[0], old[1]});
      mv_kernels<T>::entries(2, 2, 1, 0, one, column, value, alpha, {1, 0}, xs, y, operation, descr);
      return y.values();
    };
    const sparse_descr general = {sparse_general, 0, 0}, hermitian = {sparse_hermitian, sparse_lower, sparse_non_unit};
    const T own = add_entry(old[1], alpha, a, x[0], false, false),
            image = add_entry(old[0], alpha, a, x[1], true, false);
    ASSERT_TRUE(same_bits(run(zero, sparse_as_is, general), {old[0], own})) << k;
    ASSERT_TRUE(same_bits(run(zero, sparse_conjugate_transposed, general), {image, old[1]})) << k;
    ASSERT_TRUE(same_bits(run(zero, sparse_as_is, hermitian), {add_entry(old[0], alpha, a, x[1], true, true),
                                                               add_entry(old[1], alpha, a, x[0], false, true)}))
        << k;
    ASSERT_TRUE(
        same_bits(run(one, sparse_as_is, hermitian), {old[0], add_entry(old[1], alpha, T{a.re, 0}, x[1], false, true)}))
        << k;
  }
}
TEST(sparse_coordinates, round_complex_products_as_agreed) {
  check_complex_roundings<zelk_complex_float>();
  check_complex_roundings<zelk_complex_double>();
}

TEST(sparse_coordinates, combine_vectors_in_their_order) {
  using kernels = mv_kernels<double>;
  const guarded<double> apart({1, 1, 0x1p53, 0x1p53, -0x1p53, -0x1p53}), x(std::vector<double>{-1});
  guarded<double> y(std::vector<double>{nan, nan});
  kernels::merge_entries(0, 2, 2, 0, 1, 3, 1, x, -0.0, apart, 1, y);
  EXPECT_EQ(y.values(), (std::vector<double>{0, 0})); // (1 - 1) + 2^53 - 2^53, and 1 + 2^53 rounds to 2^53
  kernels::merge_entries(0, 2, -2, 0, 1, 3, 1, x, 0, apart + 4, 0, y);
  EXPECT_EQ(y.values(), (std::vector<double>{1, 1}));

  // x counts below `cols` alone, and alpha = 0 reads neither x nor entries.
  kernels::unit_diagonal(0, 2, 0, 1, 2, 3, x, y);
  EXPECT_EQ(y.values(), (std::vector<double>{1, 3}));
  kernels::scale(1, 2, 0, 1, 0, 2, nullptr, 3, 1, y);
  EXPECT_EQ(y.values(), (std::vector<double>{1, 9}));
  kernels::entries(2, 2, 5, 0, nullptr, nullptr, nullptr, -0.0, 2, nullptr, y, 10, {sparse_triangular, 40, 51});
  EXPECT_EQ(y.values(), (std::vector<double>{2, 18}));
  for (int32_t type : {19, 27})
    kernels::entries(2, 2, 5, 0, nullptr, nullptr, nullptr, 1, 0, nullptr, y, 10, {type, 40, 50});
  EXPECT_EQ(y.values(), (std::vector<double>{2, 18}));
}

TEST(sparse_coordinates, give_the_same_on_any_number_of_threads) {
  // Sorted rows of rough numbers, one of them longer than a thread's share.
  constexpr index_t n = 300;
  std::vector<index_t> rows, columns;
  for (index_t i = 7; i < n - 9; ++i) {
    for (index_t j = 0; j < (i == 50 ? n : i % 9); ++j) {
      rows.push_back(i + 1);
      columns.push_back((i * 13 + j * 7) % n + 1);
    }
  }
  auto values = rough_numbers<double>(rows.size(), 3);
  const guarded<double> x(rough_numbers<double>(n, 4));
  const auto old = rough_numbers<double>(n, 5);
  const double alpha = 1.1, beta = 0.3, infinite = inf, none = 0;
  const auto run = [&](sparse_handle *handle, int32_t operation, double factor, const double *from, int threads) {
    zelk_core_set_threads(threads);
    guarded<double> y(old);
    EXPECT_EQ(ZELK_CORE_SPARSE_MV(operation, &factor, handle, {sparse_general, 0, 0}, from, &beta, y), 0);
    zelk_core_set_threads(0);
    return y.values();
  };
  for (bool transposed : {false, true}) {
    sparse_handle *handle = nullptr;
    sparse_api<double>::create_coo(&handle, 1, n, n, rows.size(), (transposed ? columns : rows).data(),
                                   (transposed ? rows : columns).data(), values.data());
    const int32_t operation = transposed ? sparse_transposed : sparse_as_is;
    const auto alone = run(handle, operation, alpha, x, 1);
    for (int threads : {3, 8}) EXPECT_EQ(run(handle, operation, alpha, x, threads), alone);

    // The other way round threads need vectors of their own, if they can get them.
    const int32_t other = transposed ? sparse_as_is : sparse_transposed;
    zelk_core_fail_allocation(0);
    const auto without_memory = run(handle, other, alpha, x, 8);
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(without_memory, run(handle, other, alpha, x, 1));
    const auto shared = run(handle, other, alpha, x, 8);
    for (index_t i = 0; i < n; ++i) EXPECT_NEAR(shared[i], without_memory[i], 1e-10);

    // An infinite x counts for nothing with alpha = 0, and an infinite alpha nowhere but in rows with entries.
    const std::vector<double> infinities(n, inf);
    const auto scaled = run(handle, other, none, infinities.data(), 8);
    for (index_t i = 0; i < n; ++i) EXPECT_EQ(scaled[i], beta * old[i]);
    EXPECT_EQ(run(handle, operation, infinite, x, 8)[0], beta * old[0]);
    ZELK_SPARSE(destroy)(handle);
  }
}

TEST(sparse_coordinates, answer_what_is_wrong_with_a_handle) {
  const double one = 1;
  std::vector<index_t> at = {0};
  std::vector<double> value = {2}, x(3, 1), y(3, 5);
  sparse_handle *handle = nullptr;
  const auto run = [&](int32_t operation, int32_t type) {
    const sparse_descr descr = {type, sparse_lower, sparse_non_unit};
    return ZELK_CORE_SPARSE_MV(operation, &one, handle, descr, x.data(), &one, y.data());
  };
  ASSERT_EQ(ZELK_SPARSE(d_create_coo)(&handle, 0, 2, 3, 1, at.data(), at.data(), value.data()), 0);
  EXPECT_EQ(run(13, sparse_general), sparse_invalid_value);
  EXPECT_EQ(run(sparse_as_is, 27), sparse_invalid_value);
  EXPECT_EQ(run(sparse_as_is, sparse_triangular), sparse_invalid_value);
  void *const values = std::exchange(handle->coo->values, nullptr);
  EXPECT_EQ(run(sparse_as_is, sparse_general), sparse_internal_error);
  EXPECT_EQ(y, (std::vector<double>{5, 5, 5}));
  handle->coo->values = values;
  EXPECT_EQ(run(sparse_as_is, sparse_general), sparse_success);
  EXPECT_EQ(y, (std::vector<double>{7, 5, 5}));
  ZELK_SPARSE(destroy)(handle);
}

} // namespace zelk::test::ZELK_WIDTH
