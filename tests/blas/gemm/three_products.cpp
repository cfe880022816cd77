// Complex products by three real ones, and copies of operands that are kept.
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

template <class T> static void check_three_products(void(*gemm3m) ZELK_GEMM_ARGS(T), const char *name) {
  const struct {
    const char *letters;
    int64_t m, n, k;
    T alpha, beta;
    bool refused;
  } cases[] = {{"NN", 9, 9, 9, {1, 0}, {0, 0}, false},       {"tC", 1005, 10, 130, {2, 1}, {1, 2}, false},
               {"Cn", 21, 1003, 300, {0, 1}, {1, 0}, false}, {"NT", 8, 20, 20, {1, 1}, {0, 0}, false},
               {"NN", 20, 20, 0, {1, 1}, {2, 0}, false},     {"NN", 20, 20, 20, {0, 0}, {0, 0}, false},
               {"TT", 30, 20, 40, {1, 2}, {2, 1}, true}};
  for (const auto &[letters, m, n, k, alpha, beta, refused] : cases) {
    operands<T> x(letters, m, n, k, wholes<T>());
    const std::vector<T> want = x.expected(alpha, beta);
    if (same_bits(beta, T{}) && m != 8) { // C isn't read
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i) x.c[i + j * x.ldc] = nans<T>(1)[0];
    }
    const int64_t live = zelk_core_live_blocks();
    if (refused) zelk_core_fail_allocation(0); // its own, not those of the plain product
    gemm3m(letters, letters + 1, &m, &n, &k, &alpha, x.a, &x.lda, x.b, &x.ldb, &beta, x.c, &x.ldc);
    EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << m << " " << k;
    EXPECT_EQ(zelk_core_live_blocks(), live);
    if (refused) {
      EXPECT_NE(std::string(zelk_core_last_warning()).find(name), std::string::npos);
    }
  }
  // Nothing is added and nothing scaled: infinities stay.
  const int64_t m = 10, none = 0;
  const T one = {1, 0};
  std::vector<T> c(m * m, number<T>(HUGE_VAL));
  const std::vector<T> old = c;
  gemm3m("N", "N", &m, &m, &none, &one, nullptr, &m, nullptr, &m, &one, c.data(), &m);
  EXPECT_TRUE(same_bits(c, old));
}
TEST(three_products, whole_numbers) {
  check_three_products<zelk_complex_float>(zelk_blas_avx2_xcgemm3m, "CGEMM3M");
  check_three_products<zelk_complex_double>(zelk_blas_avx2_xzgemm3m, "ZGEMM3M");
}

template <class T> static void check_copies(void (*pack)(ZELK_GEMM_PACK_PARAMETERS(T))) {
  const int64_t m = 17, n = 7, k = 5;
  const T alpha = 3;
  for (const char *call : {"AN", "at", "Bn", "bC"}) {
    const bool is_a = (call[0] & ~0x20) == 'A', plain = (call[1] & ~0x20) == 'N';
    const int64_t rows = is_a ? m : k, cols = is_a ? k : n, ld = (plain ? rows : cols) + 2, to = rows + 1;
    const guarded<T> source(rough_numbers<T>(ld * ((plain ? cols : rows) - 1) + ld - 2));
    guarded<T> copy(rough_numbers<T>(to * (cols - 1) + rows, 5));
    std::vector<T> want = copy.values();
    for (int64_t j = 0; j < cols; ++j)
      for (int64_t i = 0; i < rows; ++i) want[i + j * to] = alpha * source[plain ? i + j * ld : j + i * ld];
    pack(call, call + 1, &m, &n, &k, &alpha, source, &ld, copy, &to);
    EXPECT_TRUE(same_bits(copy.values(), want)) << call;
  }
}
TEST(three_products, kept_copies) {
  check_copies<float>(zelk_blas_avx2_xsgemm_pack);
  check_copies<double>(zelk_blas_avx2_xdgemm_pack);
}

} // namespace zelk::test
