// The driver of products without packing: which blocks its kernels get, and that they make up the product.
#include "blas/gemm/direct.h"

#include <cmath>
#include <numeric>

#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

namespace {
struct block {
  int64_t m, n, k;
  direct_update how;
  bool operator==(const block &) const = default;
};
// Kernels are passed as plain function pointers, which can't carry state, so the record is shared
// by the file. A test has to clear it before each run, or blocks of the last run would be counted
// too.
std::vector<block> seen;
} // namespace

template <class R> static void recording_kernel(const direct_product<R> &x) {
  seen.push_back({x.m, x.n, x.k, x.update});
  gemm_direct_kernel(x);
}

template <class R>
static void run(operands<R> &x, R alpha, R beta, void (*kernel)(const direct_product<R> &) = gemm_direct_kernel<R>) {
  gemm_direct<R>({x.m, x.n, x.k, alpha, beta, x.a, x.lda, !x.a_plain(), x.b, x.ldb, !x.b_plain(), x.c, x.ldc}, kernel);
}

template <class R> class direct : public testing::Test {};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(direct, real_types);

TYPED_TEST(direct, blocks) {
  using R = TypeParam;
  using sizes = std::vector<int64_t>;
  // Each list holds the expected pieces of one dimension, and their sum is the size passed in. So
  // {4032, 4968} by {2} by {2} is a product of 9000 by 2 by 2 that must reach the kernel as two
  // blocks.
  const struct {
    const char *letters;
    sizes m, n, k;
  } cases[] = {
      {"NN", {6048}, {72}, {1}},
      {"NN", {4032, 4968}, {2}, {2}},
      {"nt", {3025, 3024}, {2}, {96}},
      {"NN", {2}, {48, 48, 42, 42}, {256, 172, 172}},
      {"NC", {3}, {37, 36}, {49, 48}},
      {"TN", {4}, {144}, std::is_same_v<R, double> ? sizes{192, 104, 104} : sizes{200, 200}},
      {"CT", {3}, {96, 96}, {96, 96}},
  };
  for (const auto &[letters, rows, cols, depths] : cases) {
    const auto total = [](const sizes &x) { return std::accumulate(x.begin(), x.end(), int64_t(0)); };
    for (const R beta : {0, 1, 3}) {
      operands<R> x(letters, total(rows), total(cols), total(depths), wholes<R>());
      const std::vector<R> want = x.expected(2, beta);
      seen.clear();
      run<R>(x, 2, beta, recording_kernel);
      EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << x.m << " " << x.n << " " << x.k;
      std::vector<block> blocks;
      // Beta may act on an element of C just once, so it belongs to the first piece of depth, and
      // later depths add. With 600 terms cut into 256, 172 and 172, and 180 columns into four, a
      // beta of 3 gives four scaling blocks, then eight adding ones.
      direct_update how = beta == 0 ? direct_update::stores : beta == 1 ? direct_update::adds : direct_update::scales;
      for (int64_t k : depths) {
        for (int64_t m : rows) {
          for (int64_t n : cols) blocks.push_back({m, n, k, how});
        }
        how = direct_update::adds;
      }
      EXPECT_EQ(seen, blocks) << letters << " " << x.m << " " << x.n << " " << x.k;
    }
  }
}

// Without products only beta is applied; singles leave a few dot products to the small-size routine.
TYPED_TEST(direct, no_kernel) {
  using R = TypeParam;
  for (const R beta : {0, 1, 3}) {
    for (const int64_t k : {0, 5}) {
      operands<R> x("NN", 7, 5, k, wholes<R>());
      // NaN in A would reach the result if anything multiplied by it, even with an alpha of 0. NaN
      // in C does the same for a beta of 0, which must store zeros without reading.
      std::fill_n(x.a.data(), x.a.size(), R(NAN));
      if (beta == 0) std::fill_n(x.c.data(), x.c.size(), R(NAN));
      const std::vector<R> old = x.c.values();
      seen.clear();
      // The product vanishes in two ways: k = 0 with an alpha of 2, and k = 5 with an alpha of 0.
      run<R>(x, k ? 0 : 2, beta, recording_kernel);
      for (int64_t j = 0; j < x.n; ++j) {
        for (int64_t i = 0; i < x.m; ++i) EXPECT_EQ(x.c[i + j * x.ldc], beta == 0 ? 0 : beta * old[i + j * x.ldc]);
      }
      EXPECT_TRUE(seen.empty());
    }
  }
  for (const int64_t n : {10, 11}) {
    operands<R> x("TN", 3, n, 300, wholes<R>());
    const std::vector<R> want = x.expected(2, 3);
    seen.clear();
    run<R>(x, 2, 3, recording_kernel);
    EXPECT_TRUE(same_numbers(x.c.values(), want));
    EXPECT_EQ(seen.empty(), (std::is_same_v<R, float> && n == 10));
  }
}

// The contract of one block, element by element.
template <class R> static void modelled_kernel(const direct_product<R> &x) {
  const int64_t w = 32 / sizeof(R), rest = x.m % (2 * w);
  for (int64_t j = 0; j < x.n; ++j) {
    for (int64_t i = 0; i < x.m; ++i) {
      // Rows go in pairs of registers, and a rest of more than one register still fills a pair.
      // With doubles w is 4: of 13 rows the rest is 5 and all 13 are high, of 11 rows the last 3
      // aren't.
      const bool high = i < (rest > w ? x.m : x.m - rest);
      const int64_t width = j < x.n - x.n % 6 ? 6 : x.n % 6;
      const bool single = high && width > 3, rounds = width < 3;
      const auto add = [&](R &sum, int64_t p) {
        const R a = load<R>(x.a + (x.a_transposed ? p + i * x.lda : i + p * x.lda));
        const R b = load<R>(x.b + (x.b_transposed ? j + p * x.ldb : p + j * x.ldb));
        sum = rounds ? sum + a * b : std::fma(a, b, sum);
      };
      // Outside the single chain, even and odd terms have a sum each, and a last unpaired term
      // goes onto the joined sum. For k = 7 that is terms 0, 2, 4 and 1, 3, 5, then 6. The
      // rounding depends on this order.
      R sum = 0, odd = 0;
      const int64_t pairs = single ? x.k : x.k / 2 * 2;
      for (int64_t p = 0; p < pairs; ++p) add(single || p % 2 == 0 ? sum : odd, p);
      sum += odd;
      if (pairs < x.k) add(sum, pairs);
      const R product = x.alpha * sum, old = load<R>(x.c + i + j * x.ldc);
      store(x.c + i + j * x.ldc, x.update == direct_update::stores ? product
                                 : x.update == direct_update::adds ? old + product
                                 : rounds                          ? product + old * x.beta
                                                                   : std::fma(old, x.beta, product));
    }
  }
}

// NaN in the rows behind a matrix that its leading dimension leaves.
template <class T> static void poison_gaps(guarded<T> &x, int64_t rows, int64_t ld) {
  for (int64_t i = 0; i < int64_t(x.size()); ++i) {
    if (i % ld >= rows) store(x + i, T(NAN));
  }
}

TYPED_TEST(direct, bits) {
  using R = TypeParam;
  for (const char *letters : {"NN", "NT", "TN", "TT"}) {
    for (int64_t m = 1; m <= 33; ++m) {
      for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 13, 74}) {
        for (const int64_t k : {1, 2, 7, 17, 300}) {
          if ((n == 74 || k == 300) && m % 4 != n % 4) continue;
          const R beta = (m + n + k) % 3 == 0 ? 0 : (m + n + k) % 3 == 1 ? 1 : 0.7;
          operands<R> x(letters, m, n, k, roughs<R>(), m % 2);
          poison_gaps(x.a, x.a_plain() ? m : k, x.lda);
          poison_gaps(x.b, x.b_plain() ? k : n, x.ldb);
          operands<R> want = x;
          run<R>(x, R(1.3), beta);
          run<R>(want, R(1.3), beta, modelled_kernel<R>);
          ASSERT_TRUE(same_bits(x.c.values(), want.c.values())) << letters << " " << m << " " << n << " " << k;
        }
      }
    }
  }
}

// Results worked out by hand that tell the kinds of sums apart. Three registers of rows: the last one stands alone.
TYPED_TEST(direct, kinds_of_sums) {
  using R = TypeParam;
  const R e = std::numeric_limits<R>::epsilon();
  const int64_t w = 32 / sizeof(R);
  struct expected {
    R fused, rounded, chained; // in groups of three columns and more, in others, and in one sum
  };
  // First case: (1 + e)² is 1 + 2e + e², and a fused step keeps the e², while a rounded one
  // cancels to 0. Second: a single chain loses each e/2 to the 1 it is added to, while two sums
  // collect e/2 + e/2 = e apart and reach 1 + e. Third: (1 + e)(1 - e) = 1 - e² rounds to 1 unless
  // it is fused.
  const struct {
    std::vector<R> a, b; // the same in every row and column
    R beta, c;
    expected want;
  } cases[] = {
      {{-(1 + 2 * e)}, {1}, 1 + e, 1 + e, {e * e, 0, e * e}},
      {{1, e / 2, e / 2, e / 2}, {1, 1, 1, 1}, 0, 0, {1 + e, 1 + e, 1}},
      {{-1, 0, 1 + e}, {1, 1, 1 - e}, 1, 0, {-e * e, 0, -e * e}},
  };
  for (const auto &[a, b, beta, c, want] : cases) {
    // Behind a group of six columns, 7 to 10 leave groups of 1 to 4, which lie on both sides of
    // the limits at width 3.
    for (const int64_t n : {7, 8, 9, 10}) {
      operands<R> x("TN", 3 * w, n, a.size(), wholes<R>());
      for (int64_t i = 0; i < x.m; ++i) std::copy(a.begin(), a.end(), x.a + i * x.lda);
      for (int64_t j = 0; j < n; ++j) std::copy(b.begin(), b.end(), x.b + j * x.ldb);
      std::fill_n(x.c.data(), x.c.size(), c);
      run<R>(x, 1, beta);
      for (int64_t j = 0; j < n; ++j) {
        const int64_t width = j < 6 ? 6 : n - 6;
        for (int64_t i = 0; i < x.m; ++i)
          EXPECT_EQ(x.c[i + j * x.ldc], width < 3 ? want.rounded : width > 3 && i < 2 * w ? want.chained : want.fused);
      }
    }
  }
}

} // namespace zelk::test
