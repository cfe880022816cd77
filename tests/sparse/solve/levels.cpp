// Solves with prepared matrices of several shapes: who helps changes nothing, and what isn't finite stays among the
// rows that depend on it.
#include <algorithm>

#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {
namespace {

// The arrays of a large sparse matrix, with entries on both sides of its diagonal.
template <class T> struct large_matrix {
  index_t n;
  std::vector<index_t> starts = {0}, columns;
  std::vector<T> values;
  sparse_handle *handle = nullptr;

  // others(i) has the columns of row i besides the diagonal, in any order; what lies outside the matrix is left out.
  template <class Others> large_matrix(index_t n, const Others &others) : n(n) {
    random_source random(n);
    for (index_t i = 0; i < n; ++i) {
      std::vector<index_t> row = others(i);
      row.push_back(i);
      std::sort(row.begin(), row.end());
      for (const index_t j : row) {
        // Neighbours beyond the edges are dropped only here, after sorting, so the shapes needn't
        // check their ends. With n = 8, row 0 of `few` names -11, -3, 2 and 9, and keeps columns 0
        // and 2.
        if (j < 0 || j >= n) continue;
        columns.push_back(j);
        // All numbers are quartered and 2 is added on the diagonal alone, which favours the values
        // that a solve divides by.
        values.push_back(make<T>([&] { return random.rough() / 4 + 2 * (i == j); }));
      }
      starts.push_back(columns.size());
    }
    sparse_api<T>::create_csr(&handle, 0, n, n, starts.data(), &starts[1], columns.data(), values.data());
  }
  // The destructor destroys the handle, so a copy would destroy it a second time.
  large_matrix(const large_matrix &) = delete;
  ~large_matrix() { ZELK_SPARSE(destroy)(handle); }

  std::vector<T> solve(const sparse_descr &descr, const std::vector<T> &x) const {
    const T one = number<T>(1);
    std::vector<T> y(n);
    EXPECT_EQ(ZELK_CORE_SPARSE_TRSV(sparse_as_is, &one, handle, descr, x.data(), y.data()), sparse_success);
    return y;
  }
  void optimize(const sparse_descr &descr) const {
    ZELK_SPARSE(set_sv_hint)(handle, sparse_as_is, descr, 100);
    ASSERT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
    ASSERT_TRUE(handle->data->opt->solve);
  }
  // The rows in which `row` shows.
  std::vector<bool> dependents(bool lower, index_t row) const {
    std::vector<bool> all(n);
    all[row] = true;
    // One pass is enough because rows are visited in the order of the solve: whatever row i
    // depends on has been settled before it. The strict comparisons leave out the diagonal and the
    // other triangle.
    for (index_t k = 0; k < n; ++k) {
      const index_t i = lower ? k : n - 1 - k;
      for (index_t p = starts[i]; p < starts[i + 1]; ++p) {
        if (lower ? columns[p] < i : columns[p] > i) all[i] = all[i] || all[columns[p]];
      }
    }
    return all;
  }
};

template <class T> void check_solves(const large_matrix<T> &a, bool by_level) {
  const std::vector<T> x = rough_numbers<T>(a.n, 3);
  for (const bool lower : {true, false}) {
    for (const int32_t diag : {sparse_non_unit, sparse_unit}) {
      SCOPED_TRACE(testing::Message() << "order " << a.n << (lower ? " lower " : " upper ") << diag);
      const sparse_descr descr = {sparse_triangular, lower ? sparse_lower : sparse_upper, diag};
      // Taken before this descriptor is optimized. The handle is shared by all four rounds, so
      // later ones start with what earlier ones prepared.
      const std::vector<T> expected = a.solve(descr, x);
      a.optimize(descr);
      const sparse_solve_data &data = *a.handle->data->opt->solve;
      ASSERT_EQ((lower ? data.lower : data.upper).order != nullptr, by_level);
      zelk_core_set_threads(1);
      const std::vector<T> alone = a.solve(descr, x);
      double error = 0;
      for (index_t i = 0; i < a.n; ++i) error = std::max(error, distance(alone[i], expected[i]));
      // Prepared solves may round in another order, so they need only come close to the first
      // result. Between numbers of threads, however, every bit must agree.
      EXPECT_LT(error, 100 * std::numeric_limits<real_of<T>>::epsilon());
      for (int threads = 2; threads <= 8; ++threads) {
        zelk_core_set_threads(threads);
        ASSERT_TRUE(same_bits(a.solve(descr, x), alone)) << threads << " threads";
      }
      zelk_core_set_threads(0);

      // Far down, so that few rows depend on it.
      std::vector<T> infinite = x;
      const index_t row = lower ? a.n * 5 / 6 : a.n / 6;
      infinite[row] = number<T>(INFINITY);
      const std::vector<T> solution = a.solve(descr, infinite);
      const std::vector<bool> touched = a.dependents(lower, row);
      index_t wrong = 0;
      // Counts rows that are finite though they depend on the infinite one, and rows that aren't
      // finite though they don't.
      for (index_t i = 0; i < a.n; ++i) wrong += std::isfinite(size_of(solution[i])) == touched[i];
      EXPECT_EQ(wrong, 0);
    }
  }
}

} // namespace

TEST(sparse_solve, gives_the_same_with_any_help) {
  // Each half refers only to the other one, so either triangle has two levels of 5000 rows. Row 1
  // has column 5003, and row 5001 has column 7.
  const auto two_wide_levels = [](index_t i) -> std::vector<index_t> {
    return {i < 5000 ? 5000 + i * 3 % 5000 : i * 7 % 5000};
  };
  // Neighbours on a grid of 70 by 70. The tests of i % edge keep a row at the border from reaching
  // into the next line: row 70 has no column 69. Levels are diagonals of the grid, at most 70 rows
  // wide.
  const auto grid = [](index_t i) -> std::vector<index_t> {
    constexpr index_t edge = 70;
    return {i - edge, i % edge > 0 ? i - 1 : -1, i % edge < edge - 1 ? i + 1 : -1, i + edge};
  };
  const auto few = [](index_t i) -> std::vector<index_t> { return {i - 11, i - 3, i + 2, i + 9}; };
  for_each_type([&]<class T>(T) {
    check_solves<T>({10000, two_wide_levels}, true);
    check_solves<T>({4900, grid}, true);
    for (const index_t n : {8, 64, 100}) check_solves<T>({n, few}, false);
  });
}

} // namespace zelk::test::ZELK_WIDTH
