// Products of inner dimension one.
#include <cmath>

#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

// Checks the update of C by alpha times a column times a row, both passed as vectors with a step,
// plus beta * C. gemmger_of picks the entry for an element type. every_element builds its expected
// C with element(), while special_values runs one small C through a chain of calls, where each
// call may start from what the last one left.
template <class T> struct gemmger_of;
template <> struct gemmger_of<float> { static constexpr auto entry = zelk_blas_avx2_xsgemmger; };
template <> struct gemmger_of<double> { static constexpr auto entry = zelk_blas_avx2_xdgemmger; };
template <> struct gemmger_of<zelk_complex_float> { static constexpr auto entry = zelk_blas_avx2_xcgemmger; };
template <> struct gemmger_of<zelk_complex_double> { static constexpr auto entry = zelk_blas_avx2_xzgemmger; };

// Real types: every rounding. Complex ones get whole numbers, whose products are exact.
template <class T> static T element(T x, T t, T beta, T c) {
  // For real types beta 0 leaves c out, beta 1 fuses the product straight into c, and any other
  // beta rounds beta * c first.
  if constexpr (is_complex<T>)
    return sum_of(product_of(x, t), product_of(beta, c));
  else
    return beta == 0 ? x * t : std::fma(x, t, beta == 1 ? c : beta * c);
}

template <class T> class rank_one : public testing::Test {};
TYPED_TEST_SUITE(rank_one, element_types);

TYPED_TEST(rank_one, every_element) {
  using T = TypeParam;
  const auto fill = [](size_t n, uint64_t seed) {
    return is_complex<T> ? whole_numbers<T>(n, seed) : rough_numbers<T>(n, seed);
  };
  const T alpha = is_complex<T> ? number<T>(2, -1) : number<T>(0.7);
  const T betas[] = {number<T>(0), number<T>(1), is_complex<T> ? number<T>(-1, 3) : number<T>(1.3)};
  // In elements: 16384 floats or 4096 double complex numbers, so the longest columns have 32771 or
  // 8195.
  const int64_t block = 65536 / sizeof(T);
  const int64_t sizes[][4] = {{1, 1, 1, 1},        {3, 2, 5, 1},  {7, 9, 1, 3},
                              {16, 67, 2, 2},      {37, 4, 1, 1}, {2 * block + 3, 2, 1, 4},
                              {block + 5, 3, 2, 1}};
  for (const char *letters : {"NN", "tC", "CT", "xc"}) {
    // Each vector is conjugated by its own letter: "tC" conjugates y, "CT" x, and "xc" both.
    const auto conjugates = [](char letter) { return letter == 'C' || letter == 'c' || letter == 'x'; };
    for (const auto &[m, n, sx, sy] : sizes) {
      for (const T &beta : betas) {
        const int64_t ldc = m + 1;
        // The arrays end with the last element used: m = 3 with step 5 takes 11. C has one element
        // between columns, which must come back unchanged.
        guarded<T> x(fill((m - 1) * sx + 1, 1), 1), y(fill((n - 1) * sy + 1, 2)), c(fill((n - 1) * ldc + m, 3), m % 2);
        const std::vector<T> vx = x.values(), vy = y.values();
        std::vector<T> want = c.values();
        for (int64_t j = 0; j < n; ++j) {
          // Alpha is multiplied into y first and the rounded factor is then used for the whole
          // column. Another grouping could round differently.
          const T factor = product_of(alpha, conjugates(letters[1]) ? conjugate(vy[j * sy]) : vy[j * sy]);
          for (int64_t i = 0; i < m; ++i) {
            T &to = want[i + j * ldc];
            to = element(conjugates(letters[0]) ? conjugate(vx[i * sx]) : vx[i * sx], factor, beta, to);
          }
        }
        gemmger_of<T>::entry(letters, letters + 1, &m, &n, &alpha, x, &sx, y, &sy, &beta, c, &ldc);
        EXPECT_TRUE(same_numbers(c.values(), want)) << letters << " " << m << " " << n;
      }
    }
  }
}

// What a scalar of 0 names isn't read. All else takes part, factors of 0 as well.
TYPED_TEST(rank_one, special_values) {
  using T = TypeParam;
  const int64_t m = 5, n = 3, step = 1;
  // Negative zeros have to count as 0, both as alpha and as beta.
  const T none = number<T>(-0.0, -0.0), one = number<T>(1), half = number<T>(0.5);
  std::vector<T> c = nans<T>(m * n);
  const auto run = [&](const T &alpha, const T *x, const T *y, const T &beta) {
    gemmger_of<T>::entry("N", "N", &m, &n, &alpha, x, &step, y, &step, &beta, c.data(), &m);
  };
  const std::vector<T> old = c;
  // With alpha 0 the vectors must not be touched, so null pointers have to do.
  run(none, nullptr, nullptr, one);
  EXPECT_TRUE(same_bits(c, old));
  // Beta 0 replaces the NaNs in C with positive zeros.
  run(none, nullptr, nullptr, none);
  EXPECT_TRUE(same_bits(c, std::vector<T>(m * n, number<T>(0))));

  // C is now zero. A factor of 0 must not be skipped: infinity * 0 has to reach each element as a
  // NaN.
  const std::vector<T> x(m, number<T>(INFINITY)), y(n, number<T>(0)), ones(m, one);
  run(one, x.data(), y.data(), one);
  for (const T &value : c) EXPECT_TRUE(std::isnan(reinterpret_cast<const real_of<T> &>(value)));

  if constexpr (is_complex<T>) { // beta is a complex factor, even if it looks real; 1 is none
    for (const T &beta : {one, half}) {
      // With beta 0.5 the real part contains 0.5 * 2 - 0 * infinity, a NaN. With beta 1 nothing is
      // multiplied, and it is 2 + 1 = 3.
      c.assign(m * n, number<T>(2, INFINITY));
      run(one, ones.data(), ones.data(), beta);
      for (const T &value : c) EXPECT_EQ(std::isnan(value.re), beta.re != 1);
    }
  }
}

} // namespace zelk::test
