// Where the order of a sum is fixed: the bits of real results against scalar sums.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_settings.h"
#include "rounding/orders.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/sums.h"
#include "zelk_avx2/level3.h"

namespace zelk::test {

template <class R> struct fixed_sums;
template <> struct fixed_sums<float> {
  static constexpr auto tiled = zelk_blas_avx2_ssyrk_pst, order_four = zelk_blas_avx2_ssyrk_4k;
  static constexpr auto packed = zelk_blas_avx2_xsptrmm;
  static constexpr row_sum by_register = by_8;
};
template <> struct fixed_sums<double> {
  static constexpr auto tiled = zelk_blas_avx2_dsyrk_pst, order_four = zelk_blas_avx2_dsyrk_4k;
  static constexpr auto packed = zelk_blas_avx2_xdptrmm;
  static constexpr row_sum by_register = by_4;
};
template <class R> class level3_bits : public testing::Test {};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(level3_bits, real_types);

template <class R> static R dot(row_sum how, int64_t n, const R *a, const R *b, std::optional<R> start = {}) {
  const auto add = [&](R &sum, int64_t i, bool rounded) {
    sum = rounded ? sum + a[i] * b[i] : std::fma(a[i], b[i], sum);
  };
  return add_up<R>(how, n, add, start);
}

TYPED_TEST(level3_bits, updates) {
  using R = TypeParam;
  const R alpha = 0.7, beta = 1.3;
  for (const int64_t n : {4, 19}) {
    for (const int64_t k : {1, 5, 13, 72, 83, 150}) {
      const std::vector<R> rows = rough_numbers<R>(n * k, 1), old = rough_numbers<R>(n * n, 2); // row i begins at i * k
      for (const char uplo : {'U', 'L'}) {
        for (const char trans : {'N', 'T'}) {
          for (const bool four : {false, true}) {
            if (four && (n != 4 || trans == 'N')) continue;
            guarded<R> a(rows), c(old);
            if (trans == 'N')
              for (int64_t at = 0; at < n * k; ++at) a[at % k * n + at / k] = rows[at];
            const int64_t lda = trans == 'N' ? n : k;
            (four ? fixed_sums<R>::order_four : fixed_sums<R>::tiled)(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c,
                                                                      &n);
            std::vector<R> want = old;
            for (int64_t j = 0; j < n; ++j) {
              for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) {
                const R *x = &rows[i * k], *y = &rows[j * k];
                R &to = want[i + j * n];
                if (four)
                  to = std::fma(beta, to, alpha * dot<R>(fixed_sums<R>::by_register, k - 1, x + 1, y + 1, x[0] * y[0]));
                else
                  for (int64_t l = 0; l < k; l += 72)
                    to = std::fma(l == 0 ? beta : R(1), to,
                                  alpha *
                                      dot<R>(fixed_sums<R>::by_register, std::min<int64_t>(72, k - l), x + l, y + l));
              }
            }
            EXPECT_TRUE(same_bits(c.values(), want)) << n << ' ' << k << uplo << trans << four;
          }
        }
      }
    }
  }
}

// The dot products that packed triangles take without memory: pairs of rows, columns in groups of four.
TYPED_TEST(level3_bits, packed_dot_products) {
  using R = TypeParam;
  const int64_t n = 6;
  const R one = 1;
  for (const int64_t m : {2, 20, 41}) {
    for (const bool upper : {false, true}) {
      const guarded<R> packed(rough_numbers<R>(m * (m + 1) / 2, 1));
      guarded<R> b(rough_numbers<R>(m * n, 2));
      const std::vector<R> old = b.values();
      // Where row 0 of a column would lie.
      const auto column = [&](int64_t j) {
        return packed.data() + (upper ? j * (j + 1) / 2 : j * (2 * m - j - 1) / 2);
      };
      std::vector<R> want = old;
      for (int64_t j = 0; j < n; ++j) {
        const R *x = &old[j * m];
        R *to = &want[j * m];
        constexpr row_sum grouped = by_8, alone = rounded_by_16_4;
        const row_sum how = j < 4 ? grouped : alone;
        for (int64_t done = 0; done + 2 <= m; done += 2) {
          const int64_t r = upper ? m - 2 - done : done, s = r + 1;
          const R *a = column(r), *next = column(s);
          const R own = a[r] * x[r], next_own = next[s] * x[s];
          if (upper) {
            to[r] = own + dot(how, r, a, x);
            to[s] = next_own + std::fma(next[r], x[r], dot(how, r, next, x));
          } else {
            to[r] = dot<R>(how, m - s - 1, a + s + 1, x + s + 1, std::fma(a[s], x[s], own));
            to[s] = dot<R>(how, m - s - 1, next + s + 1, x + s + 1, next_own);
          }
        }
        const int64_t last = upper ? 0 : m - 1;
        if (m % 2) to[last] = column(last)[last] * x[last];
      }
      zelk_core_refuse_allocations(1);
      fixed_sums<R>::packed("L", upper ? "U" : "L", "T", "N", &m, &n, &one, packed, b, &m);
      zelk_core_refuse_allocations(0);
      EXPECT_TRUE(same_bits(b.values(), want)) << m << upper;
    }
  }
}

} // namespace zelk::test
