// Sparse sums: merged rows to the last bit, in all requests.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/spblas/arith/rounding.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH::test {

// Checks the kernels for A + beta * B, and for the same with B transposed, against a merge written
// out in `sum`. `expect_sum` draws the operands, computes the expected matrix from sorted copies,
// then calls the kernel with each request: 1 counts the entries of the rows, 2 fills in columns
// and values, 0 does both within a given capacity. It goes on with an output one entry short and,
// for the transposed sum, with allocations that fail one after another.
template <class T> struct sum_kernels {
  void(*add) ZELK_SPBLAS_ADD_ARGS(index_t, T);
  void(*transposed) ZELK_SPBLAS_ADD_TRANSPOSED_ARGS(index_t, T);
};
template <class T> const sum_kernels<T> zelk;
#define SUMS(letter, T)                                                                                                \
  template <> const sum_kernels<T> zelk<T> = {ZELK_SPBLAS(letter##mcsradd_notr), ZELK_SPBLAS(letter##mcsradd_tr)};
SUMS(s, float)
SUMS(d, double)
SUMS(c, zelk_complex_float)
SUMS(z, zelk_complex_double)

template <class T> struct sums : testing::Test {};
TYPED_TEST_SUITE(sums, elements);

// beta * b in one of two orders of the factors: complex products round by them.
template <class T> T scaled(bool beta_first, T beta, T b) {
  return beta_first ? half_fused_product(beta, b) : half_fused_product(b, beta);
}

template <class T> T joined(bool beta_first, T a, T beta, T b) {
  if constexpr (is_double_complex<T>)
    return {std::fma(beta.re, b.re, a.re) - beta.im * b.im, std::fma(beta.im, b.re, beta.re * b.im) + a.im};
  else
    return beta_first ? add(rounds::fused, beta, b, a) : add(rounds::fused, b, beta, a);
}

// A + beta * B, both sorted.
template <class T> sparse_matrix<T> sum(const sparse_matrix<T> &a, T beta, const sparse_matrix<T> &b, bool beta_first) {
  sparse_matrix<T> c{a.rows, a.columns, 1, {}, {}, {1}};
  for (int64_t i = 0; i < a.rows; ++i) {
    int64_t p = a.pointers[i] - 1, q = b.pointers[i] - 1;
    const int64_t p_end = a.pointers[i + 1] - 1, q_end = b.pointers[i + 1] - 1;
    int64_t rest = -1; // where the rest of B's row began, when A's had ended
    while (p < p_end || q < q_end) {
      if (p == p_end && rest < 0) rest = q;
      // Equal columns set both flags, so both sides advance together and give one entry. An ended
      // row is tested for first, before its index would be read.
      const bool takes_a = q == q_end || (p < p_end && a.indices[p] <= b.indices[q]);
      const bool takes_b = p == p_end || (q < q_end && b.indices[q] <= a.indices[p]);
      c.indices.push_back(takes_a ? a.indices[p] : b.indices[q]);
      if (takes_a && takes_b) {
        c.values.push_back(joined(beta_first, a.values[p], beta, b.values[q]));
      } else if (takes_a) {
        c.values.push_back(a.values[p]);
      } else {
        // If A's row ends with 7 entries of B left, the first 4 have beta as the first factor and
        // the last 3 have it as the second.
        const bool in_fours = q < rest + (q_end - rest) / 4 * 4; // double complex takes the rest in fours
        c.values.push_back(scaled(rest >= 0 && is_double_complex<T> ? in_fours : beta_first, beta, b.values[q]));
      }
      p += takes_a, q += takes_b;
    }
    c.pointers.push_back(c.values.size() + 1);
  }
  return c;
}

template <class T> void expect_sum(bool turned, index_t conj, index_t bs, index_t sort) {
  SCOPED_TRACE(testing::Message() << "transposed " << turned << " conj " << conj << " bs " << bs << " sort " << sort);
  const index_t m = 8, n = 21;
  const T beta = rough_numbers<T>(1, 99)[0];
  const auto draw_one = [&](int64_t rows, int64_t columns, bool ascending, uint64_t seed) {
    return draw<T>(
        {.rows = rows, .columns = columns, .most = 12, .base = 1, .sorted = ascending, .has_diagonal = false}, seed,
        true);
  };
  // Bit 0 asks the kernel to sort A, bit 1 to sort B. A, and B unless it is transposed, is drawn
  // unsorted just when its bit is set.
  const bool sorts_a = sort & 1, sorts_b = sort & 2;
  const auto a = draw_one(m, n, !sorts_a, 1);
  // The transposed sum needs no order in B.
  const auto b = turned ? draw_one(n, m, sort == 0, 2) : draw_one(m, n, !sorts_b, 2);
  const bool conjugates = turned && conj && is_double_complex<T>;
  const bool beta_first = !turned || (wide_index && !is_double_complex<T>);
  const auto want = sum(sorted(a), beta, turned ? transposed(b, conjugates) : sorted(b), beta_first);
  const index_t count = want.values.size(), tight = count - 1;

  three_arrays<T> x(a), y(b), c(count, m), d(count, m), short_of_one(tight, m);
  const auto run_on = [&](three_arrays<T> &x, three_arrays<T> &y, three_arrays<T> &to, index_t request,
                          const index_t *nzmax) {
    const index_t first = 5, last = first + m - 1; // arrays begin at the first row, whatever its number
    index_t info = -55;
    if (turned)
      zelk<T>.transposed(&conj, &m, &n, &request, &sort, x.values, x.indices, x.pointers, &beta, y.values, y.indices,
                         y.pointers, to.values, to.indices, to.pointers, nzmax, &bs, &info);
    else
      zelk<T>.add(&first, &last, &request, &sort, x.values, x.indices, x.pointers, &beta, y.values, y.indices,
                  y.pointers, to.values, to.indices, to.pointers, nzmax, &info);
    return info;
  };
  const auto run = [&](auto &to, index_t request, const index_t *nzmax) { return run_on(x, y, to, request, nzmax); };

  EXPECT_EQ(run(c, 3, nullptr), 0); // no such request
  EXPECT_EQ(c.start(0), -77);
  EXPECT_TRUE(same(x.matrix(m, n, 1), a));

  EXPECT_EQ(run(d, 1, nullptr), 0);
  EXPECT_TRUE(same(x.matrix(m, n, 1), sorted(a))); // sorted, or left in order
  EXPECT_EQ(d.start(0), -77);
  // Request 1 writes the count of row i to start i + 1 and leaves start 0 alone. The caller sets
  // that to 1 and sums up: counts 2, 0, 3 become starts 1, 3, 3, 6, which request 2 then works
  // from.
  d.start(0) = 1;
  for (int64_t i = 0; i < m; ++i) d.start(i + 1) = d.start(i + 1) + d.start(i);
  EXPECT_EQ(run(d, 2, nullptr), 0);
  EXPECT_TRUE(same(d.matrix(m, n, 1), want));

  EXPECT_EQ(run(c, 0, &count), 0);
  EXPECT_TRUE(same(c.matrix(m, n, 1), want));
  // Finds the last row with entries, counted from 1: starts 1, 4, 6, 6 give 2, since row 3 is
  // empty. One place too few must fail there: info names that row, its start is written, the next
  // one isn't.
  int64_t last = m;
  while (want.pointers[last - 1] == want.pointers[m]) --last;
  EXPECT_EQ(run(short_of_one, 0, &tight), last);
  EXPECT_EQ(short_of_one.start(last - 1), want.pointers[last - 1]);
  EXPECT_EQ(short_of_one.start(last), -77);

  if (!turned) return;
  int64_t refusals = 0;
  // Each round refuses a later allocation, until none is refused and info is 0. Fresh copies in
  // every round show whether a refused call has changed its operands or its output.
  for (index_t info = -1; info != 0; ++refusals) {
    three_arrays<T> left(a), right(b), to(count, m);
    zelk_core_fail_allocation(refusals);
    info = run_on(left, right, to, 0, &count);
    if (info) {
      EXPECT_EQ(info, -1);
      EXPECT_TRUE(left == three_arrays<T>(a) && right == three_arrays<T>(b) && to == three_arrays<T>(count, m));
    }
    EXPECT_EQ(zelk_core_live_blocks(), 0);
  }
  zelk_core_fail_allocation(-1);
  // The round that succeeds is counted too, so more than 2 means that at least two calls were
  // refused.
  EXPECT_GT(refusals, 2);
}

TYPED_TEST(sums, in_all_requests) {
  for (index_t sort : {0, 1, 2, 3}) {
    expect_sum<TypeParam>(false, 0, 0, sort);
    // `bs` 1 and 3 run with `conj` set, 8 and 30 without; 30 is more than either dimension.
    for (index_t bs : {1, 3, 8, 30}) expect_sum<TypeParam>(true, bs % 2, bs, sort);
  }
}

// Columns that B's rows repeat: as many entries in one row of the transpose as there are.
TYPED_TEST(sums, transposed_with_repeated_columns) {
  using T = TypeParam;
  // B has five entries, all in its second column, and A has none. Row 2 of the sum gets all 5
  // though it is only 2 wide: equal columns aren't merged, and the starts are 1, 1, 6.
  auto a = with_entries<T>(2, 2, 1, {}), b = with_entries<T>(2, 2, 1, {{0, 1}, {0, 1}, {1, 1}, {1, 1}, {1, 1}});
  three_arrays<T> c(5, 2);
  const index_t conj = 0, m = 2, request = 0, sort = 0, count = 5, bs = 1;
  const T one = make<T>([] { return 1; });
  index_t info = -55;
  zelk<T>.transposed(&conj, &m, &m, &request, &sort, a.values.data(), a.indices.data(), a.pointers.data(), &one,
                     b.values.data(), b.indices.data(), b.pointers.data(), c.values, c.indices, c.pointers, &count, &bs,
                     &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(c.pointers.values(), (std::vector<index_t>{1, 1, 6}));
  EXPECT_EQ(c.indices.values(), (std::vector<index_t>{1, 1, 2, 2, 2}));
}

} // namespace zelk::ZELK_WIDTH::test
