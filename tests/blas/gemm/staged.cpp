// Products with a first operand that is packed once.
#include <atomic>
#include <thread>

#include "blas/gemm/traits.h"
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

template <class T> class staged : public testing::Test {};
TYPED_TEST_SUITE(staged, element_types);

template <class T> struct staged_of;
template <> struct staged_of<float> { static constexpr auto entry = zelk_blas_avx2_xsgemm_internal; };
template <> struct staged_of<double> { static constexpr auto entry = zelk_blas_avx2_xdgemm_internal; };
template <> struct staged_of<zelk_complex_float> { static constexpr auto entry = zelk_blas_avx2_xcgemm_internal; };
template <> struct staged_of<zelk_complex_double> { static constexpr auto entry = zelk_blas_avx2_xzgemm_internal; };

enum { create, pack, compute, release, destroy };

// One stage on rows [from, from + m) of the operand.
template <class T>
static int run(operands<T> &x, int32_t stage, void **handle, T alpha, T beta = {}, int64_t from = 0, int64_t m = -1) {
  if (m < 0) m = x.m;
  const T *a = x.a.data() + from * (x.a_plain() ? 1 : x.lda);
  return staged_of<T>::entry(&x.transa, &x.transb, &m, &x.n, &x.k, &alpha, a, &x.lda, x.b, &x.ldb, &beta,
                             x.c.data() + from, &x.ldc, &stage, handle);
}

// Blocks of rows, all letters changing between calls, and what isn't packed.
TYPED_TEST(staged, rows_and_letters) {
  using T = TypeParam;
  const int64_t mr = gemm_tile<T>::rows, m = 4 * mr + 5, live = zelk_core_live_blocks();
  const T alpha = number<T>(2, 1), beta = number<T>(3);
  void *handle = nullptr;
  operands<T> sizes("NN", m, 30, 300, wholes<T>());
  ASSERT_EQ(run(sizes, create, &handle, alpha), 0);
  for (const char *letters : {"NN", "TC", "cT", "nt"}) {
    operands<T> x(letters, m, 30, 300, wholes<T>());
    const std::vector<T> want = x.expected(alpha, beta), old = x.c.values();
    const struct {
      int64_t from, rows;
      bool packed;
    } blocks[] = {{0, m, true}, {mr, 2 * mr, true}, {2 * mr, 2 * mr + 5, true}, {0, 10, false}, {5, mr, false}};
    for (const bool is_packed : {false, true}) {
      if (is_packed) {
        EXPECT_EQ(run(x, pack, &handle, alpha), 0);
      }
      for (const auto &[from, rows, packed] : blocks) {
        std::copy(old.begin(), old.end(), x.c.data());
        EXPECT_EQ(run(x, compute, &handle, alpha, beta, from, rows), !(packed && is_packed)) << letters << from;
        std::vector<T> part = old;
        for (int64_t j = 0; j < x.n; ++j)
          for (int64_t i = from; i < from + rows; ++i) part[i + j * x.ldc] = want[i + j * x.ldc];
        EXPECT_TRUE(same_numbers(x.c.values(), part)) << letters << from;
      }
    }
    EXPECT_EQ(run(x, release, &handle, alpha), 0);
  }
  operands<T> larger("NN", 400, 5, 301, wholes<T>());
  EXPECT_EQ(run(larger, pack, &handle, alpha), 1);
  EXPECT_EQ(run(sizes, 7, &handle, alpha), 1);
  EXPECT_EQ(run(sizes, destroy, &handle, alpha), 0);
  EXPECT_EQ(run(sizes, pack, &handle, alpha), 1);
  for (const int64_t successes : {0, 1}) {
    zelk_core_fail_allocation(successes);
    EXPECT_EQ(run(sizes, create, &handle, alpha), 1);
    EXPECT_EQ(handle, nullptr);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Threads multiply with either of two operands while another one packs them in turn.
TEST(staged_threads, packing_waits) {
  const double alpha = 1;
  void *handle = nullptr;
  operands<double> first("NN", 40, 20, 50, wholes<double>()), second("TN", 40, 20, 50, wholes<double>());
  ASSERT_EQ(run(first, create, &handle, alpha), 0);
  std::atomic<int> wrong = 0, running = 3;
  std::vector<std::thread> threads;
  for (int t = 0; t < 3; ++t) {
    threads.emplace_back([&, t] {
      operands<double> &source = t % 2 ? second : first;
      const std::vector<double> want = source.expected(alpha, 0);
      guarded<double> c(source.c);
      const double beta = 0;
      const int32_t stage = compute;
      for (int i = 0; i < 300; ++i) {
        zelk_blas_avx2_xdgemm_internal(&source.transa, &source.transb, &source.m, &source.n, &source.k, &alpha,
                                       source.a, &source.lda, source.b, &source.ldb, &beta, c, &source.ldc, &stage,
                                       &handle);
        wrong += !same_numbers(c.values(), want);
      }
      --running;
    });
  }
  for (int i = 0; running > 0; ++i) run(i % 2 ? first : second, pack, &handle, alpha);
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  run(first, destroy, &handle, alpha);
}

// ---- teams ----

template <class T> struct team_of;
template <> struct team_of<float> { static constexpr auto entry = zelk_blas_avx2_xsgemm_internal_team; };
template <> struct team_of<double> { static constexpr auto entry = zelk_blas_avx2_xdgemm_internal_team; };
template <> struct team_of<zelk_complex_float> { static constexpr auto entry = zelk_blas_avx2_xcgemm_internal_team; };
template <> struct team_of<zelk_complex_double> { static constexpr auto entry = zelk_blas_avx2_xzgemm_internal_team; };

// Every thread of the group makes the call. Returns the sum of their answers.
template <class T>
static int run_team(operands<T> &x, int32_t stage, void **handle, int64_t slot, int64_t size, T alpha, T beta = {}) {
  const int64_t slots = 2, panels = 1, panel = 0;
  alignas(64) int64_t counters[16] = {};
  std::atomic<int> answers = 0;
  std::vector<std::thread> threads;
  for (int64_t rank = 0; rank < size; ++rank) {
    threads.emplace_back([&, rank] {
      answers += team_of<T>::entry(&x.transa, &x.transb, &x.m, &x.n, &x.k, &alpha, x.a, &x.lda, x.b, &x.ldb, &beta, x.c,
                                   &x.ldc, &stage, handle, &slot, &slots, &panel, &panels, &rank, &size, counters);
    });
  }
  for (std::thread &thread : threads) thread.join();
  return answers;
}

// More threads than strips, too; an operand that isn't packed; every allocation refused in turn.
TYPED_TEST(staged, teams) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1), beta = number<T>(3);
  const int64_t live = zelk_core_live_blocks();
  for (const int64_t size : {1, 3, 8}) {
    void *handle = nullptr;
    operands<T> x("TN", 3 * gemm_tile<T>::rows + 5, 500, 60, wholes<T>()), y("NC", 20, 9, 60, wholes<T>());
    const std::vector<T> want_x = x.expected(alpha, beta), want_y = y.expected(alpha, beta);
    EXPECT_EQ(run_team(x, create, &handle, 0, size, alpha), 0);
    EXPECT_EQ(run_team(x, pack, &handle, 0, size, alpha), 0);
    EXPECT_EQ(run_team(y, create, &handle, 1, size, alpha), 0);
    EXPECT_EQ(run_team(x, compute, &handle, 0, size, alpha, beta), 0);
    EXPECT_EQ(run_team(y, compute, &handle, 1, size, alpha, beta), size);
    EXPECT_TRUE(same_numbers(x.c.values(), want_x)) << size;
    EXPECT_TRUE(same_numbers(y.c.values(), want_y)) << size;
    EXPECT_EQ(run_team(x, release, &handle, 0, size, alpha), 0);
    EXPECT_EQ(run_team(x, destroy, &handle, 0, size, alpha), 0);
    EXPECT_EQ(run_team(x, pack, &handle, 0, size, alpha), size);
  }
  for (const int64_t successes : {0, 1, 2, 3}) {
    void *handle = nullptr;
    operands<T> x("NN", 20, 9, 60, wholes<T>());
    zelk_core_fail_allocation(successes);
    EXPECT_EQ(run_team(x, create, &handle, 0, 1, alpha), 1);
    EXPECT_EQ(handle, nullptr);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

} // namespace zelk::test
