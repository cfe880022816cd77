// Row sort, dense update and scalars.
#include <gtest/gtest.h>
#include <pthread.h>

#include "spblas/arith/counts.h"
#include "tests/spblas/arith/rounding.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH::test {

// Runs the row sort, the dense update and the small scalar kernels for four element types and
// compares what they leave in memory with what is expected. The typed tests fetch their kernels
// from `zelk<T>`, a table that SERVICES fills once per type, and pass the arguments by pointer.
// Expected results come from `sorted`, from the scalar model `add`, or are written out by hand.
template <class T> struct service_kernels {
  void(*sort_rows) ZELK_SPBLAS_SORT_ROWS_ARGS(index_t, T);
  void(*update_dense) ZELK_SPBLAS_UPDATE_DENSE_ARGS(index_t, T);
  void(*one) ZELK_SPBLAS_SCALAR_ARGS(, T);
  void(*negate) ZELK_SPBLAS_SCALAR_ARGS(, T);
  void(*zero_check) ZELK_SPBLAS_ZERO_CHECK_ARGS(index_t, T);
  void(*zeros) ZELK_SPBLAS_ZEROS_ARGS(index_t, T);
};
template <class T> const service_kernels<T> zelk;
// The initialisers go by position, in the order of the fields. `one` and `negate` have the same
// type, so changing those two over would still compile.
#define SERVICES(letter, T)                                                                                            \
  template <> const service_kernels<T> zelk<T> = {ZELK_SPBLAS(letter##sortrow),   ZELK_SPBLAS(letter##matcopy),        \
                                                  ZELK_SPBLAS(letter##ones),      ZELK_SPBLAS(letter##neones),         \
                                                  ZELK_SPBLAS(letter##zerocheck), ZELK_SPBLAS(letter##zeros)};
SERVICES(s, float)
SERVICES(d, double)
SERVICES(c, zelk_complex_float)
SERVICES(z, zelk_complex_double)

template <class T> struct services : testing::Test {};
TYPED_TEST_SUITE(services, elements);

TYPED_TEST(services, sort_rows) {
  using T = TypeParam;
  for (int base : {0, 1}) {
    const auto a = draw<T>({.rows = 6, .columns = 200, .most = 90, .base = base, .has_diagonal = false}, 3);
    three_arrays<T> x(a);
    // Row numbers count from 1 and include the last, whatever the base of the arrays: 1 to 6 is
    // the whole matrix, 1 to 0 is no row.
    const index_t first = 1, last = 6, none = 0, second = 2;
    zelk<T>.sort_rows(&first, &none, x.pointers, x.indices, x.values);
    EXPECT_TRUE(same(x.matrix(6, 200, base), a));
    zelk<T>.sort_rows(&first, &last, x.pointers, x.indices, x.values);
    EXPECT_TRUE(same(x.matrix(6, 200, base), sorted(a)));
    if (base == 0) continue;
    three_arrays<T> y(a);
    zelk<T>.sort_rows(&second, &last, y.pointers, y.indices, y.values);
    EXPECT_TRUE(std::equal(a.indices.begin(), a.indices.begin() + a.pointers[1] - 1, y.indices.data()));
  }
}

// Equal columns change places in a fixed way.
TYPED_TEST(services, sort_rows_with_equal_columns) {
  using T = TypeParam;
  struct {
    std::vector<std::pair<int, int>> entries;
    std::vector<int> order; // of the values, which count from 1
  } cases[] = {{{{0, 4}, {0, 4}, {0, 4}, {0, 4}}, {3, 4, 1, 2}}, {{{0, 2}, {0, 2}, {0, 1}}, {3, 2, 1}}};
  for (const auto &c : cases) {
    auto a = with_entries<T>(1, 5, 1, c.entries);
    const auto old = a.values;
    const index_t first = 1;
    zelk<T>.sort_rows(&first, &first, a.pointers.data(), a.indices.data(), a.values.data());
    // The order 3, 2, 1 for columns 2, 2, 1 means that the third value comes first and the two of
    // column 2 have changed places: the sort isn't stable.
    for (size_t p = 0; p < c.order.size(); ++p) EXPECT_TRUE(same_bits(a.values[p], old[c.order[p] - 1])) << p;
  }
}

// A row whose middle entries are the greatest of what is left: each step takes off a single one. On a small stack.
TEST(services, sort_a_hard_row) {
  struct {
    std::vector<index_t> columns;
    std::vector<float> values;
  } row;
  const int64_t n = 20'000;
  // `position[k]` is the original place of the entry that now stands at k. For n = 4 the loop
  // writes 4, 3, 2, 1 to places 1, 3, 0, 2, so the row is 2, 4, 1, 3, and each middle entry is the
  // greatest of those left.
  std::vector<int64_t> position(n);
  for (int64_t p = 0; p < n; ++p) position[p] = p;
  row.columns.resize(n);
  for (int64_t left = n; left > 0; --left) { // the pivot of the first `left` entries goes to their end
    const int64_t middle = (left - 1) / 2;
    row.columns[position[middle]] = index_t(left);
    std::swap(position[middle], position[left - 1]);
  }
  row.values.assign(row.columns.begin(), row.columns.end());

  const auto sort = [](void *p) -> void * {
    auto *r = static_cast<decltype(row) *>(p);
    const index_t first = 1, pointers[] = {1, index_t(r->columns.size() + 1)};
    ZELK_SPBLAS(ssortrow)(&first, &first, pointers, r->columns.data(), r->values.data());
    return nullptr;
  };
  pthread_attr_t small;
  pthread_attr_init(&small);
  // 256 KiB for 20,000 steps is some 13 bytes a step, so a sort that went one call deeper with
  // each step would overflow this stack.
  pthread_attr_setstacksize(&small, 256 * 1024);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &small, sort, &row), 0);
  pthread_join(thread, nullptr);
  EXPECT_TRUE(std::is_sorted(row.columns.begin(), row.columns.end()));
  EXPECT_TRUE(std::equal(row.columns.begin(), row.columns.end(), row.values.begin()));
}

TEST(services, sum_counts) {
  constexpr index_t most = std::numeric_limits<index_t>::max();
  // Row i has its count at i + 1. The starts become 1, 1 + 2 = 3, 3 + 0 = 3 and 3 + (most - 3) =
  // most, which still fits, so 0 comes back.
  unaligned<index_t> counts[] = {-77, 2, 0, most - 3, 1, 0};
  EXPECT_EQ(sum_counts(3, counts), 0);
  for (auto [i, start] : {std::pair{0, index_t(1)}, {1, 3}, {2, 3}, {3, most}}) EXPECT_EQ(counts[i], start);
  // 3 + (most - 2) is one too many, in row 2, whose number is returned; the start before it is
  // already written.
  unaligned<index_t> too_many[] = {-77, 2, most - 2, 5};
  EXPECT_EQ(sum_counts(3, too_many), 2);
  EXPECT_EQ(too_many[1], 3);
}

TYPED_TEST(services, update_dense) {
  using T = TypeParam;
  const T alpha = rough_numbers<T>(1, 7)[0];
  for (index_t m : {0, 1, 3, 4, 5, 8, 11, 19}) {
    // Strides longer than the columns leave two spare elements in `a` and one in `b`. `want`
    // begins as a copy of `a`, so a write to the spare ones shows.
    const index_t n = 3, lda = m + 2, ldb = m + 1;
    guarded<T> a(rough_numbers<T>(2 * lda + m, 1), 1), b(rough_numbers<T>(2 * ldb + m, 2), 1);
    std::vector<T> want = a.values();
    const std::vector<T> y = b.values();
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        T &x = want[i + j * lda];
        const T sum = y[i + j * ldb];
        if constexpr (is_double_complex<T>) {
          // Rows after the last whole four, such as 8 to 10 of 11, round one product of each part
          // by itself. Both parts are computed before `x` is assigned, so the second still reads
          // the old `x.re`.
          if (i >= m / 4 * 4) {
            x = {std::fma(alpha.re, x.re, sum.re) - alpha.im * x.im,
                 std::fma(alpha.im, x.re, alpha.re * x.im) + sum.im};
            continue;
          }
        }
        x = add(rounds::fused, alpha, x, sum);
      }
    }
    zelk<T>.update_dense(&m, &n, a, &lda, b, &ldb, &alpha);
    EXPECT_TRUE(same_bits(a.values(), want)) << m;
  }
}

TYPED_TEST(services, scalars) {
  using T = TypeParam;
  using R = real_of<T>;
  const R infinity = std::numeric_limits<R>::infinity();
  T x = make<T>([] { return 7; });
  zelk<T>.one(&x);
  T want{};
  *reinterpret_cast<R *>(&want) = 1;
  EXPECT_TRUE(same_bits(x, want));
  zelk<T>.negate(&x);
  EXPECT_EQ(*reinterpret_cast<R *>(&x), -1);

  const auto differs = [](T x) {
    index_t result = -55;
    zelk<T>.zero_check(&x, &result);
    return result;
  };
  EXPECT_EQ(differs(T{}), 0);
  EXPECT_EQ(differs(nans<T>(1)[0]), 1);
  x = T{};
  zelk<T>.negate(&x);
  EXPECT_EQ(differs(x), 0);
  if constexpr (is_complex<T>) {
    // Complex negation is expected to act as a product, not as a flip of both signs: the real part
    // of zero stays +0.
    EXPECT_TRUE(same_bits(x, T{0, -R(0)}));
    EXPECT_EQ(differs({0, 1}), 1);
    x = {1, infinity}; // infinity times 0
    zelk<T>.negate(&x);
    EXPECT_TRUE(std::isnan(x.re));
    EXPECT_EQ(x.im, -infinity);
  } else {
    EXPECT_TRUE(same_bits(x, -T(0)));
  }

  guarded<T> many(nans<T>(5), 1);
  for (index_t n : {0, 4}) {
    zelk<T>.zeros(many, &n);
    std::vector<T> left = nans<T>(5);
    std::fill_n(left.begin(), n, T{});
    EXPECT_TRUE(same_bits(many.values(), left));
  }
}

} // namespace zelk::ZELK_WIDTH::test
