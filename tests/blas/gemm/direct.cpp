// The driver of products without packing: which blocks its kernels get, and that they make up the product.
#include "blas/gemm/direct.h"

#include <cmath>
#include <numeric>

#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

namespace {
enum kind { stores, adds, scales };
struct block {
  int64_t m, n, k;
  kind how;
  bool operator==(const block &) const = default;
};
std::vector<block> seen;
} // namespace

template <class R, bool a_transposed, bool b_transposed, kind how>
static void plain_kernel(int64_t m, int64_t n, int64_t k, const R *alpha, const R *a, int64_t lda, const R *b,
                         int64_t ldb, const R *beta, R *c, int64_t ldc) {
  seen.push_back({m, n, k, how});
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      R sum = 0;
      for (int64_t p = 0; p < k; ++p)
        sum += a[a_transposed ? p + i * lda : i + p * lda] * b[b_transposed ? j + p * ldb : p + j * ldb];
      R &to = c[i + j * ldc];
      to = *alpha * sum + (how == stores ? 0 : how == adds ? to : *beta * to);
    }
  }
}
template <class R, bool a, bool b> constexpr gemm_direct_kernels<R> plain_kernels = {
    plain_kernel<R, a, b, stores>, plain_kernel<R, a, b, adds>, plain_kernel<R, a, b, scales>};

template <class R> static void run(operands<R> &x, R alpha, R beta) {
  const gemm_direct_kernels<R> kernels[2][2] = {{plain_kernels<R, false, false>, plain_kernels<R, false, true>},
                                                {plain_kernels<R, true, false>, plain_kernels<R, true, true>}};
  seen.clear();
  gemm_direct<R>(
      gemm_problem_for<R>(&x.transa, &x.transb, alpha, beta), gemm_operand(x.transa, x.m, x.k, x.a.data(), x.lda),
      gemm_operand(x.transb, x.k, x.n, x.b.data(), x.ldb), gemm_operand('N', x.m, x.n, x.c.data(), x.ldc), kernels);
}

template <class R> class direct : public testing::Test {};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(direct, real_types);

TYPED_TEST(direct, blocks) {
  using R = TypeParam;
  using sizes = std::vector<int64_t>;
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
      run<R>(x, 2, beta);
      EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << x.m << " " << x.n << " " << x.k;
      std::vector<block> blocks;
      kind how = beta == 0 ? stores : beta == 1 ? adds : scales;
      for (int64_t k : depths) {
        for (int64_t m : rows) {
          for (int64_t n : cols) blocks.push_back({m, n, k, how});
        }
        how = adds;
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
      std::fill_n(x.a.data(), x.a.size(), R(NAN));
      if (beta == 0) std::fill_n(x.c.data(), x.c.size(), R(NAN));
      const std::vector<R> old = x.c.values();
      run<R>(x, k ? 0 : 2, beta);
      for (int64_t j = 0; j < x.n; ++j) {
        for (int64_t i = 0; i < x.m; ++i) EXPECT_EQ(x.c[i + j * x.ldc], beta == 0 ? 0 : beta * old[i + j * x.ldc]);
      }
      EXPECT_TRUE(seen.empty());
    }
  }
  for (const int64_t n : {10, 11}) {
    operands<R> x("TN", 3, n, 300, wholes<R>());
    const std::vector<R> want = x.expected(2, 3);
    run<R>(x, 2, 3);
    EXPECT_TRUE(same_numbers(x.c.values(), want));
    EXPECT_EQ(seen.empty(), (std::is_same_v<R, float> && n == 10));
  }
}

} // namespace zelk::test
