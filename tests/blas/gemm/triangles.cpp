// Updates of one triangle, and products with operands of which one triangle is stored: the bits of the plain product.
#include "tests/blas/gemm/level3.h"

namespace zelk::test {

template <class T> class triangles : public testing::Test {};
TYPED_TEST_SUITE(triangles, element_types);

template <class T> static T nan_of() { return nans<T>(1)[0]; }

// The plain product through the same table.
template <class T> static void multiply_plainly(T alpha, T beta, call_letters letters, zelk_gemm_matrix a,
                                                zelk_gemm_matrix b, zelk_gemm_matrix c) {
  table_call<T>(zelk_gemm_gemm, {0, 0, 0, letters.transa, letters.transb}, alpha, beta, a, b, c).run();
}

TYPED_TEST(triangles, updates) {
  using T = TypeParam;
  const int64_t k = 300;
  const struct {
    zelk_gemm_type type;
    const char *letters;
  } cases[] = {{zelk_gemm_gemmt, "TN"}, {zelk_gemm_syrk, "NT"}, {zelk_gemm_herk, "NC"}, {zelk_gemm_her2k, "CN"}};
  for (const auto &[type, letters] : cases) {
    const bool hermitian = type == zelk_gemm_herk || type == zelk_gemm_her2k;
    if (hermitian && !is_complex<T>) continue;
    for (const int64_t n : {1, 61, 215}) {
      for (const T &beta : {number<T>(0), number<T>(1), number<T>(-0.3, hermitian ? 0 : 0.7)}) {
        for (const char uplo : {'U', 'L'}) {
          for (const bool reproducible : {false, true}) {
            operands<T> x(letters, n, n, k, roughs<T>());
            const auto in_triangle = [&](int64_t i, int64_t j) { return uplo == 'U' ? i <= j : i >= j; };
            guarded<T> whole(x.c);
            for (int64_t j = 0; j < n; ++j) {
              for (int64_t i = 0; i < n; ++i) {
                if (!in_triangle(i, j) || same_numbers<T>({beta}, {T{}})) x.c[i + j * x.ldc] = nan_of<T>();
              }
            }
            const zelk_gemm_matrix a = gemm_operand(letters[0], n, k, x.a.data(), x.lda);
            const zelk_gemm_matrix b = gemm_operand(letters[1], k, n, x.b.data(), x.ldb);
            zelk_core_set_reproducible(reproducible);
            const call_letters names{0, uplo, 0, letters[0], letters[1]};
            const T alpha = number<T>(0.7, 0.2);
            EXPECT_EQ(table_call<T>(type, names, alpha, beta, a, b, gemm_operand('N', n, n, x.c.data(), x.ldc)).run(),
                      0);
            multiply_plainly(alpha, beta, names, a, b, gemm_operand('N', n, n, whole.data(), x.ldc));
            zelk_core_set_reproducible(0);

            for (int64_t j = 0; j < n; ++j) {
              for (int64_t i = 0; i < n; ++i) {
                T want = in_triangle(i, j) ? whole[i + j * x.ldc] : nan_of<T>();
                if constexpr (is_complex<T>) {
                  if (hermitian && i == j) want.im = 0;
                }
                ASSERT_TRUE(same_bits(x.c[i + j * x.ldc], want))
                    << type << " " << n << " " << uplo << " " << reproducible << " at " << i << " " << j;
              }
            }
          }
        }
      }
    }
  }
}

template <class T> struct gemmt_of;
template <> struct gemmt_of<float> { static constexpr auto entry = zelk_blas_avx2_xsgemmt; };
template <> struct gemmt_of<double> { static constexpr auto entry = zelk_blas_avx2_xdgemmt; };
template <> struct gemmt_of<zelk_complex_float> { static constexpr auto entry = zelk_blas_avx2_xcgemmt; };
template <> struct gemmt_of<zelk_complex_double> { static constexpr auto entry = zelk_blas_avx2_xzgemmt; };

// Small and empty calls, letters, and memory refused.
TYPED_TEST(triangles, entry) {
  using T = TypeParam;
  const struct {
    const char *letters;
    char uplo;
    int64_t n, k;
    double alpha, beta;
    bool refused;
  } cases[] = {{"nN", 'u', 7, 5, 2, 3, false}, {"Xt", 'l', 30, 9, 2, 0, false},  {"cC", 'X', 26, 40, -1, 1, false},
               {"NN", 'U', 9, 0, 2, 3, false}, {"NN", 'L', 9, 4, 0, 0, false},   {"NN", 'L', 9, 4, 0, 1, false},
               {"NN", 'U', 0, 4, 1, 0, false}, {"TN", 'U', 50, 300, 2, 3, true}, {"NT", 'L', 50, 300, 2, 0, true}};
  for (const auto &[letters, uplo, n, k, alpha_re, beta_re, refused] : cases) {
    const char plain[] = {letters[0] == 'X' ? 'N' : letters[0], letters[1], 0};
    operands<T> x(plain, n, n, k, wholes<T>());
    const T alpha = number<T>(alpha_re), beta = number<T>(beta_re);
    const std::vector<T> old = x.c.values(), whole = x.expected(alpha, beta);
    std::vector<T> want = old;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if ((uplo & ~0x20) == 'U' ? i <= j : i >= j) want[i + j * x.ldc] = whole[i + j * x.ldc];
      }
    }
    const int64_t live = zelk_core_live_blocks(), warnings = zelk_core_warnings();
    zelk_core_refuse_allocations(refused);
    gemmt_of<T>::entry(&uplo, letters, letters + 1, &n, &k, &alpha, x.a, &x.lda, x.b, &x.ldb, &beta, x.c, &x.ldc);
    zelk_core_refuse_allocations(0);
    EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << n << " " << k;
    EXPECT_EQ(zelk_core_live_blocks(), live);
    EXPECT_EQ(zelk_core_warnings(), warnings + refused);
    if (refused) {
      EXPECT_NE(std::string(zelk_core_last_warning()).find("GEMMT"), std::string::npos);
    }
  }
}

TYPED_TEST(triangles, symmetric_operands) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, 0.2), beta = number<T>(0.3, 0.1);
  for (const auto type : {zelk_gemm_symm, zelk_gemm_hemm}) {
    if (type == zelk_gemm_hemm && !is_complex<T>) continue;
    for (const char side : {'L', 'R'}) {
      for (const char uplo : {'U', 'L'}) {
        for (const auto &[order, other] : {std::pair<int64_t, int64_t>{7, 5}, {61, 30}, {300, 17}}) {
          const int64_t m = side == 'L' ? order : other, n = side == 'L' ? other : order;
          operands<T> x("NN", order, order, order, roughs<T>()), y("NN", m, n, m, roughs<T>());
          guarded<T> stored(x.a), whole(x.a), c(y.c);
          for (int64_t j = 0; j < order; ++j) {
            for (int64_t i = 0; i < order; ++i) {
              const bool is_stored = uplo == 'U' ? i <= j : i >= j;
              if (!is_stored) stored[i + j * x.lda] = nan_of<T>();
              T &value = whole[i + j * x.lda];
              if (!is_stored) value = x.a[j + i * x.lda];
              if constexpr (is_complex<T>) {
                if (type == zelk_gemm_hemm) value.im = i == j ? 0 : is_stored ? value.im : -value.im;
              }
            }
          }
          const auto symmetric = [&](guarded<T> &s) { return gemm_operand('N', order, order, s.data(), x.lda); };
          const zelk_gemm_matrix b = gemm_operand('N', m, n, y.b.data(), y.ldb);
          const zelk_gemm_matrix a_whole = symmetric(whole);
          table_call<T>(type, {side, uplo}, alpha, beta, symmetric(stored), b,
                        gemm_operand('N', m, n, y.c.data(), y.ldc))
              .run();
          multiply_plainly(alpha, beta, {}, side == 'L' ? a_whole : b, side == 'L' ? b : a_whole,
                           gemm_operand('N', m, n, c.data(), y.ldc));
          EXPECT_TRUE(same_numbers(y.c.values(), c.values())) << type << side << uplo << order;
        }
      }
    }
  }
}

} // namespace zelk::test
