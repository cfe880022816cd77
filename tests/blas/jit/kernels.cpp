// Generated kernels: those that a caller keeps, and the cache. It can't be emptied, so the test that fills it comes
// last.
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>

#include "core/zelk_core_jit.h"
#include "rounding/products.h"
#include "tests/blas/gemm/gemm_tests.h"
#include "zelk_avx2/jit.h"

namespace zelk::test {

// Compares generated matrix-product kernels for four element types with a reference product. A
// caller can create a generator, fetch its kernel, run it on A, B and C and destroy it; or it
// makes a cached call with the usual arguments, and the kernel stays for later calls with the same
// parameters. jit_exports leads from an element type to its functions, and product holds one small
// problem and its expected results. The count of cached kernels belongs to the whole process, so
// several tests compare it with what they read at their start.
template <class T> struct jit_exports;
// kind is the number that a generator of this element type must carry. The test of layouts
// compares it with generator->kind, which shows a create function paired with the wrong type.
#define JIT_EXPORTS(T, letter, number)                                                                                 \
  template <> struct jit_exports<T> {                                                                                  \
    static constexpr auto create = zelk_blas_avx2_jit_create_x##letter##gemm;                                          \
    static constexpr auto create_by_letter = zelk_blas_avx2_zelk_jit_create_##letter##gemm;                            \
    static constexpr auto kernel = zelk_blas_avx2_zelk_jit_get_##letter##gemm_ptr;                                     \
    static constexpr auto cached = zelk_blas_avx2_zelk_##letter##gemm_jit;                                             \
    static constexpr int kind = number;                                                                                \
  };
JIT_EXPORTS(float, s, 201)
JIT_EXPORTS(double, d, 202)
JIT_EXPORTS(zelk_complex_float, c, 203)
JIT_EXPORTS(zelk_complex_double, z, 204)

template <class T> class jit : public testing::Test {};
TYPED_TEST_SUITE(jit, element_types);

// C of m by n, stored by columns.
template <class T> struct product {
  // One set of arrays serves each letter and layout: A takes at most 5 lines of 7 (35 of 49
  // numbers), B 4 of 6 (24 of 49) and C 5 of 8 (40 of 64). Tests that change the sizes have to
  // stay within that.
  int64_t m = 5, n = 3, k = 4, lda = 7, ldb = 6, ldc = 8;
  std::vector<T> a = whole_numbers<T>(49, 1), b = whole_numbers<T>(49, 2), c = whole_numbers<T>(64, 3);
  T alpha = number<T>(2, 1), beta = number<T>(-1, 2);

  std::vector<T> by_columns(char transa, char transb) const {
    return multiplied<T>(m, n, k, alpha, {a.data(), lda, transa}, {b.data(), ldb, transb}, beta, c, ldc);
  }
  // The transposed product of what then are transposed matrices.
  std::vector<T> by_rows(char transa, char transb) const {
    // Rows read as columns give the transposed matrix, and transposing op(A) op(B) reverses the
    // factors. So the operands change places, as do m and n, while each matrix keeps its letter.
    return multiplied<T>(n, m, k, alpha, {b.data(), ldb, transb}, {a.data(), lda, transa}, beta, c, ldc);
  }
};

TYPED_TEST(jit, kernels_for_every_layout_and_letter) {
  using T = TypeParam;
  using exports = jit_exports<T>;
  const product<T> x;
  const auto check = [&](zelk_jit_gemm_generator *generator, int status, const std::vector<T> &want,
                         std::string which) {
    // A failed ASSERT leaves only this lambda: the generator is then not touched, and the loops go
    // on with the next case.
    ASSERT_EQ(status, 0) << which;
    EXPECT_EQ(generator->kind, exports::kind);
    std::vector<T> c = x.c;
    // The record may be null because status 0 means that the kernel has code of its own.
    exports::kernel(generator)(nullptr, x.a.data(), x.b.data(), c.data());
    EXPECT_TRUE(same_numbers(c, want)) << which;
    EXPECT_EQ(zelk_blas_avx2_zelk_jit_destroy(generator), 0);
  };
  for (const char *letters : {"NN", "TN", "Nt", "Cc", "nC", "tT"}) {
    for (const char *layout : {"C", "R", "r"}) {
      zelk_jit_gemm_generator *generator;
      // Both letters point into one string, so only the first character of each argument may
      // count: "TN" is T for A, and N, one further, for B.
      const int status = exports::create(&generator, layout, letters, letters + 1, &x.m, &x.n, &x.k, &x.alpha, &x.lda,
                                         &x.ldb, &x.beta, &x.ldc);
      check(generator, status,
            *layout == 'C' ? x.by_columns(letters[0], letters[1]) : x.by_rows(letters[0], letters[1]),
            std::string(layout) + letters);
    }
  }
  // Here the first letter also chooses the layout: O, U and V mean N, T and C with matrices stored
  // by rows, while t is the ordinary transposition by columns.
  for (const auto &[letter, operation] : {std::pair{"O", 'N'}, {"U", 'T'}, {"V", 'C'}, {"t", 'T'}}) {
    zelk_jit_gemm_generator *generator;
    const int status =
        exports::create_by_letter(&generator, letter, "T", &x.m, &x.n, &x.k, &x.alpha, &x.lda, &x.ldb, &x.beta, &x.ldc);
    check(generator, status, *letter == 't' ? x.by_columns('T', 'T') : x.by_rows(operation, 'T'), letter);
  }
  // Starts as something other than null, to show that the refused call itself writes the null.
  // Lower-case o gives status 2, though O was accepted above.
  zelk_jit_gemm_generator *generator = reinterpret_cast<zelk_jit_gemm_generator *>(&generator);
  EXPECT_EQ(
      exports::create_by_letter(&generator, "o", "T", &x.m, &x.n, &x.k, &x.alpha, &x.lda, &x.ldb, &x.beta, &x.ldc), 2);
  EXPECT_EQ(generator, nullptr);
  EXPECT_EQ(exports::kernel(nullptr), nullptr);
}

// The system may refuse to execute what was written. Then the kernel needs its record, and the status says so.
TEST(jit_kernels, without_code_of_their_own) {
  constexpr int refuse_code = 65; // PR_SET_MDWE, for good: in a process of its own
  // Ends its process with 1 if the restriction can't be set, 2 if a result is wrong and 0 if all
  // is right.
  const auto create_refused = [] {
    if (prctl(refuse_code, 1, 0, 0, 0) != 0) std::exit(1);
    const product<double> x;
    zelk_jit_gemm_generator *generator;
    const int status = zelk_blas_avx2_jit_create_xdgemm(&generator, "C", "N", "T", &x.m, &x.n, &x.k, &x.alpha, &x.lda,
                                                        &x.ldb, &x.beta, &x.ldc);
    std::vector<double> c = x.c, d = x.c;
    if (generator) generator->kernel(generator, x.a.data(), x.b.data(), c.data());
    // The cached call must give the same numbers though it gets no code either, and the count
    // below must still be 0.
    zelk_blas_avx2_zelk_dgemm_jit("N", "T", &x.m, &x.n, &x.k, &x.alpha, x.a.data(), &x.lda, x.b.data(), &x.ldb, &x.beta,
                                  d.data(), &x.ldc);
    const bool right = status == 1 && same_numbers(c, x.by_columns('N', 'T')) && same_numbers(d, c);
    std::exit(right && zelk__blas_get_total_jits() == 0 && zelk_blas_avx2_zelk_jit_destroy(generator) == 0 ? 0 : 2);
  };
  // This style starts the test program anew for the child, so its cache is empty and a count of
  // exactly 0 can be asked for.
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  // The next code only queries the setting, so this process stays unrestricted. A negative answer
  // means that the system doesn't know it.
  if (prctl(refuse_code + 1, 0, 0, 0, 0) < 0) GTEST_SKIP() << "this system can't refuse it";
  EXPECT_EXIT(create_refused(), testing::ExitedWithCode(0), "");
}

// The system grants a process some 65,000 mappings, and threads need some of them.
static int64_t mappings() {
  std::ifstream maps("/proc/self/maps");
  // The system writes one line for each mapping.
  return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
}

TEST(jit_kernels, come_and_go_in_few_mappings) {
  constexpr int n = 2000, threads = 4;
  const int64_t before = mappings();
  std::vector<zelk_jit_gemm_generator *> kernels(n);
  // Gives each thread a block of its own: thread 1 has 500 to 999. n must be a multiple of
  // threads, or the last indices would be left out. Blocks start at even numbers, so step 2 visits
  // the even indices. Threads write different elements of kernels and need no lock, and the join
  // keeps one phase from running into the next.
  const auto on_each = [&](int step, const auto &work) {
    std::vector<std::thread> team;
    for (int t = 0; t < threads; ++t) {
      team.emplace_back([&, t] {
        for (int i = n / threads * t; i < n / threads * (t + 1); i += step) work(i);
      });
    }
    for (std::thread &thread : team) thread.join();
  };
  const auto create = [&](int i) {
    product<double> x;
    // With an alpha of its own, a kernel that was mixed up or overwritten shows in its product. x
    // ends with this call, so the kernel can't rely on these pointers later.
    x.alpha = i;
    ASSERT_EQ(zelk_blas_avx2_jit_create_xdgemm(&kernels[i], "C", "N", "T", &x.m, &x.n, &x.k, &x.alpha, &x.lda, &x.ldb,
                                               &x.beta, &x.ldc),
              0);
  };
  const auto destroy = [&](int i) { EXPECT_EQ(zelk_blas_avx2_zelk_jit_destroy(kernels[i]), 0); };
  on_each(1, create);
  on_each(2, destroy);
  // The 1,000 odd kernels are still alive, so fewer than 200 new mappings means that kernels share
  // them.
  EXPECT_LT(mappings(), before + n / 10);
  on_each(2, create); // in the pages that became free
  on_each(1, [&](int i) {
    product<double> x;
    x.alpha = i;
    std::vector<double> c = x.c;
    kernels[i]->kernel(nullptr, x.a.data(), x.b.data(), c.data());
    EXPECT_TRUE(same_numbers(c, x.by_columns('N', 'T'))) << i;
  });
  on_each(1, destroy);
  EXPECT_LT(mappings(), before + 50);
}

TEST(jit_kernels, serve_a_forked_child) {
  const auto create_one = [] {
    const product<double> x;
    zelk_jit_gemm_generator *generator;
    return zelk_blas_avx2_jit_create_xdgemm(&generator, "C", "N", "T", &x.m, &x.n, &x.k, &x.alpha, &x.lda, &x.ldb,
                                            &x.beta, &x.ldc) == 0 &&
           zelk_blas_avx2_zelk_jit_destroy(generator) == 0;
  };
  // fork copies only the calling thread. The busy one may hold a lock at that moment, and in the
  // child nobody would release it.
  std::atomic<bool> goes_on = true;
  std::thread busy([&] {
    while (goes_on) create_one();
  });
  int served = 0, status;
  for (int i = 0; i < 200; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A child that hangs is killed after a minute and counts as failed, so the parent doesn't
      // wait for good. _exit passes over the exit handlers and the buffers copied from the parent.
      alarm(60);
      _exit(create_one() ? 0 : 1);
    }
    served += child > 0 && waitpid(child, &status, 0) == child && status == 0;
    // After a good round i, served is i + 1. Anything less means that this child failed, and no
    // more are started.
    if (served <= i) break;
  }
  goes_on = false;
  busy.join();
  EXPECT_EQ(served, 200);
}

// ---- the cache ----

template <class T> static void check_cached(const product<T> &x, const char *letters = "NT") {
  std::vector<T> c = x.c;
  jit_exports<T>::cached(letters, letters + 1, &x.m, &x.n, &x.k, &x.alpha, x.a.data(), &x.lda, x.b.data(), &x.ldb,
                         &x.beta, c.data(), &x.ldc);
  EXPECT_TRUE(same_numbers(c, x.by_columns(letters[0], letters[1])))
      << letters << " " << x.m << " " << x.n << " " << x.k;
}

// What differs in anything but a letter's case has a kernel of its own.
TYPED_TEST(jit, cached_products) {
  using T = TypeParam;
  const int before = zelk__blas_get_total_jits();
  product<T> x;
  // nt finds the kernel made for NT, so four calls add three. C and T have separate kernels even
  // for real types, where their products are equal.
  for (const char *letters : {"NT", "nt", "TN", "CN"}) check_cached(x, letters);
  EXPECT_EQ(zelk__blas_get_total_jits(), before + 3);
  // From here alpha, ldc, the sizes and k change in turn, one new kernel each: 3 + 4 = 7.
  x.alpha = number<T>(1, 1);
  check_cached(x);
  x.ldc = 6;
  check_cached(x);
  std::swap(x.m, x.n);
  check_cached(x);
  x.k = 0;
  check_cached(x);
  EXPECT_EQ(zelk__blas_get_total_jits(), before + 7);

  x.k = 1; // without memory for an entry
  const int64_t live = zelk_core_live_blocks(), warnings = zelk_core_warnings();
  zelk_core_fail_allocation(0);
  // k = 1 is new, so no kept kernel fits. The product must be right all the same, with one more
  // warning, no block left behind and no kernel counted.
  check_cached(x);
  zelk_core_fail_allocation(-1);
  EXPECT_EQ(zelk_core_warnings(), warnings + 1);
  EXPECT_EQ(zelk_core_live_blocks(), live);
  EXPECT_EQ(zelk__blas_get_total_jits(), before + 7);
}

TEST(jit_cache, threads_share_a_new_kernel) {
  const int before = zelk__blas_get_total_jits();
  product<double> x;
  x.m = 2;
  std::vector<std::thread> threads;
  // All eight may miss the cache at once, yet only one kernel may be added.
  for (int i = 0; i < 8; ++i) threads.emplace_back([&] { check_cached(x); });
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(zelk__blas_get_total_jits(), before + 1);
}

TEST(jit_cache, finds_nans_again) {
  const int before = zelk__blas_get_total_jits();
  product<double> x;
  // A NaN is not equal to itself, so a search that compared alpha by value would miss each time
  // and add three kernels instead of one.
  x.alpha = std::numeric_limits<double>::quiet_NaN();
  for (int i = 0; i < 3; ++i)
    jit_exports<double>::cached("N", "N", &x.m, &x.n, &x.k, &x.alpha, x.a.data(), &x.lda, x.b.data(), &x.ldb, &x.beta,
                                x.c.data(), &x.ldc);
  EXPECT_EQ(zelk__blas_get_total_jits(), before + 1);
}

TEST(jit_cache, is_full_at_last) {
  product<float> x;
  // More values of alpha than the cache has room for. Once 4096 kernels are kept the count stands
  // still, but check_cached goes on asking for right products.
  for (int i = 0; i < 4100; ++i) {
    x.alpha = float(i + 10);
    check_cached(x);
  }
  EXPECT_EQ(zelk__blas_get_total_jits(), 4096);
}

} // namespace zelk::test
